#include "qv_core/disk_threads.hpp"

#include <fmt/core.h>
#include <gtest/gtest.h>

#include <atomic>
#include <latch>

#include "qv_sdk/loop/event_loop.hpp"
#include "qv_sdk/loop/race.hpp"
#include "tests/temporary_folder.hpp"

namespace qv_core {
namespace {

TEST(DiskThreads, TimeoutUntilDiskResponds) {
  const TemporaryFolder home;
  loop::EventLoop loop;
  constexpr RealSeconds TIMEOUT(0.5);
  constexpr RealSeconds MOMENT(0.01);
  DiskThreads disks(loop.executor(), TIMEOUT);
  std::atomic<std::size_t> begun = 0;
  std::latch is_back(1);
  const auto error_message = [&]() -> awaitable<std::string> {
    try {
      co_await disks.run(home.path(), [] {});
    } catch (const DiskTimeout& error) {
      co_return error.what();
    }
    co_return "";
  };
  const auto test = [&]() -> awaitable<void> {
    while (begun != DiskThreads::MAX_THREADS) {
      co_await loop::sleep(MOMENT);
    }
    const RealSeconds start = qv_sdk::real_monotonic();
    EXPECT_EQ(
        co_await error_message(),
        fmt::format("The folder “{}” doesn't answer. Its disk or server may be asleep or away.", home.path().string()));
    EXPECT_GE(qv_sdk::real_monotonic() - start, TIMEOUT);
    EXPECT_NE((co_await loop::with_timeout(error_message(), TIMEOUT / 2)).value_or(""), "") << "which is known now";
    co_await disks.until_timeout(home.path());
    is_back.count_down();
    while (!(co_await error_message()).empty()) {
      co_await loop::sleep(MOMENT);
    }
  };
  const auto all = [&]() -> awaitable<void> {
    std::vector<awaitable<void>> tasks;
    tasks.reserve(DiskThreads::MAX_THREADS + 1);
    for (std::size_t i = 0; i < DiskThreads::MAX_THREADS; ++i) {
      tasks.push_back(disks.run(home.path(), [&] {
        ++begun;
        is_back.wait();
      }));
    }
    tasks.push_back(test());
    co_await loop::when_all(std::move(tasks));
    co_await disks.close();
  };
  loop.run(all());
}

}  // namespace
}  // namespace qv_core
