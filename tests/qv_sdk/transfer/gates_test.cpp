// When requests may start, on a clock of the test's own.

#include "qv_sdk/transfer/gates.hpp"

#include <fmt/core.h>
#include <gmock/gmock.h>

#include "qv_sdk/loop/task_group.hpp"
#include "tests/qv_sdk/test_clock.hpp"

namespace qv_sdk::transfer {
namespace {

// `fetching` writes each start into `story`, and time moves only when a test advances the clock.
// The times in the expected strings are therefore exact, and count from the start of the test, not
// from the last call.
class Gates : public testing::Test {
 protected:
  /// Checks that the files leave no place taken, wherever they are cancelled.
  void TearDown() override {
    // The cancelled coroutines come to their end while `advance(0)` runs them without moving the
    // time, which gives back their slots before the counts are read. They must not outlive this,
    // since `story`, which they write to, is destroyed before `files`.
    files.cancel();
    clock.advance(0);
    EXPECT_TRUE(files.done());
    const GateSnapshot snapshot = gates.snapshot();
    EXPECT_EQ(snapshot.overall_active + snapshot.overall_waiting, 0);
    for (const BucketState& bucket : snapshot.buckets) {
      EXPECT_EQ(bucket.active + bucket.waiting, 0) << bucket.bucket;
    }
  }

  /// Asks for a slot and holds it for so many seconds.
  awaitable<void> fetching(std::string file, std::string host, double seconds) {
    const TransferGates::Slot slot = co_await gates.slot(host);
    story += fmt::format("{} at {}; ", file, clock.monotonic().count());
    co_await clock.sleep(ClockSeconds(seconds));
  }
  // The coroutine goes on after this has returned, so `fetching` takes its strings by value.
  // References to a test's temporaries would dangle.
  void fetch(const std::string& file, const std::string& host, double seconds = 1000) {
    files.start(fetching(file, host, seconds));
  }

  /// Moves the clock by so many seconds, and returns what has started since the last call.
  std::string after(double seconds) {
    clock.advance(seconds);
    return std::exchange(story, "");
  }

  /// Makes a request that is answered after `silence` seconds, and ends 10 seconds later.
  awaitable<void> asking(std::string host, double silence) {
    TransferGates::Slot slot = co_await gates.slot(host);
    // Declared after the slot, so that it is destroyed first if the request is cancelled during
    // the silence.
    TransferGates::ServerWait waited(gates, slot);
    co_await clock.sleep(ClockSeconds(silence));
    waited.end();
    // The overall permit may have been lent during the silence. Once the wait has ended, the slot
    // must have one again, even above the limit.
    EXPECT_TRUE(slot.overall);
    co_await clock.sleep(ClockSeconds(10));
  }

  /// Like `after`, but lends places then.
  std::string looking_after(double seconds) {
    // Time passes before the look, so that a silence of exactly `seconds` counts. `after(0)` then
    // lets those start that got a lent place, and returns them together with any that started on
    // the way.
    clock.advance(seconds);
    gates.lend_permits();
    return after(0);
  }

