#pragma once

#include <atomic>
#include <boost/intrusive/list.hpp>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "qv_sdk/clock.hpp"
#include "qv_sdk/loop/condition.hpp"
#include "qv_sdk/manners.hpp"
#include "qv_sdk/text/json.hpp"
#include "qv_sdk/transfer/hosts.hpp"

/// When a request may start: first its host has to have room, and then the whole.
namespace qv_sdk::transfer {

/// Lets in as many as its limit says, which may change at any time. Lowering it cuts nobody short. It belongs to the
/// loop's thread; the three numbers may be read on any.
class CountingGate {
 public:
  struct Leave {
    void operator()(CountingGate* gate) const;
  };

  /// Held by whoever is in. It must not outlive the gate.
  using Place = std::unique_ptr<CountingGate, Leave>;

  /// Throws InvalidHostPolicy for a limit below 1, as `set_limit` does.
  explicit CountingGate(std::int64_t limit);

  std::int64_t limit() const { return limit_; }
  std::int64_t active() const { return active_; }
  std::int64_t waiting() const { return waiting_; }

  void set_limit(std::int64_t limit);
  awaitable<Place> enter();

  /// Takes a place even above the limit, for one who was in before.
  Place reenter();

  /// These give nothing when there is no room, or when something else `has_come` while they waited for some. Whoever
  /// brings that about calls `look_again`.
  Place try_enter();
  awaitable<Place> enter_unless(std::function<bool()> has_come);
  void look_again() { changed_.notify(); }

 private:
  class Waiting;

  std::atomic<std::int64_t> limit_;
  std::atomic<std::int64_t> active_ = 0;
  std::atomic<std::int64_t> waiting_ = 0;
  loop::Condition changed_;
};

/// What one bucket is doing.
struct BucketState {
  std::string bucket;
  std::int64_t limit = 0;
  std::int64_t active = 0;
  std::int64_t waiting = 0;
  double paused_for = 0;  ///< seconds

  bool operator==(const BucketState&) const = default;
};

struct GateSnapshot {
  std::int64_t overall_limit = 0;
  std::int64_t overall_active = 0;
  std::int64_t overall_waiting = 0;
  std::vector<BucketState> buckets{};  ///< by their names

  bool operator==(const GateSnapshot&) const = default;
};

/// Why nothing moves, as the interface is told it.
text::JsonArray waits_from(const GateSnapshot& snapshot);

/// A host that has answered so lately still serves us, whatever else it refuses.
inline constexpr double ANSWERING_WINDOW = DEFAULT_RATE_LIMIT_PAUSE;

/// All gates of one pump, and what its run has learned about hosts. `limits_for`, `resting` and `snapshot` may be
/// called on any thread, and the rest on the loop's. Hosts may be written in any way that an address has them.
class TransferGates {
  struct Bucket;

 public:
  explicit TransferGates(HostPolicy policy = {}, Clock& clock = system_clock());
  TransferGates(const TransferGates&) = delete;
  TransferGates& operator=(const TransferGates&) = delete;
  ~TransferGates();

  HostPolicy policy() const { return policy_; }

  /// The person's two numbers. What they have lowered holds back only what comes next.
  void retune(std::int64_t overall, std::int64_t host_default);

  /// Adds a plug-in's rules. Of two for one mask, the more polite numbers hold.
  void declare(const std::vector<HostRule>& rules);

  /// What is in force, with all that the run has learned.
  HostLimits limits_for(std::string_view host) const;

  /// The right to make one request. It must not outlive the gates.
  struct Slot {
    HostLimits limits;     ///< that were in force when it was asked for
    Bucket* bucket{};      ///< for the gates
    ClockSeconds start{};  ///< when it was given out
    CountingGate::Place host{};
    CountingGate::Place overall{};  ///< given back first
  };

  /// Waits for the host's place, for the end of its pause, for its interval, and only then for an overall place: what
  /// one site is owed never holds up another.
  awaitable<Slot> slot(std::string host);

  /// Lives while the holder of a slot waits for the next bytes of its server. It must not outlive the slot.
  class Silence : public boost::intrusive::list_base_hook<boost::intrusive::link_mode<boost::intrusive::auto_unlink>> {
   public:
    Silence(TransferGates& gates, Slot& slot);

    /// The server has spoken. If the slot's overall place was lent, it is back when this returns, whatever the limit.
    void end();

   private:
    friend class TransferGates;

    TransferGates& gates_;
    Slot& slot_;
    const ClockSeconds begin_;
  };

  static constexpr ClockSeconds SERVER_PATIENCE{5.0};
  static constexpr std::int64_t MOST_LENT = 30;

  /// Frees the overall places of slots whose servers have been silent for that long, and of those that ask the same
  /// hosts: a few dead sites would else stop all others. To be called several times a second.
  void lend_places();

  /// Whether any request waits for its server, or for the time when it may start. Both end by themselves.
  bool is_waiting_out() const { return !silences_.empty() || sleeping_ > 0; }

  /// Narrows a host's bucket for as long as the gates live; never widens it. Nothing: leave that as it is.
  HostLimits tighten(std::string_view host, std::optional<std::int64_t> connections,
                     std::optional<double> min_interval);

  /// Holds the bucket for so many seconds, and answers for how long it is held in fact.
  double back_off(std::string_view host, double seconds);

  /// The host has refused a request as one too many, which had begun at `start`. If that goes on, the requests to its
  /// bucket start further apart.
  void slow_down(std::string_view host, ClockSeconds start);

  /// Says for as long as it lives that a file of the host waits out a time which somebody else has named. It is only
  /// shown, and holds up nothing. It may outlive the gates.
  using Rest = std::shared_ptr<const ClockSeconds>;
  [[nodiscard]] Rest resting(std::string_view host, double seconds);

  /// The host has answered a request that had begun at `start`.
  void answered(std::string_view host, ClockSeconds start);
  bool answering(std::string_view host) const;

  /// Waits until the host has answered a request that began after this call. Returns whether it has within so many
  /// seconds.
  awaitable<bool> answers_within(std::string host, double seconds);

  GateSnapshot snapshot() const;

 private:
  void adopt(HostPolicy policy);

  /// The host's bucket, from its first mention on.
  Bucket& bucket_of(std::string_view host);

  /// Waits for the host's place. A pause narrows the gate, and whoever waits here opens it again when that is over:
  /// those who are in may take hours to leave.
  awaitable<CountingGate::Place> enter(Bucket& bucket);

  // To be called with the mutex held.
  const Bucket* find(std::string_view bucket) const;
  HostLimits standing_limits(std::string_view host) const;  ///< without regard to a pause, which ends by itself
  HostLimits limits_now(std::string_view host) const;
  void adjust(Bucket& bucket) const;

  awaitable<void> sleep_until(std::function<ClockSeconds()> end);

  Clock& clock_;
  CountingGate overall_;
  boost::intrusive::list<Silence, boost::intrusive::constant_time_size<false>> silences_;
  std::int64_t sleeping_ = 0;
  mutable std::mutex mutex_;  ///< other threads read all below, and add buckets and rests; only the loop's does more
  HostPolicy policy_;
  std::map<std::string, std::unique_ptr<Bucket>, std::less<>> buckets_;  ///< none is ever removed
};

}  // namespace qv_sdk::transfer
