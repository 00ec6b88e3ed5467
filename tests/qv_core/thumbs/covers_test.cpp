/*
 * Saves five covers at once through one drawing pool and counts the successes, then checks that
 * closing the pool leaves no child process behind.
 */
#include "qv_core/thumbs/covers.hpp"

#include "tests/build_paths.hpp"
#include "tests/end_to_end/worker_fixture.hpp"
#include "tests/temporary_folder.hpp"

namespace qv_core::thumbs {
namespace {

using ProjectCovers = WorkerFixture;

TEST_F(ProjectCovers, ManySavedAtOnce) {
  const TemporaryFolder projects;
  run([&]() -> awaitable<void> {
    const loop::Executor executor = co_await boost::asio::this_coro::executor;
    DrawingPool drawing(executor, qv_sdk::system_clock());
    qv_sdk::http::Client http(executor);
    Covers covers(drawing, http, pool());
    int made = 0;
    // The name is taken by value because the coroutine may run on after the call that made it. The
    // captures are reached through the lambda itself, so make has to outlive the group's work.
    const auto make = [&](std::string picture) -> awaitable<void> {
      const std::filesystem::path project_dir = projects.path() / picture;
      std::filesystem::create_directory(project_dir);
      const std::filesystem::path source = std::filesystem::path(TESTS_DIR) / "pictures" / picture;
      // The right side of += is evaluated first, so made is read after the co_await and no count
      // from another coroutine is lost.
      made += co_await covers.save(covers.origin(project_dir, picture), source) ? 1 : 0;
    };
    loop::TaskGroup all(executor, "covers");
    for (const char* picture : {"photo.jpg", "cut.png", "photo.gif", "photo.png", "photo.webp"}) {
      all.start(make(picture));
    }
    EXPECT_TRUE(co_await all.wait(loop::after(TEST_TIMEOUT)));
    EXPECT_EQ(made, 4);  // "cut.png" has no picture in it
    co_await drawing.close();
    co_await until([] { return !has_children(); });
  });
}

}  // namespace
}  // namespace qv_core::thumbs
