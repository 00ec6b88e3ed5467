/*
 * Checks that changes noted close together share one write, and that until_written() and close()
 * return only after the latest change is out.
 */
#include "qv_core/support/write_behind.hpp"

#include <gmock/gmock.h>

#include "qv_sdk/loop/event_loop.hpp"
#include "tests/qv_sdk/logged.hpp"

namespace qv_core {
namespace {

using testing::ElementsAre;

TEST(WriteBehind, ChangesAreWrittenTogether) {
  loop::EventLoop loop;
  int number = 0;
  std::vector<int> written;
  WriteBehind writing(loop.executor(), "the number", [&]() -> awaitable<void> {
    // The number is copied before the sleep, so a change made during the sleep is not in this
    // write and needs another.
    const int included = number;
    co_await loop::sleep(std::chrono::milliseconds(5));
    written.push_back(included);
  });
  const auto change = [&] {
    ++number;
    writing.note_change();
  };
  loop.run([&]() -> awaitable<void> {
    co_await writing.until_written();  // returns at once, since nothing has changed
    change();
    change();
    // Yielding lets the first write start and copy 2.
    co_await loop::yield();
    co_await loop::yield();
    change();
    change();
    co_await writing.until_written();
    EXPECT_THAT(written, ElementsAre(2, 4));
    change();
    co_await writing.close();
    EXPECT_THAT(written, ElementsAre(2, 4, 5));
  }());
}

}  // namespace
}  // namespace qv_core
