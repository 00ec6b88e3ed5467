#include "qv_sdk/transfer/destination.hpp"

#include <gtest/gtest.h>

#include "qv_sdk/loop/event_loop.hpp"
#include "qv_sdk/loop/task_group.hpp"
#include "tests/end_to_end/program.hpp"

namespace qv_sdk::transfer {
namespace {

/// An earlier run has left something, and the core has never heard of it.
class LeftBehind : public testing::Test {
 protected:
  LeftBehind() { ledger->set_trace("ours", {.planned = "x", .part = "x.part", .name = "x", .size = 3}); }

  const TemporaryFolder folder;
  const std::shared_ptr<Ledger> ledger = std::make_shared<Ledger>(folder.path(), false, folder.path() / "key");
  loop::EventLoop loop;
  Destination destination{folder.path() / "files", {}, ledger, [](const auto&...) { return false; }, loop.pool()};
};

TEST_F(LeftBehind, AWholeFileIsNoOthersEvenWhileItsOwnIsLookingForIt) {
  folder.write("files/x", "abc");
  destination.keep_names([](const std::string&) { return false; });
  std::optional<Place> ours;
  std::optional<Place> other;
  loop::TaskGroup files(loop.executor(), "files");
  files.start(loop::keep_in(other, destination.place_for("other", "x")));
  files.start(loop::keep_in(ours, destination.place_for("ours", "x")));
  loop.run([](loop::TaskGroup& all) -> awaitable<void> { co_await all.wait(); }(files));
  EXPECT_EQ(ours->trace.name, "x");
  EXPECT_EQ(ours->arrival, Arrival::LANDED);
  EXPECT_EQ(other->trace.name, "x (2)");
}

TEST_F(LeftBehind, APartialFileKeepsItsNameFromThoseThatCameWhenItWasFree) {
  const std::filesystem::path target = destination.free_target("x");
  EXPECT_FALSE(target.empty());
  EXPECT_FALSE(destination.place_at("x", target));
}

TEST_F(LeftBehind, IsOnlyWhatCannotBeAnothers) {
  const auto put = [&](const char* name, const std::string& text) {
    const std::filesystem::path file = folder.write(name, text);
    if (text.empty()) {
      std::filesystem::remove(file);
    }
  };
  struct Case {
    std::string whole;  ///< what has the file's name, if anything
    std::string part;
    std::optional<std::string> ours;
  };
  const Case cases[] = {
      {"", "ab", "x.part"},         {"abc", "", "x"},           {"abc", "ab", std::nullopt},
      {"theirs", "", std::nullopt}, {"theirs", "ab", "x.part"},
  };
  for (const auto& [whole, part, ours] : cases) {
    put("files/x", whole);
    put("files/x.part", part);
    EXPECT_EQ(leftover_of(folder.path() / "files", *ledger->trace_of("ours")), ours) << whole << ' ' << part;
  }

  Trace begun = *ledger->trace_of("ours");
  begun.is_partial = true;
  ledger->flush(ledger->set_trace("ours", begun));
  put("files/x", "abc");  // which has the size that ours will have
  const Ledger after_a_kill(folder.path(), false, folder.path() / "key");
  EXPECT_EQ(leftover_of(folder.path() / "files", *after_a_kill.trace_of("ours")), "x.part");
}

/// The size of a file may reach the disk before its last bytes do.
TEST_F(LeftBehind, IsKnownAfterAPowerCutThatHasLeftZerosBehindIt) {
  const auto changes = folder.path() / "transfers.changes";
  folder.write("transfers.changes", platform::read_file(changes) + std::string(2000, '\0'));
  EXPECT_TRUE(Ledger(folder.path(), false, folder.path() / "key").trace_of("ours"));
}

/// Some disks need two steps to give a file its name, and a kill may come in between.
TEST_F(LeftBehind, AHalfGivenNameIsGivenWholeOrNotAtAll) {
  const std::filesystem::path root = folder.path() / "files";
  const auto there = [&](const char* name) { return platform::status_of(root / name).has_value(); };
  Trace trace = *ledger->trace_of("ours");
  const auto part = folder.write("files/x.part", "abc");
  std::filesystem::create_hard_link(part, root / "x");
  EXPECT_EQ(leftover_of(root, trace), "x");
  EXPECT_FALSE(there("x.part"));

  folder.write("files/x.part", "abc");
  folder.write("files/x", "");
  EXPECT_EQ(leftover_of(root, trace), "x.part");
  EXPECT_TRUE(there("x")) << "it is somebody else's";
  trace.holds_name = true;
  EXPECT_EQ(leftover_of(root, trace), "x.part");
  EXPECT_FALSE(there("x"));
}

/// The core has the file, so the trace of it is old, and somebody else may use the name of its part.
TEST_F(LeftBehind, APartialFileBesideTheWholeOneIsLeftAlone) {
  folder.write("files/x", "abc");
  folder.write("files/x.part", "theirs");
  const auto place = [&] {
    std::optional<Place> ours;
    loop::TaskGroup files(loop.executor(), "files");
    files.start(loop::keep_in(ours, destination.place_for("ours", "x")));
    loop.run([](loop::TaskGroup& all) -> awaitable<void> { co_await all.wait(); }(files));
    return *ours;
  }();
  EXPECT_EQ(place.arrival, Arrival::LANDED);
  EXPECT_FALSE(place.begun);

  destination.keep_names([](const std::string&) { return true; });
  EXPECT_EQ(ledger->trace_of("ours"), std::nullopt);
}

}  // namespace
}  // namespace qv_sdk::transfer
