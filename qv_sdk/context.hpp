#pragma once

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <stdexcept>
#include <string>
#include <string_view>

#include "qv_sdk/board.hpp"
#include "qv_sdk/channel.hpp"
#include "qv_sdk/clock_scale.hpp"
#include "qv_sdk/requests.hpp"
#include "qv_sdk/support/fork_check.hpp"

/// The native half of the context that a plug-in is given with each command: its connection to the core, for as long as
/// the command lasts. What a plug-in only reads, such as its sources and settings, stays on the Python side:
/// `python/package/context.py` wraps these classes.
///
/// Thread-safe. A call that sends something throws std::invalid_argument (`emit`: RecordError) if that can't be
/// encoded, and std::logic_error in a child that the plug-in has forked.
namespace qv_sdk {

// The times of a question to a person.
inline constexpr ClockSeconds ASK_PATIENCE{15.0};  ///< for somebody to be watching
inline constexpr ClockSeconds ASK_CEILING{300.0};  ///< for their answer
inline constexpr ClockSeconds ASK_REPEAT{3.0};     ///< between repeats: one may get lost, or a viewer come late

/// The core has refused a request, or hasn't replied in time.
class RpcError : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
};

/// A question to a person has ended without an answer.
class NoAnswer : public std::runtime_error {
 public:
  NoAnswer(const char* reason, const std::string& detail) : std::runtime_error(detail), reason_(reason) {}

  /// "nobody" if nobody was watching, or "timeout" if nobody has answered.
  const char* reason() const { return reason_; }

 private:
  const char* reason_;
};

/// How often a long wait tells the core that the run is alive. A person may set the core to end a run after as little
/// as ten seconds of silence.
inline constexpr RealSeconds KEEP_ALIVE_INTERVAL{3.0};

/// A stop was asked for. If this leaves the plug-in's `discover`, the run ends as stopped.
class Stopped : public std::runtime_error {
 public:
  Stopped() : std::runtime_error("") {}
};

/// The context of every command but a run: requests to the core, and the stop flag.
class ProbeContext {
 public:
  ProbeContext(std::shared_ptr<OutboundBuffer> buffer, RealSeconds rpc_timeout)
      : buffer_(std::move(buffer)), rpc_timeout_(rpc_timeout) {}
  virtual ~ProbeContext() = default;

  /// Sends a request to the core and blocks until the reply. Throws RpcError if the core refuses, or doesn't reply in
  /// time. A stop ends the wait only for the install of a recipe, with Stopped: that one waits for the network, and
  /// goes on without the caller.
  text::Json call(std::string_view method, text::JsonObject params);

  /// Returns the values in force of a plug-in's installation-wide settings.
  text::JsonObject app_settings(std::string_view plugin_id, text::JsonArray keys);

  /// Stores this plug-in's own installation-wide settings, and returns the keys whose values have changed.
  text::JsonArray remember_app_settings(text::JsonObject values);

  bool is_in_a_fork() const { return process_.is_in_a_fork(); }
  void refuse_in_a_fork() const { process_.refuse_in_a_fork(); }

  bool stopping() const { return is_stopping_; }
  void raise_if_stopping() const;

  // For the thread that reads the pipe. A reply that no call waits for is dropped.
  void request_stop();
  void resolve(std::string_view request_id, text::Json result, std::optional<std::string> error);
  virtual void relayed(const text::Json& /*payload*/) {}
  virtual void viewers_changed(std::int64_t /*count*/) {}

 protected:
  struct Reply {
    text::Json result;
    std::optional<std::string> error{};
  };

  /// A request or a question that waits for its reply. While this object exists, `deliver` finds it by its id. Only the
  /// first reply counts.
  class PendingReply {
   public:
    PendingReply(ProbeContext& context, std::string_view prefix);
    PendingReply(const PendingReply&) = delete;
    PendingReply& operator=(const PendingReply&) = delete;
    ~PendingReply();

    const std::string id;
    std::optional<Reply> reply;  ///< read it only in the predicate of `wait_until`, or once that has found it set

   private:
    ProbeContext& context_;
  };

  void send_request(const PendingReply& request, std::string_view method, text::JsonObject params);
  static text::Json result_of(PendingReply& request, std::string_view method);
  void deliver(std::string_view id, Reply reply);

  /// Blocks until `is_met` returns true. Returns false if the time runs out first. Code that changes what `is_met`
  /// reads must call `notify` afterwards.
  bool wait_until(const std::function<bool()>& is_met, RealSeconds timeout);
  void notify();

  OutboundBuffer& buffer() const {
    refuse_in_a_fork();
    return *buffer_;
  }

 private:
  const std::shared_ptr<OutboundBuffer> buffer_;
  const RealSeconds rpc_timeout_;
  const ForkCheck process_;
  std::atomic<bool> is_stopping_ = false;
  std::atomic<std::uint64_t> last_id_ = 0;

  std::mutex mutex_;
  std::condition_variable changed_;
  std::map<std::string_view, PendingReply*> pending_;
};

/// The context of a run. All that the plug-in tells the core and the viewers goes through it.
class RunContext final : public ProbeContext {
 public:
  /// These functions are called and destroyed while none of our locks is held: they may be a plug-in's, and need the
  /// interpreter's lock.
  using RelayHandler = std::function<void(const text::Json& payload)>;
  using WaitingSource = std::function<text::JsonArray()>;

