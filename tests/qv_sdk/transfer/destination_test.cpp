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
  Destination destination{
      folder.path() / "files", {}, ledger, [](const std::string&) { return std::vector<std::string>(); }, loop.pool()};
};

TEST_F(LeftBehind, AWholeFileIsNoOthersEvenWhileItsOwnIsLookingForIt) {
  folder.write("files/x", "abc");
  destination.keep_names();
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

}  // namespace
}  // namespace qv_sdk::transfer
