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

/// When a request may start.
///
/// # Purpose
/// `TransferGates::slot` holds each request back until its host has room for it, and then the run as a whole. The
/// limits come from the person's settings and the plug-in's manifest, and get stricter with what the run learns from
/// refusals. Hosts that one rule matches share a bucket, and so their limits. The gates neither send requests nor
/// repeat them: `TransferLoop` does, and tells them how a host has behaved.
///
/// # Threads and callers
/// Each pump has one `TransferGates`, which belongs to the pump's loop and its thread. Only `limits_for`, `resting` and
/// `snapshot` are thread-safe. Other threads get a slot through `Pump`. A `CountingGate` also limits other work of a
/// loop, such as questions to the core.
///
/// # After a failure or a kill
/// A permit is given back when its owner destroys it, so a file that fails or is cancelled keeps none. Nothing is
/// stored: the next run begins with the declared limits, and learns about its hosts anew.
namespace qv_sdk::transfer {

/// A semaphore for the coroutines of one loop. Its limit may change at any time; lowering it takes no permit away.
/// Belongs to the loop's thread, but `limit`, `active` and `waiting` are thread-safe.
class CountingGate {
 public:
  struct ReleasePermit {
    void operator()(CountingGate* gate) const;
  };

  /// A permit in the gate, given back when it is destroyed. Must not outlive the gate.
  using Permit = std::unique_ptr<CountingGate, ReleasePermit>;

  /// Throws InvalidHostPolicy for a limit below 1, as `set_limit` does.
  explicit CountingGate(std::int64_t limit);
  CountingGate(const CountingGate&) = delete;
  CountingGate& operator=(const CountingGate&) = delete;
  ~CountingGate();

  std::int64_t limit() const { return limit_; }
  std::int64_t active() const { return active_; }
  std::int64_t waiting() const { return waiting_; }

  void set_limit(std::int64_t limit);
  awaitable<Permit> acquire();

  /// Returns a permit at once, even above the limit, for a caller that had one before.
  Permit acquire_over_limit();

  /// These may return null: `try_acquire` if there is no room, and `acquire_unless` if `has_come()` before there is
  /// some. Code that changes what `has_come` returns must call `recheck`.
  Permit try_acquire();
  awaitable<Permit> acquire_unless(std::function<bool()> has_come);
  void recheck() { changed_.notify(); }

 private:
  class Waiting;

  std::atomic<std::int64_t> limit_;
  std::atomic<std::int64_t> active_ = 0;
  std::atomic<std::int64_t> waiting_ = 0;
  loop::Condition changed_;
  [[no_unique_address]] loop::LoopChecker checker_;
};

/// The state of one bucket.
struct BucketState {
  std::string bucket;
  std::int64_t limit = 0;
  std::int64_t active = 0;
  std::int64_t waiting = 0;
  double paused_for = 0;  ///< seconds until its pause and the rests of its files are over

  bool operator==(const BucketState&) const = default;
};

struct GateSnapshot {
  std::int64_t overall_limit = 0;
  std::int64_t overall_active = 0;
  std::int64_t overall_waiting = 0;
  std::vector<BucketState> buckets{};  ///< in the order of their names

  bool operator==(const GateSnapshot&) const = default;
};

/// Returns why files wait, as the interface shows it: a row for each bucket that holds some up, and one for the whole.
text::JsonArray waits_from(const GateSnapshot& snapshot);

/// Seconds after a response during which its host counts as serving us, whatever else it refuses.
inline constexpr double ANSWERING_WINDOW = DEFAULT_RATE_LIMIT_PAUSE;

/// All gates of one pump, and what its run has learned about hosts. A host may be named as in an address: in capitals,
/// or with a port.
class TransferGates {
  struct Bucket;

 public:
  explicit TransferGates(HostPolicy policy = {}, Clock& clock = boottime_clock());
  TransferGates(const TransferGates&) = delete;
  TransferGates& operator=(const TransferGates&) = delete;
  ~TransferGates();

  HostPolicy policy() const { return policy_; }

  /// Replaces the person's two limits. Lower ones only hold back requests that haven't started.
  void retune(std::int64_t overall, std::int64_t host_default);

  /// Adds a plug-in's rules. If two have the same mask, the stricter numbers hold. Throws InvalidHostPolicy.
  void declare(const std::vector<HostRule>& rules);

  /// Returns the limits in force, with all that the run has learned.
  HostLimits limits_for(std::string_view host) const;

  /// The right to make one request, given back when it is destroyed. Must not outlive the gates.
  struct Slot {
    HostLimits limits;     ///< those in force when it was asked for
    Bucket* bucket{};      ///< used by the gates alone
    ClockSeconds start{};  ///< when it was given out
    CountingGate::Permit host{};
    CountingGate::Permit overall{};  ///< given back first
  };

  /// Waits for a permit at the host, for the end of its pause, for its interval, and only then for an overall permit.
  /// So the limits of one site never hold up another.
  awaitable<Slot> slot(std::string host);

