#include "qv_sdk/transfer/destination.hpp"

#include <gtest/gtest.h>

#include <latch>

#include "qv_sdk/loop/event_loop.hpp"
#include "qv_sdk/loop/task_group.hpp"
#include "qv_sdk/transfer/leftovers.hpp"
#include "tests/temporary_folder.hpp"

namespace qv_sdk::transfer {
namespace {

/// An earlier run has left something, and the core has never heard of it.
class Leftovers : public testing::Test {
 protected:
  static constexpr FileTime FINISHED{std::chrono::nanoseconds(1'000'000'000'000'000'001)};

  Leftovers() {
    ledger->set_trace("ours", {.planned = "x", .part = "x.part", .name = "x", .size = 3, .written = FINISHED});
  }

  void put(const char* name, FileTime time) {
    const auto file = folder.write(std::string("files/") + name, "abc");
    std::filesystem::last_write_time(file, std::chrono::file_clock::from_sys(time));
  }

  const TemporaryFolder folder;
  const std::shared_ptr<Ledger> ledger = std::make_shared<Ledger>(folder.path(), false, folder.path() / "key");
  loop::EventLoop loop;
  Destination destination{folder.path() / "files", {}, ledger, [](const auto&...) { return Ownership(); }, loop.pool()};
};

TEST_F(Leftovers, ReserveWholeFileForItsItem) {
  put("x", FINISHED);
  destination.reserve_leftovers([](const std::string&) { return false; });
  std::optional<Place> ours;
  std::optional<Place> other;
  loop::TaskGroup files(loop.executor(), "files");
  files.start(loop::store_result(other, destination.place_for("other", "x")));
  files.start(loop::store_result(ours, destination.place_for("ours", "x")));
  loop.run([](loop::TaskGroup& all) -> awaitable<void> { co_await all.wait(); }(files));
  EXPECT_EQ(ours->trace.name, "x");
  EXPECT_EQ(ours->presence, Presence::LANDED);
  EXPECT_EQ(other->trace.name, "x (2)");
}

TEST_F(Leftovers, ReserveNameOfPartialFile) {
  const std::filesystem::path target = destination.preview("x").free_target;
  EXPECT_FALSE(target.empty());
  EXPECT_FALSE(destination.place_at("x", target));
}

/// The run was killed before the core could hear of the new version. If that has another size, the core hears of it
/// first.
TEST_F(Leftovers, KnowRefreshedFileAfterKill) {
  ledger->set_trace("ours", {.planned = "x",
                             .part = "x.part",
                             .name = "x",
                             .modified = "today",
                             .size = 3,
                             .written = FINISHED,
                             .replaces = true});
  put("x", FINISHED);
  loop.run([&]() -> awaitable<void> {
    for (const auto& [recorded_size, presence] : {std::pair(5, Presence::LANDED), {3, Presence::TO_FETCH}}) {
      const auto place = co_await destination.place_on_record("ours", {.name = "x", .size = recorded_size});
      EXPECT_EQ(place.value().presence, presence);
      EXPECT_FALSE(place->existing->is_changed);
      EXPECT_EQ(place->existing->version->modified, "today");
    }
  }());
}

/// Another project fetches its own "x" while the core answers about the free name.
TEST_F(Leftovers, FileLandedDuringRequestToCore) {
  Destination shared(
      folder.path() / "files", {.has_earlier_files = true}, ledger,
      [&](const NameRequest& request) {
        const bool is_asked_about_theirs = exists(folder.path() / "files/x") && request.name == "x";
        put("x", FINISHED);
        return Ownership{.owner = is_asked_about_theirs ? Owner::ANOTHER : Owner::NOBODY};
      },
      loop.pool());
  std::optional<Place> place;
  loop::TaskGroup files(loop.executor(), "files");
  files.start(loop::store_result(place, shared.place_for("new", "x")));
  loop.run([](loop::TaskGroup& all) -> awaitable<void> { co_await all.wait(); }(files));
  EXPECT_EQ(place->trace.name, "x (2)");
}

/// The site has one picture twice, under one title, and the folder has it once.
TEST_F(Leftovers, FileFoundDuringRequestToCore) {
  std::latch is_asked(1);
  std::latch has_ended(1);
  Destination shared(
      folder.path() / "files", {}, ledger,
      [&](const NameRequest& request) {
        if (request.key == "slow") {
          is_asked.count_down();
          has_ended.wait();
        }
        return Ownership();
      },
      loop.pool());
  folder.write("files/x", "abc");
  const Place place{.trace = {.planned = "x", .part = "x (2).part", .name = "x (2)"},
                    .part = folder.write("files/x (2).part", "abc"),
                    .target = folder.path() / "files/x (2)"};
  std::optional<std::optional<Place>> slow;
  loop::TaskGroup files(loop.executor(), "files");
  files.start(loop::store_result(slow, shared.find_same_file("slow", place, {"x"}, true)));
  loop.run([&]() -> awaitable<void> {
    co_await loop.pool().run([&] { is_asked.wait(); });
    EXPECT_TRUE(co_await shared.find_same_file("quick", place, {"x"}, true));
    has_ended.count_down();
    co_await files.wait();
  }());
  EXPECT_FALSE(slow.value());
}

/// Once all bytes are there, the file is told by its size and time, and otherwise only by the name of its partial file.
TEST_F(Leftovers, ExcludeFilesOfOthers) {
  struct Case {
    std::optional<FileTime> x;  ///< of a file with this name, if there is one
    std::optional<FileTime> part;
    std::optional<std::string> when_finished;
    std::optional<std::string> when_begun;
  };
  const FileTime theirs = FINISHED + std::chrono::nanoseconds(1);
  const Case cases[] = {
      {{}, {}, {}, {}},
      {{}, FINISHED, "x.part", "x.part"},
      {FINISHED, {}, "x", {}},
      {FINISHED, theirs, "x", "x.part"},
      {theirs, {}, {}, {}},
      {theirs, FINISHED, "x.part", "x.part"},
      {theirs, theirs, {}, "x.part"},
  };
  Trace begun = *ledger->trace_of("ours");
  begun.written.reset();
  for (const auto& [x, part, when_finished, when_begun] : cases) {
    std::filesystem::remove_all(folder.path() / "files");
    std::filesystem::create_directory(folder.path() / "files");
    for (const auto& [name, time] : {std::pair("x", x), {"x.part", part}}) {
      if (time) {
        put(name, *time);
      }
    }
    const auto left = [&] {
      const Traces after_a_kill = traces_in(folder.path()).value();
      return leftover_of(folder.path() / "files", *after_a_kill.find("ours"));
    };
    ledger->set_trace("ours", begun);
    EXPECT_EQ(left(), when_begun);
    ledger->set_whole({{"ours", FINISHED}});
    EXPECT_EQ(left(), when_finished);
  }
}

/// They were two until the folder was copied to a disk that ignores case, and nobody knows whose bytes it has.
TEST_F(Leftovers, RestartPartialFileWithTwoOwners) {
  Destination there(
      folder.path() / "files", {.names = {.ignore_case = true}}, ledger, [](const auto&...) { return Ownership(); },
      loop.pool());
  ledger->set_trace("other", {.planned = "X", .part = "X.part", .name = "X", .size = 3});
  folder.write("files/x.part", "ab");
  there.reserve_leftovers([](const std::string&) { return false; });
  EXPECT_FALSE(std::filesystem::exists(folder.path() / "files/x.part"));
  EXPECT_TRUE(ledger->traces().empty());
}

/// The size of a file may reach the disk before its last bytes do.
TEST_F(Leftovers, ReadLedgerWithZerosAfterPowerCut) {
  const auto changes = folder.path() / "transfers.changes";
  folder.write("transfers.changes", platform::read_file(changes) + std::string(2000, '\0'));
  EXPECT_TRUE(Ledger(folder.path(), false, folder.path() / "key").trace_of("ours"));
}

/// Some disks need two steps to give a file its name, and a kill may come in between.
TEST_F(Leftovers, RepairInterruptedNaming) {
  const std::filesystem::path root = folder.path() / "files";
  const auto there = [&](const char* name) { return platform::status_of(root / name).has_value(); };
  Trace trace = *ledger->trace_of("ours");
  put("x.part", FINISHED);
  std::filesystem::create_hard_link(root / "x.part", root / "x");
  EXPECT_EQ(leftover_of(root, trace), "x");
  EXPECT_FALSE(there("x.part"));

  put("x.part", FINISHED);
  folder.write("files/x", "");
  EXPECT_EQ(leftover_of(root, trace), "x.part");
  EXPECT_TRUE(there("x")) << "it is somebody else's";
  trace.holds_name = true;
  EXPECT_EQ(leftover_of(root, trace), "x.part");
  EXPECT_FALSE(there("x"));
}

/// Its bytes are another version's, so the next ones mustn't be added to them.
TEST_F(Leftovers, PartialFileThatCannotBeRemoved) {
  const std::filesystem::path part = folder.path() / "files/x.part";
  std::filesystem::create_directories(part);  // as no partial file can be removed
  Place place{.trace = *ledger->trace_of("ours"), .part = part, .target = folder.path() / "files/x", .begun = 0};
  loop.run(destination.discard("ours", place));
  EXPECT_FALSE(place.begun);
  EXPECT_NE(place.part, part);
  EXPECT_EQ(folder.path() / "files" / place.trace.part, place.part);
  EXPECT_FALSE(std::filesystem::exists(place.part));
  EXPECT_EQ(ledger->trace_of("ours"), std::nullopt);
}

/// The folder in which the disk was mounted is gone, or empty.
TEST_F(Leftovers, PartialFileWhileDiskIsAway) {
  for (const bool is_empty : {false, true}) {
    loop::EventLoop its_loop;
    const std::filesystem::path mount = is_empty ? folder.path() : "";
    const std::filesystem::path away = folder.path() / (is_empty ? "x" : "away/x");
    Destination unplugged(away.parent_path(), {.mount = mount}, ledger, {}, its_loop.pool());
    Place place{.trace = *ledger->trace_of("ours"), .part = away, .target = away, .begun = 0};
    EXPECT_THROW(its_loop.run(unplugged.discard("ours", place)), std::filesystem::filesystem_error);
    EXPECT_TRUE(ledger->trace_of("ours"));
  }
}

/// The core has the file, so the trace of it is old, and somebody else may use the name of its part.
TEST_F(Leftovers, PartialFileBesideWholeOne) {
  put("x", FINISHED);
  folder.write("files/x.part", "theirs");
  const auto place = [&] {
    std::optional<Place> ours;
    loop::TaskGroup files(loop.executor(), "files");
    files.start(loop::store_result(ours, destination.place_for("ours", "x")));
    loop.run([](loop::TaskGroup& all) -> awaitable<void> { co_await all.wait(); }(files));
    return *ours;
  }();
  EXPECT_EQ(place.presence, Presence::LANDED);
  EXPECT_FALSE(place.begun);

  destination.reserve_leftovers([](const std::string&) { return true; });
  EXPECT_EQ(ledger->trace_of("ours"), std::nullopt);
}

}  // namespace
}  // namespace qv_sdk::transfer
