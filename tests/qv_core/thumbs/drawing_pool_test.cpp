/*
 * Draws a picture, waits until the idle child process has ended, and draws again, so the second
 * round shows that the pool starts a new process when none is left.
 */
#include "qv_core/thumbs/drawing_pool.hpp"

#include "tests/build_paths.hpp"
#include "tests/end_to_end/worker_fixture.hpp"

namespace qv_core::thumbs {
namespace {

using DrawingPoolTest = WorkerFixture;

TEST_F(DrawingPoolTest, IdleProcessesEnd) {
  run([&]() -> awaitable<void> {
    // At this scale 60 seconds of the clock take 0.06 real seconds.
    qv_sdk::ScaledClock clock(0.001);  // a minute is over in no time
    DrawingPool drawing(co_await boost::asio::this_coro::executor, clock);
    for (int time = 1; time <= 2; ++time) {
      EXPECT_TRUE(
          co_await drawing.draw(std::filesystem::path(TESTS_DIR) / "pictures/photo.jpg", pictures::Shape::COVER));
      co_await until([] { return !has_children(); });
      EXPECT_FALSE(has_children()) << time;
    }
    co_await drawing.close();
  });
}

}  // namespace
}  // namespace qv_core::thumbs
