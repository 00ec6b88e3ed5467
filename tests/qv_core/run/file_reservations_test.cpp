#include "qv_core/run/file_reservations.hpp"

#include <gtest/gtest.h>

#include <optional>

#include "qv_sdk/loop/event_loop.hpp"
#include "qv_sdk/loop/task_group.hpp"

namespace {

using namespace qv_core;

/// Another project, whose destination is above "album", is being deleted.
TEST(FilesInHand, NobodyGetsAFileBeforeItIsClearWhetherItGoes) {
  const std::vector<Neighbour> neighbours = {{.id = "other", .above = "album/"}};
  loop::EventLoop loop;
  run::FileReservations files;
  std::optional<run::FileReservations::RemovalGuard> sweep(std::in_place, files, "other",
                                                           std::vector<std::string>{"album/a"});
  std::string story;
  const auto wait_for = [&](std::string path) -> awaitable<void> {
    co_await files.until_removed(neighbours, path);
    story += path + ' ';
  };
  loop::TaskGroup tasks(loop.executor(), "runs");
  tasks.start(wait_for("a"));
  tasks.start(wait_for("b"));
  loop.run([](auto& later, std::string& so_far) -> awaitable<void> {
    co_await loop::yield();
    so_far += "gone ";
    later.reset();
    co_await loop::yield();
    co_await loop::yield();
  }(sweep, story));
  EXPECT_EQ(story, "b gone a ");
}

/// The project that has fetched the file is deleted between two questions, and has left it to the one that asks.
TEST(FilesInHand, AFileThatWasFetchedStaysSoWhileItIsLent) {
  run::FileReservations files;
  run::FileReservations::RunReservations loans(files, "run");
  EXPECT_TRUE(loans.reserve("key", "x", true));
  EXPECT_TRUE(loans.reserve("key", "x", false));
  EXPECT_FALSE(loans.reserve("key", "y", false));
  EXPECT_FALSE(loans.reserve("key", "x", false)) << "it may be another file by now";
}

}  // namespace