  /// Exists while the owner of a slot waits for the next bytes of its server. Must not outlive the slot.
  class ServerWait
      : public boost::intrusive::list_base_hook<boost::intrusive::link_mode<boost::intrusive::auto_unlink>> {
   public:
    ServerWait(TransferGates& gates, Slot& slot);

    /// Call it when the server has answered. If the slot's overall permit was lent, takes it back, even above the
    /// limit.
    void end();

   private:
    friend class TransferGates;

    TransferGates& gates_;
    Slot& slot_;
    const ClockSeconds begin_;
  };

  static constexpr ClockSeconds SERVER_TIMEOUT{5.0};
  static constexpr ClockSeconds NEW_SERVER_TIMEOUT{1.0};
  static constexpr std::int64_t MAX_LENT_PERMITS = 128;
  static constexpr std::int64_t MAX_TRIED = 512;  ///< a process may have no more than 1,024 files and connections open

  /// Lends the overall permits of slots whose servers have been silent for SERVER_TIMEOUT to other requests, and those
  /// of slots that wait for any server of the same bucket. Otherwise, a few dead sites would stop all others. A bucket
  /// of which no server has answered yet only gets NEW_SERVER_TIMEOUT. While MAX_LENT_PERMITS are lent, no further
  /// requests to silent servers start, and with MAX_TRIED, none to new ones. Must be called several times a second.
  void lend_permits();

  /// Returns whether any request waits for its server, or for the time when it may start. Both waits end by themselves.
  bool is_waiting_out() const { return !server_waits_.empty() || sleeping_ > 0; }

  /// Makes the limits of the host's bucket stricter for the rest of the run, and returns them. Never loosens one, and
  /// leaves one as it is for `std::nullopt`. Throws InvalidHostPolicy for less than one connection.
  HostLimits tighten(std::string_view host, std::optional<std::int64_t> connections,
                     std::optional<double> min_interval);

  /// Starts no request to the host's bucket for so many seconds. Returns the seconds for which it is held in fact: a
  /// longer pause that was asked for before stays.
  double back_off(std::string_view host, double seconds);

  /// Call it when the host has refused a request as one too many, with the `start` of that request. If this goes on,
  /// requests to the bucket start further apart.
  void slow_down(std::string_view host, ClockSeconds start);

  /// Shows, until it is destroyed, that a file of the host waits out a time which the host or the plug-in has named.
  /// Holds up nothing. May outlive the gates.
  using Rest = std::shared_ptr<const ClockSeconds>;
  [[nodiscard]] Rest resting(std::string_view host, double seconds);

  /// Call `answered` when the host has answered a request that began at `start`. `answering` returns whether it has
  /// done so within ANSWERING_WINDOW.
  void answered(std::string_view host, ClockSeconds start);
  bool answering(std::string_view host) const;

  /// Waits, for a file that has failed and holds up another one of its host, until that one is worth an attempt.
  /// Returns true once the host has answered a request that began after this call. While it answers none, one caller
  /// gets true in each TRIAL_INTERVAL, beginning at the end of a pause. Returns false if neither comes within so many
  /// seconds.
  awaitable<bool> may_try_another(std::string host, double seconds);

  static constexpr ClockSeconds TRIAL_INTERVAL{10};

  GateSnapshot snapshot() const;

 private:
  void adopt(HostPolicy policy);

  /// Returns the host's bucket, which is created at the first call.
  Bucket& bucket_of(std::string_view host);
  Bucket& bucket_called(const std::string& name, std::string_view host);

  /// Waits for a permit at the host. A pause lowers the gate's limit to 1, and when it is over, the coroutines that
  /// wait here raise the limit again: the one that has the permit may take hours to give it back.
  awaitable<CountingGate::Permit> acquire_host_permit(Bucket& bucket);

  bool gives_way(const Bucket& bucket) const;

  // The caller holds the mutex.
  const Bucket* find(std::string_view bucket) const;
  HostLimits limits_now(std::string_view host, bool heeds_pause = true) const;  ///< a pause ends by itself
  void adjust(Bucket& bucket) const;

  awaitable<void> sleep_until(std::function<ClockSeconds()> end);

  Clock& clock_;
  CountingGate overall_;
  boost::intrusive::list<ServerWait, boost::intrusive::constant_time_size<false>> server_waits_;
  std::optional<std::int64_t>
      lent_permits_;          ///< overall permits, when `lend_permits` last looked; none before its first call
  loop::Condition yielding_;  ///< requests wait here while their buckets give way
  std::int64_t sleeping_ = 0;
  mutable std::mutex mutex_;  ///< guards all below: other threads read it, and add buckets and rests
  HostPolicy policy_;
  std::map<std::string, std::unique_ptr<Bucket>, std::less<>> buckets_;  ///< never removed, so references stay valid
};

}  // namespace qv_sdk::transfer
