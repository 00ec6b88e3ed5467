#include "qv_core/disk_threads.hpp"

#include <fmt/core.h>
#include <gtest/gtest.h>

#include <latch>

#include "qv_sdk/loop/event_loop.hpp"
#include "qv_sdk/loop/race.hpp"
#include "tests/temporary_folder.hpp"

namespace qv_core {
namespace {

TEST(DiskThreads, GiveUpOnADiskThatDoesNotAnswerUntilItIsBack) {
  const TemporaryFolder home;
  loop::EventLoop loop;
  DiskThreads disks(loop.executor(), RealSeconds(0.5));
  std::latch is_back(1);
  const auto complaint = [&](RealSeconds& took) -> awaitable<std::string> {
    const RealSeconds begin = qv_sdk::real_monotonic();
    std::string said;
    try {
      co_await disks.run(home.path(), [] {});
    } catch (const DiskSilent& silent) {
      said = silent.what();
    }
    took = qv_sdk::real_monotonic() - begin;
    co_return said;
  };
  const auto test = [&]() -> awaitable<void> {
    co_await loop::sleep(RealSeconds(0.1));  // until all calls below have begun
    RealSeconds took{};
    EXPECT_EQ(
        co_await complaint(took),
        fmt::format("The folder “{}” doesn't answer. Its disk or server may be asleep or away.", home.path().string()));
    EXPECT_GE(took, RealSeconds(0.5));
    EXPECT_NE(co_await complaint(took), "");
    EXPECT_LT(took, RealSeconds(0.5));
    co_await disks.until_silent(home.path());
    is_back.count_down();
    while (!(co_await complaint(took)).empty()) {
      co_await loop::sleep(RealSeconds(0.01));
    }
  };
  const auto all = [&]() -> awaitable<void> {
    std::vector<awaitable<void>> works;
    works.reserve(DiskThreads::MOST_THREADS + 1);
    for (std::size_t i = 0; i < DiskThreads::MOST_THREADS; ++i) {
      works.push_back(disks.run(home.path(), [&] { is_back.wait(); }));
    }
    works.push_back(test());
    co_await loop::all(std::move(works));
    co_await disks.close();
  };
  loop.run(all());
}

}  // namespace
}  // namespace qv_core