  boost::asio::io_context context;
  TestClock clock{context};
  // Hosts that match one mask share its bucket, which is why tests act on `1.pics` and look at
  // `2.pics`. The third number of a rule is the least interval between starts in seconds.
  TransferGates gates{{.rules = {{"*.pics", 3}, {"*.slow", 3, 2.0}}, .overall = 5}, clock};
  loop::TaskGroup files{context.get_executor(), "files"};
  std::string story;
};

// The mask matches in either case and despite the port. `d` would have a place at 5, when `a`
// ends, but `c` started at 4, so the interval holds it until 6.
TEST_F(Gates, IntervalBetweenStartsOfBucket) {
  for (const char* file : {"a", "b", "c", "d"}) {
    fetch(file, std::string(file) + ".SLOW:443", 5);
  }
  EXPECT_EQ(after(100), "a at 0; b at 2; c at 4; d at 6; ");
}

TEST_F(Gates, GrantAllFreePermits) {
  // The coroutine reaches `this` through the lambda, so it must end before the test's body does.
  // It ends at 5, within `after(20)`.
  const auto hold_two = [this]() -> awaitable<void> {
    const TransferGates::Slot one = co_await gates.slot("1.pics");
    const TransferGates::Slot other = co_await gates.slot("1.pics");
    co_await clock.sleep(ClockSeconds(5));
  };
  files.start(hold_two());
  fetch("long", "1.pics");
  fetch("pic", "1.pics");
  fetch("pic", "1.pics");
  EXPECT_EQ(after(20), "long at 0; pic at 5; pic at 5; ");
}

// The first pause lasts until 60. At 50, asking for 5 more seconds changes nothing, as 10 are
// left, while asking for 20 moves the end to 70. Three of the four files start then, and the
// fourth finds the bucket full.
TEST_F(Gates, OtherHostsWhileOneIsFullOrPaused) {
  EXPECT_EQ(gates.back_off("1.pics", 60), 60);
  for (int i = 0; i < 4; ++i) {
    fetch("pic", "2.pics");
  }
  fetch("other", "else.where");
  EXPECT_EQ(after(50), "other at 0; ");
  EXPECT_EQ(gates.back_off("3.pics", 5), 10) << "the longer pause holds";
  EXPECT_EQ(gates.back_off("3.pics", 20), 20);
  EXPECT_EQ(after(100), "pic at 70; pic at 70; pic at 70; ");
}

// `refused` leaves at 1, but the pause keeps its place closed until 60. `c` must start then
// although `long` and `b` are still running: the full limit of three has to be back without
// waiting for the bucket to empty.
TEST_F(Gates, ReopenAfterPauseDuringLongFile) {
  fetch("long", "1.pics", 3600);
  fetch("refused", "1.pics", 1);
  fetch("b", "1.pics");
  fetch("c", "1.pics");
  EXPECT_EQ(after(0), "long at 0; refused at 0; b at 0; ");
  gates.back_off("1.pics", 60);
  EXPECT_EQ(after(100), "c at 60; ");
}

// One request is allowed overall. `late` queues before `behind`, and its host is paused only after
// that. When `first` ends at 10, `late` must not sit on the only permit until 60, so `behind` gets
// it.
TEST_F(Gates, ReturnOverallPermitWhenHostMustWait) {
  gates.retune(1, 6);
  fetch("first", "else.where", 10);
  clock.advance(1);
  fetch("late", "1.pics");
  clock.advance(1);
  fetch("behind", "third.host", 10);
  clock.advance(1);
  gates.back_off("1.pics", 57);
  EXPECT_EQ(after(1000), "first at 0; behind at 10; late at 60; ");
}

// The new limit of one stops nobody. The running files end at 10, 20 and 30, and only the last of
// these brings the bucket below the limit, so `40` starts at 30 and `50` when that ends, at 70.
TEST_F(Gates, LowerLimitWithoutCancelling) {
  for (int seconds = 10; seconds <= 50; seconds += 10) {
    fetch(std::to_string(seconds), "1.pics", seconds);
  }
  EXPECT_EQ(after(5), "10 at 0; 20 at 0; 30 at 0; ");
  gates.declare({{"*.pics", 1}});
  EXPECT_EQ(after(1000), "40 at 30; 50 at 70; ");
}

TEST_F(Gates, TightenBucketForGood) {
  gates.back_off("1.pics", 60);
  EXPECT_EQ(gates.tighten("2.pics", 2, {}), (HostLimits{"*.pics", 2, 0}));
  EXPECT_EQ(gates.limits_for("3.pics"), (HostLimits{"*.pics", 1, 0}));
  clock.advance(60);
  EXPECT_EQ(gates.limits_for("3.pics"), (HostLimits{"*.pics", 2, 0}));
  EXPECT_EQ(gates.tighten("1.pics", 3, 1.5), (HostLimits{"*.pics", 2, 1.5}));
  EXPECT_EQ(gates.tighten("1.pics", {}, 0.5), (HostLimits{"*.pics", 2, 1.5}));
  EXPECT_THROW(gates.tighten("1.pics", 0, {}), InvalidHostPolicy);
  for (const char* file : {"a", "b", "c"}) {
    fetch(file, "1.pics", 10);
  }
  EXPECT_EQ(after(100), "a at 60; b at 61.5; c at 70; ");
}

// After one second of silence, both places are lent. The request answered at 8 takes its own back,
// which makes three, and keeps it until 18. `behind` leaves at 12, but that only brings them down
// to the limit of two, so `last` starts at 18.
TEST_F(Gates, LendPermitsOfSilentServers) {
  gates.retune(2, 2);
  files.start(asking("dead.host", 20));
  files.start(asking("dead.host", 8));
  clock.advance(0);
  fetch("alive", "else.where", 100);
  fetch("behind", "else.where", 11);
  EXPECT_EQ(looking_after(0.9), "");
  EXPECT_EQ(looking_after(0.1), "alive at 1; behind at 1; ");
  files.start(asking("dead.host", 3));
  EXPECT_EQ(looking_after(7.5), "");
  EXPECT_EQ(gates.snapshot().overall_active, 3) << "one is back, above the limit";
  fetch("last", "third.host");
  EXPECT_EQ(looking_after(9), "") << "three are still in, and one more than allowed";
  EXPECT_EQ(after(2), "last at 18; ");
}

// A server that has answered before gets five seconds, not one. The second request begins at 10.5,
// so its place is lent at 15.5 and not yet at 15.
TEST_F(Gates, TimeoutOfKnownAndNewServers) {
  gates.retune(1, 1);
  files.start(asking("slow.host", 0.5));
  EXPECT_EQ(looking_after(10.5), "");
  files.start(asking("slow.host", 20));
  clock.advance(0);
  fetch("behind", "else.where");
  EXPECT_EQ(looking_after(4.5), "");
  EXPECT_EQ(looking_after(0.5), "behind at 15.5; ");
}

// The silent requests fill all overall places. `good` gets a lent one at 1, but `in vain` asks the
// silent host itself, and starts only at 30, when the requests answered at 20 have ended.
TEST_F(Gates, StopLendingPermitsAboveLimit) {
  constexpr std::int64_t MANY = TransferGates::MAX_LENT_PERMITS + 2;
  gates.retune(MANY, MANY + 1);
  for (std::int64_t i = 0; i < MANY; ++i) {
    files.start(asking("dead.host", 20));
  }
  EXPECT_EQ(looking_after(1), "");
  fetch("in vain", "dead.host");
  fetch("good", "else.where");
  EXPECT_EQ(after(18), "good at 1; ");
  EXPECT_EQ(after(100), "in vain at 30; ");
}

// `second` asks before `other`, and its host has room, but that host hasn't answered yet. The
// place that `good` leaves at 0.5 therefore goes to `other`. `second` gets the one that is free at
// 10.7, after 0.7 seconds of silence and 10 of answer.
TEST_F(Gates, TryNewServerWithOneRequest) {
  gates.retune(2, 6);
  gates.lend_permits();
  fetch("good", "else.where", 0.5);
  files.start(asking("new.host", 0.7));
  clock.advance(0);
  fetch("second", "new.host");
  fetch("other", "third.host");
  EXPECT_EQ(looking_after(0.5), "good at 0; other at 0.5; ");
  EXPECT_EQ(after(100), "second at 10.7; ");
}

TEST_F(Gates, LearnIntervalFromRefusals) {
  const auto interval_after = [this](double seconds) {
    clock.advance(seconds);
    return gates.limits_for("1.pics").min_interval;
  };
  // Reports the refusal of a request that began `asked_before` seconds ago. One that began before
  // the latest increase says nothing about the new interval, so the second report at 60 leaves
  // 0.05 as it is.
  const auto refuse = [this](double asked_before) {
    gates.slow_down("1.pics", clock.monotonic() - ClockSeconds(asked_before));
    return gates.limits_for("2.pics").min_interval;
  };
  EXPECT_EQ(refuse(0.1), 0) << "once may be bad luck";
  clock.advance(60);
  EXPECT_EQ(refuse(0.1), 0.05);
  EXPECT_EQ(refuse(0.1), 0.05) << "which was under way at the same time";
  // The interval doubles with each refusal up to one second, so 0.8 becomes 1.0 and not 1.6.
  for (const double doubled : {0.1, 0.2, 0.4, 0.8, 1.0, 1.0}) {
    clock.advance(60);
    EXPECT_EQ(refuse(0.1), doubled);
  }
  for (const char* file : {"a", "b", "c"}) {
    fetch(file, "1.pics", 0);
  }
  EXPECT_EQ(after(5), "a at 420; b at 421; c at 422; ");
  // The last refusal came at 420. The interval still holds at 1015, is halved by 1025, and is gone
  // by 4025.
  EXPECT_EQ(interval_after(590), 1.0);
  EXPECT_EQ(interval_after(10), 0.5);
  EXPECT_EQ(interval_after(3000), 0);
}

TEST_F(Gates, WaitUntilHostAnswersOthers) {
  const auto watch = [this](std::string host, double seconds) -> awaitable<void> {
    const bool may_try = co_await gates.may_try_another(host, seconds);
    story += fmt::format("{} at {}; ", may_try ? host : "nobody", clock.monotonic().count());
  };
  files.start(watch("1.pics", 9));
  files.start(watch("else.where", 9));
  EXPECT_EQ(after(5), "");
  // The second argument is when the answered request began. Only an answer to one that began after
  // the watcher did, at 0, lets it try again.
  gates.answered("2.pics", ClockSeconds(0));
  EXPECT_EQ(after(0), "") << "that one may have begun before the host went down";
  gates.answered("2.pics", ClockSeconds(4));
  EXPECT_EQ(after(5), "1.pics at 5; nobody at 9; ");

  // While a host answers none, one file is tried every ten seconds.
  for (const double seconds : {10, 100, 100, 100}) {
    files.start(watch("1.pics", seconds));
  }
  EXPECT_EQ(after(25), "nobody at 20; 1.pics at 20; 1.pics at 30; ");
  // The pause from 35 lasts until 45, and the ten seconds to the next try count from its end.
  gates.back_off("1.pics", 10);
  EXPECT_EQ(after(100), "1.pics at 55; ");
}

TEST_F(Gates, MergeRulesOfOneMask) {
  // An unset number of connections counts as the default against a set one, but stays unset if
  // neither rule has one. The fourth field survives only if both rules have it. A merged rule
  // keeps its position, and new masks go to the end.
  const struct {
    HostRule known, declared, merged;
  } cases[] = {
      {{"a", 2, 1.0}, {"a", 4, 0.5, "b"}, {"a", 2, 1.0}},
      {{"a", 4, 0.5, "b"}, {"a", 2, 1.0, "b"}, {"a", 2, 1.0, "b"}},
      {{"a", 8}, {"a"}, {"a", DEFAULT_HOST_CONNECTIONS}},
      {{"a"}, {"a", {}, 1.0}, {"a", {}, 1.0}},
  };
  for (const auto& [known, declared, merged] : cases) {
    TransferGates merging({.rules = {known, {"z"}}}, clock);
    merging.declare({{"new"}, declared});
    EXPECT_EQ(merging.policy().rules, (std::vector<HostRule>{merged, {"z"}, {"new"}}));
  }
}

// The overall limit of two also caps the buckets, so `*.slow` shows 2 instead of 3. Its second
// active request hasn't started: it has a place in the bucket, but its interval runs until 2.
TEST_F(Gates, SnapshotOfWaits) {
  gates.retune(2, 6);
  for (const char* host : {"1.slow", "2.slow", "3.slow", "4.slow", "else.where", "third.host"}) {
    fetch(host, host);
  }
  EXPECT_EQ(after(1), "1.slow at 0; else.where at 0; ");
  const auto shown = [&] { return repr(waits_from(gates.snapshot())); };
  const std::string full =
      "{'scope': 'host', 'bucket': '*.slow', 'limit': 2, 'active': 2, 'waiting': 2, 'paused_for': None}, "
      "{'scope': 'channel', 'bucket': None, 'limit': 2, 'active': 2, 'waiting': 1, 'paused_for': None}]";
  const std::string resting = "[{'scope': 'host', 'bucket': '*.pics', 'limit': 2, 'active': 0, 'waiting': 0, ";
  // Each pause lasts as long as the object returned for it, and the longest one shows. Without
  // any, the idle bucket drops out of the list.
  auto longer = gates.resting("1.pics", 120);
  auto shorter = gates.resting("2.pics", 30);
  EXPECT_EQ(shown(), resting + "'paused_for': 120}, " + full);
  longer.reset();
  EXPECT_EQ(shown(), resting + "'paused_for': 30}, " + full);
  shorter.reset();
  EXPECT_EQ(shown(), "[" + full);
}

TEST_F(Gates, RememberAnsweringHost) {
  EXPECT_FALSE(gates.answering("1.pics"));
  gates.answered("1.pics", clock.monotonic());
  // An answer counts for less than 60 seconds, and for the whole bucket.
  clock.advance(59.5);
  EXPECT_TRUE(gates.answering("2.pics"));
  clock.advance(0.5);
  EXPECT_FALSE(gates.answering("2.pics"));
}

}  // namespace
}  // namespace qv_sdk::transfer
