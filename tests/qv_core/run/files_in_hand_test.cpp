#include "qv_core/run/files_in_hand.hpp"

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
  run::FilesInHand files;
  std::optional<run::FilesInHand::Sweep> sweep(std::in_place, files, "other", std::vector<std::string>{"album/a"});
  std::string story;
  const auto wait_for = [&](std::string path) -> awaitable<void> {
    co_await files.until_swept(neighbours, path);
    story += path + ' ';
  };
  loop::TaskGroup tasks(loop.executor(), "runs");
  tasks.start(wait_for("a"));
  tasks.start(wait_for("b"));
  loop.run([](auto& later, std::string& so_far) -> awaitable<void> {
    co_await loop::next_turn();
    so_far += "gone ";
    later.reset();
    co_await loop::next_turn();
    co_await loop::next_turn();
  }(sweep, story));
  EXPECT_EQ(story, "b gone a ");
}

/// The project that has fetched the file is deleted between two questions, and has left it to the one that asks.
TEST(FilesInHand, AFileThatWasFetchedStaysSoWhileItIsLent) {
  run::FilesInHand files;
  run::FilesInHand::Loans loans(files, "run");
  EXPECT_TRUE(loans.lend("key", "x", true));
  EXPECT_TRUE(loans.lend("key", "x", false));
  EXPECT_FALSE(loans.lend("key", "y", false));
  EXPECT_FALSE(loans.lend("key", "x", false)) << "it may be another file by now";
}

}  // namespace
