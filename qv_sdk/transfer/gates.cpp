/*
 * Decides when a request may start and which permits it holds meanwhile: one of its bucket of
 * hosts, and one of the overall gate. `slot` gets both, in this order, and waits between them for
 * pauses and for the interval between starts. What servers answer or refuse comes back through
 * `answered`, `back_off`, `slow_down` and `tighten`, and changes the state of the bucket that
 * later starts consult. A `ServerWait` marks a slot that waits for bytes; `lend_permits` takes the
 * overall permits of silent ones for other buckets, and `end` gives the slot one again.
 */
#include "qv_sdk/transfer/gates.hpp"

#include <fmt/core.h>

#include <algorithm>
#include <functional>
#include <limits>

#include "qv_sdk/loop/race.hpp"
#include "qv_sdk/support/scoped_count.hpp"
#include "qv_sdk/transfer/pace.hpp"

namespace qv_sdk::transfer {
namespace {

using text::Json;
using text::JsonArray;
using text::JsonObject;

// Minus infinity stays in the past whatever finite interval is added to it, so a bucket without
// any start, pause or answer needs no special case.
constexpr ClockSeconds LONG_AGO(-std::numeric_limits<double>::infinity());

std::int64_t checked(std::int64_t limit) {
  if (limit < 1) {
    throw InvalidHostPolicy(fmt::format("gate limit must be at least 1, got {}", limit));
  }
  return limit;
}

// Takes the stricter value of each limit: intervals of 0.5 and 2 seconds give 2. If just one rule
// names a number of connections, the other counts with the default, so the result may be lower
// than the number named.
HostRule more_polite(const HostRule& one, const HostRule& other) {
  const auto number = [](const HostRule& rule) { return rule.connections.value_or(DEFAULT_HOST_CONNECTIONS); };
  const bool has_number = one.connections || other.connections;  // otherwise, the person's own goes on holding
  return {
      .mask = one.mask,
      .connections = has_number ? std::optional(std::min(number(one), number(other))) : std::nullopt,
      .min_interval = std::max(one.min_interval, other.min_interval),
      .bucket = one.bucket == other.bucket ? one.bucket : "",
  };
}

}  // namespace

// The count must fall before the notice, or the coroutine that wakes would find no room and wait
// on.
void CountingGate::ReleasePermit::operator()(CountingGate* gate) const {
  --gate->active_;
  gate->changed_.notify_one();
}

/// Counts a coroutine while it waits for a permit. The destructor wakes the next one if there is still room: this one
/// may have left without a permit, or one notice may have stood for two free permits.
class CountingGate::Waiting {
 public:
  explicit Waiting(CountingGate& gate) : gate_(gate) { ++gate_.waiting_; }
  Waiting(const Waiting&) = delete;
  Waiting& operator=(const Waiting&) = delete;
  ~Waiting() {
    --gate_.waiting_;
    if (gate_.active_ < gate_.limit_) {
      gate_.changed_.notify_one();
    }
  }