  RunContext(std::shared_ptr<OutboundBuffer> buffer, std::string run_id, RealSeconds rpc_timeout)
      : ProbeContext(std::move(buffer), rpc_timeout), run_id_(std::move(run_id)) {}

  /// Like `call`, for what the SDK itself must know to go on. Waits for as long as another program locks the project's
  /// records, and throws Stopped if there is no reply half a second after a stop.
  text::Json call_without_timeout(std::string_view method, text::JsonObject params);

  // Durable messages. These functions block while the core is behind.

  /// Sends a record, in the form that its `to_record` returns. Throws RecordError if it can't be encoded.
  void emit(text::JsonObject record);
  void checkpoint(bool resumable);
  void log(std::string_view key, text::JsonObject params, std::optional<std::string_view> category);

  /// Like `emit` and `log`, but they never block: they return false if the core is behind.
  bool try_emit(const text::Json& record) { return buffer().try_add_state(record); }
  bool try_log(std::string_view key, text::JsonObject params, std::string_view category) {
    return buffer().try_add_durable(messages::log(key, std::move(params), category));
  }

  // The end.

  /// Ends the run as failed, for a reason that no plug-in could do anything about, such as a full disk. The plug-in is
  /// stopped. Does nothing once a stop was asked for, so the first reason counts.
  void give_up(std::string_view error_key, text::JsonObject params);

  /// Sends the failure that `give_up` has noted, if any. Call it after all that the plug-in sends, since the core goes
  /// by the last outcome.
  void conclude();

  /// Returns an object that a pump keeps while it works. Throws std::logic_error while another pump has one.
  std::shared_ptr<const void> claim_pump();

  // Progress.

  Board& board() { return board_; }

  /// Says whether more files may turn up. What the plug-in says counts before what its pump does.
  void still_finding(bool more) { plugin_is_finding_ = more; }
  void pump_takes_files(bool more) { pump_takes_files_ = more; }

  void transfer(std::string_view key, std::int64_t downloaded, std::optional<std::int64_t> total);
  void transfer_done(std::string_view key);
  text::JsonArray transfers() const;

  /// Sets the function that `waiting` asks why nothing moves. An empty one removes it.
  void watch_waiting(WaitingSource source) { replace(waiting_source_, std::move(source)); }
  text::JsonArray waiting() const;

  /// Returns the message with the whole progress. Only this function may build one: a second one would some day lack a
  /// key, which would then blink on the screen.
  Message frame() const;
  void tick() { buffer().set_progress(frame()); }

  /// Keeps the core from ending the run as one that hangs. Code that may wait for minutes calls this again and again.
  /// It sends the progress no more than once every KEEP_ALIVE_INTERVAL.
  void keep_alive();

  // The people who watch.

  void relay(text::JsonObject payload) { buffer().add_relay(messages::relay(std::move(payload))); }

  /// Sets the function that gets what viewers send, but for answers to questions. The pipe's reader thread calls it.
  void on_relay(RelayHandler handler) { replace(on_relay_, std::move(handler)); }
  std::int64_t viewers() const { return viewers_; }

  /// Shows the viewers a question, and blocks until one of them answers. Throws NoAnswer if nobody watches within
  /// `patience` or answers within `ceiling`, and Stopped as soon as a stop is asked for. In any case, the viewers are
  /// told that the question has ended.
  text::Json ask_person(const text::JsonObject& question, ClockSeconds patience, ClockSeconds ceiling);

  void relayed(const text::Json& payload) override;
  void viewers_changed(std::int64_t count) override;

 private:
  struct Transfer {
    std::int64_t downloaded;
    std::optional<std::int64_t> total;
  };

  template <class Hook>
  void replace(std::shared_ptr<const Hook>& target, Hook hook) {
    auto replacement = hook ? std::make_shared<const Hook>(std::move(hook)) : nullptr;
    const std::lock_guard lock(state_mutex_);
    target.swap(replacement);
  }

  template <class Hook>
  std::shared_ptr<const Hook> current(const std::shared_ptr<const Hook>& hook) const {
    const std::lock_guard lock(state_mutex_);
    return hook;
  }

  /// Like `wait_until`, but keeps the run alive: a person may take longer than the core waits for a silent run.
  bool wait_for_person(const std::function<bool()>& is_met, ClockSeconds timeout);

  text::Json answer_to(const PendingReply& pending, const text::JsonObject& question, ClockSeconds patience,
                       ClockSeconds ceiling);

  const std::string run_id_;
  Board board_;
  std::atomic<std::optional<bool>> plugin_is_finding_{};
  std::atomic<bool> pump_takes_files_ = false;
  std::atomic<std::int64_t> viewers_ = 0;
  std::atomic<RealSeconds> last_keep_alive_ = real_monotonic();

  mutable ForkCheckedMutex state_mutex_;
  std::optional<text::JsonObject> failure_;  ///< the outcome that `conclude` is to send
  std::weak_ptr<const void> pump_claim_;     ///< of the pump that is at work
  OrderedMap<Transfer> transfers_;
  std::shared_ptr<const WaitingSource> waiting_source_;
  std::shared_ptr<const RelayHandler> on_relay_;
};

}  // namespace qv_sdk
