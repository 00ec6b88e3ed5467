/*
 * Checks how projects that share folders keep out of each other's way. A removal guard makes
 * others wait for the files that are about to go, and a run's reservations tell whether a path is
 * already taken, by weighing the evidence of both sides. Paths are relative to each project's
 * destination, so a neighbour's prefix is needed to compare them.
 */
#include "qv_core/run/file_reservations.hpp"

#include <gtest/gtest.h>

#include <optional>

#include "qv_sdk/loop/event_loop.hpp"
#include "qv_sdk/loop/task_group.hpp"

namespace {

using namespace qv_core;

/// Another project, whose destination is above "album", is being deleted.
TEST(FileReservations, WaitUntilRemovalHasEnded) {
  // With this prefix "a" is the neighbour's "album/a", which is being removed, and "b" is
  // "album/b", which is not.
  const std::vector<Neighbour> neighbours = {{.id = "other", .above = "album/"}};
  loop::EventLoop loop;
  run::FileReservations reservations;
  // Optional, so that reset() can end the removal in the middle of the test.
  std::optional<run::FileReservations::RemovalGuard> removal(std::in_place, reservations, "other",
                                                             std::vector<std::string>{"album/a"});
  std::string events_so_far;
  const auto wait_for = [&](std::string path) -> awaitable<void> {
    co_await reservations.until_removed(neighbours, path);
    events_so_far += path + ' ';
  };
  loop::TaskGroup tasks(loop.executor(), "runs");
  tasks.start(wait_for("a"));
  tasks.start(wait_for("b"));
  loop.run([](auto& guard, std::string& events) -> awaitable<void> {
    // Lets both tasks start: "b" passes at once and "a" waits. After the reset, two more turns let
    // "a" wake and write.
    co_await loop::yield();
    events += "gone ";
    guard.reset();
    co_await loop::yield();
    co_await loop::yield();
  }(removal, events_so_far));
  EXPECT_EQ(events_so_far, "b gone a ");
}

/// Two projects take one file for theirs.
TEST(FileReservations, CompareEvidence) {
  using Evidence = run::FileReservations::Evidence;
  struct Case {
    Evidence first;
    Evidence second;
    std::string url;  ///< of the second item; the first one has "A"
    bool is_anothers;
  };
  // A name holds against bytes under another address, an unsure name gives way to bytes or to no
  // evidence, but not to a name. The same address "A" is no conflict.
  const Case cases[] = {
      {Evidence::NAME, Evidence::BYTES, "B", true},        {Evidence::UNSURE_NAME, Evidence::BYTES, "B", false},
      {Evidence::UNSURE_NAME, Evidence::NONE, "B", false}, {Evidence::UNSURE_NAME, Evidence::NAME, "B", true},
      {Evidence::NAME, Evidence::NAME, "A", false},
  };
  for (const auto& [first, second, url, is_anothers] : cases) {
    run::FileReservations reservations;
    run::FileReservations::RunReservations run_reservations(reservations, "run");
    run_reservations.reserve("key", "x", {.url = "A", .evidence = first});
    EXPECT_EQ(reservations.is_reserved_for_another({{.id = "run"}}, "x", url, second), is_anothers);
  }
}

/// The project that has fetched the file is deleted between two questions, and has left it to the one that asks.
TEST(FileReservations, FetchedFileStaysFetchedWhileReserved) {
  run::FileReservations reservations;
  run::FileReservations::RunReservations run_reservations(reservations, "run");
  EXPECT_TRUE(run_reservations.reserve("key", "x", {.was_fetched = true}));
  // The path is still "x", so the earlier answer holds without being told again. Moving the key to
  // "y" gives it up, even for a later return to "x".
  EXPECT_TRUE(run_reservations.reserve("key", "x", {}));
  EXPECT_FALSE(run_reservations.reserve("key", "y", {}));
  EXPECT_FALSE(run_reservations.reserve("key", "x", {})) << "it may be another file by now";
}

}  // namespace