 private:
  CountingGate& gate_;
};

CountingGate::CountingGate(std::int64_t limit) : limit_(checked(limit)) {}

// Permits point to their gate and write to it when they are released, so none may outlive it.
CountingGate::~CountingGate() { checker_.check_idle(active_ == 0 && waiting_ == 0, "a gate"); }

void CountingGate::set_limit(std::int64_t limit) {
  // An invalid limit throws before anything is changed. All waiting coroutines are woken, since a
  // higher limit may have room for several. A lower one takes back no permits: `active_` may
  // exceed it until enough are released.
  if (limit_.exchange(checked(limit)) != limit) {
    changed_.notify();
  }
}

CountingGate::Permit CountingGate::try_acquire() { return active_ < limit_ ? acquire_over_limit() : nullptr; }

// Never waits, and may lift `active_` above the limit. With a limit of 4 and 5 active, two permits
// must come back before `try_acquire` grants one again.
CountingGate::Permit CountingGate::acquire_over_limit() {
  checker_.check_thread("a gate");
  ++active_;
  return Permit(this);
}

awaitable<CountingGate::Permit> CountingGate::acquire() {
  return acquire_unless([] { return false; });
}

// Returns null if `has_come` held before a permit was free. A free permit wins over it, even at
// the first try. The condition is only looked at again when `changed_` is notified, so whoever
// makes it true must see to that.
awaitable<CountingGate::Permit> CountingGate::acquire_unless(std::function<bool()> has_come) {
  Permit permit = try_acquire();
  if (!permit) {
    const Waiting waiting(*this);
    co_await changed_.wait([&] { return (permit = try_acquire()) != nullptr || has_come(); });
  }
  co_return permit;
}

JsonArray waits_from(const GateSnapshot& snapshot) {
  JsonArray rows;
  for (const BucketState& host : snapshot.buckets) {
    if (host.waiting > 0 || host.paused_for > 0) {
      // A pause of 0.4 seconds is rounded to 0, which still differs from the null of a bucket
      // without a pause.
      const auto pause = std::chrono::round<std::chrono::seconds>(to_duration(RealSeconds(host.paused_for)));
      rows.emplace_back(JsonObject{{"scope", "host"},
                                   {"bucket", host.bucket},
                                   {"limit", host.limit},
                                   {"active", host.active},
                                   {"waiting", host.waiting},
                                   {"paused_for", host.paused_for > 0 ? Json(pause.count()) : Json()}});
    }
  }
  if (snapshot.overall_waiting > 0) {
    rows.emplace_back(JsonObject{{"scope", "channel"},
                                 {"bucket", nullptr},
                                 {"limit", snapshot.overall_limit},
                                 {"active", snapshot.overall_active},
                                 {"waiting", snapshot.overall_waiting},
                                 {"paused_for", nullptr}});
  }
  return rows;
}

struct TransferGates::Bucket {
  std::string host{};  ///< the one of its hosts that was named last, to look up the limits by
  CountingGate gate{1};
  std::int64_t most_connections = std::numeric_limits<std::int64_t>::max();  ///< lowered by `tighten`
  double least_interval = 0;                                                 ///< raised by `tighten`
  ClockSeconds paused_until = LONG_AGO;
  ClockSeconds last_start = LONG_AGO;
  ClockSeconds last_answer = LONG_AGO;
  ClockSeconds last_answered_start = LONG_AGO;
  ClockSeconds last_trial = LONG_AGO;  ///< of another file, while the hosts answer none
  loop::Condition answered{};
  bool has_answered = false;  ///< at least with its first bytes
  bool is_silent = false;     ///< a request has waited for long, and none was answered since
  LearnedPace pace{};
  std::vector<std::weak_ptr<const ClockSeconds>> rests{};  ///< expired ones are removed when one is added

  /// Returns when the next request may start.
  ClockSeconds due(double min_interval, ClockSeconds now) const {
    // For example, with a last start at 100, a pause until 103, and intervals of 2 from the rule
    // and 5 from refusals, the next start is due at 105.
    return std::max(paused_until, last_start + ClockSeconds(std::max(min_interval, interval(now))));
  }

  /// Returns the least seconds between two starts that `tighten` and refusals have led to.
  double interval(ClockSeconds now) const { return std::max(least_interval, pace.interval(now)); }

  /// Returns the latest time until which the bucket is paused or one of its files rests.
  ClockSeconds idle_until() const {
    ClockSeconds latest = paused_until;
    for (const auto& rest : rests) {
      if (const Rest until = rest.lock()) {
        latest = std::max(latest, *until);
      }
    }
    return latest;
  }
};

TransferGates::TransferGates(HostPolicy policy, Clock& clock)
    : clock_(clock), overall_(policy.overall), policy_(std::move(policy)) {
  policy_.check();
}

TransferGates::~TransferGates() = default;

void TransferGates::retune(std::int64_t overall, std::int64_t host_default) {
  adopt({.rules = policy_.rules, .overall = overall, .default_connections = host_default});
}

void TransferGates::declare(const std::vector<HostRule>& rules) {
  // Works on a copy, which `adopt` checks before it replaces the policy. A mask that occurs twice
  // in `rules` is merged as well, since the first one is in the copy by then.
  HostPolicy merged = policy_;
  for (const HostRule& rule : rules) {
    const auto known = std::ranges::find(merged.rules, rule.mask, &HostRule::mask);
    if (known == merged.rules.end()) {
      merged.rules.push_back(rule);
    } else {
      *known = more_polite(*known, rule);
    }
  }
  adopt(std::move(merged));
}

HostLimits TransferGates::limits_for(std::string_view host) const {
  const std::lock_guard lock(mutex_);
  return limits_now(host);
}

// The permit of the host comes first, so that a file which waits for its own bucket holds no
// overall permit that another site could use. The limits in the slot are those from the beginning,
// but `due` asks the bucket anew each time, and so heeds pauses and refusals that come later.
awaitable<TransferGates::Slot> TransferGates::slot(std::string host) {
  HostLimits limits = limits_for(host);
  Bucket& bucket = bucket_called(limits.bucket, host);
  Slot slot{.limits = std::move(limits), .bucket = &bucket};
  bucket.gate.set_limit(slot.limits.connections);
  slot.host = co_await acquire_host_permit(bucket);
  const auto due = [&] { return bucket.due(slot.limits.min_interval, clock_.monotonic()); };
  while (!slot.overall) {
    co_await sleep_until(due);
    co_await yielding_.wait([&] { return !gives_way(bucket); });
    slot.overall = co_await overall_.acquire();
    // Meanwhile another file of the bucket may have started, or a server may have asked for a pause. To wait that out
    // with an overall permit in hand would idle the other sites.
    if (due() > clock_.monotonic() || gives_way(bucket)) {
      slot.overall.reset();
    }
  }
  // Nothing suspends between the last check of `due` and this line, so no other coroutine of the
  // loop can start in between, and the bucket's next file counts its interval from here.
  slot.start = bucket.last_start = clock_.monotonic();
  co_return slot;
}

TransferGates::ServerWait::ServerWait(TransferGates& gates, Slot& slot)
    : gates_(gates), slot_(slot), begin_(gates.clock_.monotonic()) {
  // The list refers to this very object, which must stay where it is until it is unlinked.
  gates_.server_waits_.push_back(*this);
}

void TransferGates::ServerWait::end() {
  unlink();
  Bucket& bucket = *slot_.bucket;
  // A first answer, or one after a silence, may let files start that `gives_way` has held back, so
  // they are woken to ask again.
  if (!bucket.has_answered || bucket.is_silent) {
    bucket.has_answered = true;
    bucket.is_silent = false;
    gates_.yielding_.notify();
  }
  if (!slot_.overall) {
    // The bytes are here already, so this doesn't queue for a permit. If the lent one is still in
    // use elsewhere, the overall gate is over its limit for a while.
    slot_.overall = gates_.overall_.acquire_over_limit();
  }
}

void TransferGates::lend_permits() {
  const ClockSeconds now = clock_.monotonic();
  std::int64_t lent = 0;
  for (ServerWait& wait : server_waits_) {
    Slot& slot = wait.slot_;
    const ClockSeconds patience = slot.bucket->has_answered ? SERVER_TIMEOUT : NEW_SERVER_TIMEOUT;
    // One request that has waited too long makes the whole bucket silent, and it stays so until
    // `end` clears it. Other requests of the bucket then lose their permits too, those earlier in
    // the list at the next call.
    slot.bucket->is_silent |= now - wait.begin_ >= patience;
    if (slot.bucket->is_silent) {
      slot.overall.reset();
    }
    // Counted afresh at each call, so slots that lent their permit in an earlier one are included.
    lent += slot.overall ? 0 : 1;
  }
  lent_permits_ = lent;
  yielding_.notify();
}

/// Returns whether an overall permit is better given to another bucket. While others wait, one that hasn't answered yet
/// is tried with a single request, until that is answered or the bucket counts as silent.
bool TransferGates::gives_way(const Bucket& bucket) const {
  // As long as nothing is lent, no bucket gives way, and neither does one that answers.
  if (!lent_permits_ || (bucket.has_answered && !bucket.is_silent)) {
    return false;
  }
  const auto is_its_own = [&](const ServerWait& wait) { return wait.slot_.bucket == &bucket; };
  return lent_permits_ >= (bucket.is_silent ? MAX_LENT_PERMITS : MAX_TRIED) ||
         (!bucket.is_silent && overall_.waiting() > 0 && std::ranges::any_of(server_waits_, is_its_own));
}

HostLimits TransferGates::tighten(std::string_view host, std::optional<std::int64_t> connections,
                                  std::optional<double> min_interval) {
  // Without a number, 1 stands in and passes the check. It comes before `bucket_of`, so a refused
  // call creates no bucket.
  if (connections.value_or(1) < 1) {
    throw InvalidHostPolicy(limits_for(host).bucket + ": cannot tighten below one connection");
  }
  // This takes `mutex_` itself, so it has to come before the lock, here and in the methods below.
  Bucket& bucket = bucket_of(host);
  const std::lock_guard lock(mutex_);
  // Limits only get stricter: after 4 connections, a call with 8 leaves 4, and one without a
  // number changes nothing.
  bucket.most_connections = std::min(bucket.most_connections, connections.value_or(bucket.most_connections));
  bucket.least_interval = std::max(bucket.least_interval, min_interval.value_or(0));
  adjust(bucket);
  // A pause is left out, or its single connection would look like the result of tightening.
  return limits_now(host, false);
}

// Puts the end of the pause off, but never brings it forward, and returns what is left of it: at
// 100, with a pause until 130, a call with 10 seconds returns 30. Negative seconds count as 0.
double TransferGates::back_off(std::string_view host, double seconds) {
  Bucket& bucket = bucket_of(host);
  const std::lock_guard lock(mutex_);
  const ClockSeconds now = clock_.monotonic();
  bucket.paused_until = std::max(bucket.paused_until, now + ClockSeconds(std::max(0.0, seconds)));
  // Wakes those who wait for a permit of the host, so that `acquire_host_permit` notices the
  // pause. `adjust` then lowers the gate to one connection until it is over.
  bucket.gate.recheck();
  adjust(bucket);
  return (bucket.paused_until - now).count();
}

// The rest counts as long as the caller keeps the pointer, for the bucket holds only a weak one.
// It shows in the snapshot, but `due` ignores it, so other files may start.
TransferGates::Rest TransferGates::resting(std::string_view host, double seconds) {
  auto until = std::make_shared<const ClockSeconds>(clock_.monotonic() + ClockSeconds(std::max(0.0, seconds)));
  Bucket& bucket = bucket_of(host);
  const std::lock_guard lock(mutex_);
  std::erase_if(bucket.rests, [](const auto& rest) { return rest.expired(); });
  bucket.rests.push_back(until);
  return until;
}

void TransferGates::slow_down(std::string_view host, ClockSeconds start) {
  Bucket& bucket = bucket_of(host);
  const std::lock_guard lock(mutex_);
  bucket.pace.refused(start, clock_.monotonic());
}

void TransferGates::answered(std::string_view host, ClockSeconds start) {
  Bucket& bucket = bucket_of(host);
  bucket.last_answer = clock_.monotonic();
  // Answers may come in another order than their requests started, so an older start mustn't
  // replace a later one.
  bucket.last_answered_start = std::max(bucket.last_answered_start, start);
  bucket.answered.notify();
}

bool TransferGates::answering(std::string_view host) const {
  const std::lock_guard lock(mutex_);
  const Bucket* const bucket = find(policy_.limits_for(host).bucket);
  return bucket != nullptr && clock_.monotonic() - bucket->last_answer < ClockSeconds(ANSWERING_WINDOW);
}

// Returns true once a request that started after this call is answered, or when it is the caller's
// turn for a trial. Were the interval 30 seconds, callers from 100 and 110 would aim at 130 and
// 140; the first takes its trial at 130, so the second finds 160 at 140 and waits on. A trial that
// would fall at `end` or later isn't made, and only an answer counts then.
awaitable<bool> TransferGates::may_try_another(std::string host, double seconds) {
  Bucket& bucket = bucket_of(host);
  const ClockSeconds begin = clock_.monotonic();
  const ClockSeconds end = begin + ClockSeconds(seconds);
  const auto has_answered = [&] { return bucket.last_answered_start > begin; };
  const auto next_trial = [&] { return std::max({begin, bucket.paused_until, bucket.last_trial}) + TRIAL_INTERVAL; };
  for (ClockSeconds trial = next_trial(); trial < end; trial = next_trial()) {
    if (co_await bucket.answered.wait(has_answered, clock_, trial - clock_.monotonic())) {
      co_return true;
    }
    if (trial == next_trial()) {  // no other caller has had it, and no pause has begun
      // Set without suspending after the comparison, so that two callers can't take the same
      // trial.
      bucket.last_trial = clock_.monotonic();
      co_return true;
    }
  }
  co_return co_await bucket.answered.wait(has_answered, clock_, end - clock_.monotonic());
}

GateSnapshot TransferGates::snapshot() const {
  const std::lock_guard lock(mutex_);
  GateSnapshot snapshot{overall_.limit(), overall_.active(), overall_.waiting()};
  for (const auto& [name, bucket] : buckets_) {
    // A bucket that was never paused gives minus infinity here, which becomes 0 below.
    const ClockSeconds idle_for = bucket->idle_until() - clock_.monotonic();
    snapshot.buckets.push_back({.bucket = name,
                                .limit = limits_now(bucket->host).connections,
                                .active = bucket->gate.active(),
                                .waiting = bucket->gate.waiting(),
                                .paused_for = std::max(0.0, idle_for.count())});
  }
  return snapshot;
}

void TransferGates::adopt(HostPolicy policy) {
  // Checked before anything is replaced, so a policy that fails leaves the old one in force. The
  // gates are adjusted last, since `adjust` reads the new one.
  policy.check();
  const std::lock_guard lock(mutex_);
  policy_ = std::move(policy);
  overall_.set_limit(policy_.overall);
  for (const auto& [name, bucket] : buckets_) {
    adjust(*bucket);
  }
}

TransferGates::Bucket& TransferGates::bucket_of(std::string_view host) {
  return bucket_called(limits_for(host).bucket, host);
}

TransferGates::Bucket& TransferGates::bucket_called(const std::string& name, std::string_view host) {
  const std::lock_guard lock(mutex_);
  // Buckets are held by pointer, so their addresses stay valid when others are added. Coroutines
  // keep references to them across their waits, long after the lock is released.
  std::unique_ptr<Bucket>& bucket = buckets_[name];
  if (!bucket) {
    bucket = std::make_unique<Bucket>();
  }
  bucket->host = host;
  return *bucket;
}

// A wait that a pause interrupts comes back without a permit. It then queues again until the pause
// ends, as the gate still admits one request meanwhile. If that brings no permit either, `adjust`
// restores the usual limit, and the loop starts over.
awaitable<CountingGate::Permit> TransferGates::acquire_host_permit(Bucket& bucket) {
  const auto is_paused = [&] { return bucket.paused_until > clock_.monotonic(); };
  CountingGate::Permit permit;
  while (!permit) {
    permit = co_await bucket.gate.acquire_unless(is_paused);
    if (!permit) {
      const auto end = [&] { return bucket.paused_until; };
      permit = (co_await loop::with_limit(bucket.gate.acquire(), sleep_until(end))).value_or(nullptr);
      const std::lock_guard lock(mutex_);
      adjust(bucket);
    }
  }
  co_return permit;
}

/// `end` is called again after each sleep, since it may be put off meanwhile.
awaitable<void> TransferGates::sleep_until(std::function<ClockSeconds()> end) {
  const ScopedCount sleeper(sleeping_);
  while (end() > clock_.monotonic()) {
    co_await clock_.sleep(end() - clock_.monotonic());
  }
}

const TransferGates::Bucket* TransferGates::find(std::string_view bucket) const {
  const auto found = buckets_.find(bucket);
  return found == buckets_.end() ? nullptr : found->second.get();
}

// The caller must hold `mutex_`. With 6 connections in the policy and 4 after `tighten`, this
// gives 4, or 1 during a pause that is heeded.
HostLimits TransferGates::limits_now(std::string_view host, bool heeds_pause) const {
  HostLimits limits = policy_.limits_for(host);
  if (const Bucket* const bucket = find(limits.bucket)) {
    const ClockSeconds now = clock_.monotonic();
    const bool is_paused = heeds_pause && bucket->paused_until > now;
    limits.connections = is_paused ? 1 : std::min(limits.connections, bucket->most_connections);
    limits.min_interval = std::max(limits.min_interval, bucket->interval(now));
  }
  return limits;
}

// Hosts of one bucket may have different limits; the one named last decides. The caller must hold
// `mutex_`.
void TransferGates::adjust(Bucket& bucket) const { bucket.gate.set_limit(limits_now(bucket.host).connections); }

}  // namespace qv_sdk::transfer
