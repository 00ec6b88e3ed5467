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
#include "qv_sdk/platform/process.hpp"
#include "qv_sdk/requests.hpp"

/// A plug-in's line to the core, for as long as one command lasts. Any thread may use it. What a plug-in only reads,
/// such as its sources and settings, stays on the Python side: `python/package/context.py` wraps these classes.
///
/// What no frame could carry is refused by the call that brings it, with std::invalid_argument. In a child that
/// the plug-in has forked, whatever would be sent is refused with std::logic_error.
namespace qv_sdk {

// The times of a question to a person.
inline constexpr ClockSeconds ASK_PATIENCE{15.0};  ///< for somebody to be watching
inline constexpr ClockSeconds ASK_CEILING{300.0};  ///< for their answer
inline constexpr ClockSeconds ASK_REPEAT{3.0};     ///< a relay may be dropped, and a viewer may come late

/// The core has refused a request, or hasn't answered in time.
class RpcError : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
};

class NoAnswer : public std::runtime_error {
 public:
  NoAnswer(const char* reason, const std::string& detail) : std::runtime_error(detail), reason_(reason) {}

  /// "nobody" or "timeout".
  const char* reason() const { return reason_; }

 private:
  const char* reason_;
};

/// How often a long wait says that the run is alive. The person may have the core wait for no more than ten seconds.
inline constexpr RealSeconds SIGN_OF_LIFE{3.0};

class Stopped : public std::runtime_error {
 public:
  Stopped() : std::runtime_error("") {}
};

/// What there is without a run: requests to the core, and the stop flag.
class ProbeContext {
 public:
  ProbeContext(std::shared_ptr<OutboundBuffer> buffer, RealSeconds rpc_timeout)
      : buffer_(std::move(buffer)), rpc_timeout_(rpc_timeout) {}
  virtual ~ProbeContext() = default;

  /// Waits for the reply. A stop cuts that short only for the install of a recipe, which waits for the network, and
  /// goes on without its asker. Throws RpcError and Stopped.
  text::Json call(std::string_view method, text::JsonObject params);

  text::JsonObject app_settings(std::string_view plugin_id, text::JsonArray keys);

  /// Answers with the keys that have changed.
  text::JsonArray remember_app_settings(text::JsonObject values);

  /// A fork has none of the threads that send and receive, and may have a copy of a lock that one of them held.
  bool is_in_a_fork() const { return platform::fork_count() != fork_count_; }
  void refuse_in_a_fork() const;

  bool stopping() const { return is_stopping_; }
  void raise_if_stopping() const;

  // For the reader of the pipe. A reply that nobody waits for is dropped.
  void request_stop();
  void resolve(std::string_view request_id, text::Json result, std::optional<std::string> error);
  virtual void relayed(const text::Json& /*payload*/) {}
  virtual void viewers_changed(std::int64_t /*count*/) {}

 protected:
  struct Reply {
    text::Json result;
    std::optional<std::string> error{};
  };

  /// One request or question. A reply finds it by its id for as long as it lives, and only the first counts.
  class Pending {
   public:
    Pending(ProbeContext& context, std::string_view prefix);
    Pending(const Pending&) = delete;
    Pending& operator=(const Pending&) = delete;
    ~Pending();

    const std::string id;
    std::optional<Reply> reply;  ///< to be looked at inside `wait_until`, or after that has seen it

   private:
    ProbeContext& context_;
  };

  void deliver(std::string_view id, Reply reply);

  /// Whether `is_met` before the time runs out. Whoever changes what it looks at calls `notify` afterwards.
  bool wait_until(const std::function<bool()>& is_met, RealSeconds most);
  void notify();

  OutboundBuffer& buffer() const {
    refuse_in_a_fork();
    return *buffer_;
  }

 private:
  const std::shared_ptr<OutboundBuffer> buffer_;
  const RealSeconds rpc_timeout_;
  const std::uint64_t fork_count_ = platform::fork_count();
  std::atomic<bool> is_stopping_ = false;
  std::atomic<std::uint64_t> last_id_ = 0;

  std::mutex mutex_;
  std::condition_variable changed_;
  std::map<std::string_view, Pending*> pending_;
};

/// All that a plug-in says in a run.
class RunContext final : public ProbeContext {
 public:
  /// Hooks are called, and dropped, under no lock of ours: they may be a plug-in's, and need the interpreter's.
  using RelayHandler = std::function<void(const text::Json& payload)>;
  using WaitingSource = std::function<text::JsonArray()>;

  RunContext(std::shared_ptr<OutboundBuffer> buffer, std::string run_id, RealSeconds rpc_timeout)
      : ProbeContext(std::move(buffer), rpc_timeout), run_id_(std::move(run_id)) {}

  // What is durable. These wait while the core is behind.

  /// Takes the form of a record, and refuses with RecordError.
  void emit(text::JsonObject record);
  void checkpoint(bool resumable);
  void log(std::string_view key, text::JsonObject params, std::optional<std::string_view> category);

  /// The same for who must not wait. They answer whether the core had room for it.
  bool try_emit(const text::Json& record) { return buffer().try_add_state(record); }
  bool try_log(std::string_view key, text::JsonObject params, std::string_view category) {
    return buffer().try_add_durable(messages::log(key, std::move(params), category));
  }

  // The end.

  /// Ends the run as failed, for a reason that no plug-in could do anything about: this one finds itself stopped. It
  /// does nothing once a stop was asked for, so the first reason counts.
  void give_up(std::string_view error_key, text::JsonObject params);

  /// Says so, if that was done. It comes after all that the plug-in says, since the core goes by the last outcome.
  void conclude();

  // Progress.

  Board& board() { return board_; }
  void still_finding(bool more) { is_finding_ = more; }
  void transfer(std::string_view key, std::int64_t downloaded, std::optional<std::int64_t> total);
  void transfer_done(std::string_view key);
  text::JsonArray transfers() const;

  /// Where to read why nothing moves; an empty function for nowhere.
  void watch_waiting(WaitingSource source) { replace(waits_, std::move(source)); }
  text::JsonArray waiting() const;

  /// The only maker of a frame of progress. A second one would some day lack a key, which would blink on the screen.
  Message frame() const;
  void tick() { buffer().set_progress(frame()); }

  /// Keeps the core from ending the run as one that hangs. A wait that may take minutes calls this again and again, and
  /// every SIGN_OF_LIFE it ticks.
  void keep_alive();

  // The people who watch.

  void relay(text::JsonObject payload) { buffer().add_relay(messages::relay(std::move(payload))); }

  /// For what they send that answers no question. It runs on the reader's thread.
  void on_relay(RelayHandler handler) { replace(on_relay_, std::move(handler)); }
  std::int64_t viewers() const { return viewers_; }

  /// Throws NoAnswer, or Stopped as soon as a stop is asked for. However it ends, the viewers are told that it has.
  text::Json ask_person(const text::JsonObject& question, ClockSeconds patience, ClockSeconds ceiling);

  void relayed(const text::Json& payload) override;
  void viewers_changed(std::int64_t count) override;

 private:
  struct Transfer {
    std::int64_t downloaded;
    std::optional<std::int64_t> total;
  };

  template <class Hook>
  void replace(std::shared_ptr<const Hook>& held, Hook hook) {
    auto other = hook ? std::make_shared<const Hook>(std::move(hook)) : nullptr;
    const std::lock_guard lock(state_mutex_);
    held.swap(other);
  }

  template <class Hook>
  std::shared_ptr<const Hook> current(const std::shared_ptr<const Hook>& held) const {
    const std::lock_guard lock(state_mutex_);
    return held;
  }

  /// `wait_until` for a person, who may take longer than the core's patience with a silent run.
  bool wait_for_person(const std::function<bool()>& is_met, ClockSeconds most);

  text::Json answer_to(const Pending& asked, const text::JsonObject& question, ClockSeconds patience,
                       ClockSeconds ceiling);

  const std::string run_id_;
  Board board_;
  std::atomic<bool> is_finding_ = false;
  std::atomic<std::int64_t> viewers_ = 0;
  std::atomic<RealSeconds> last_sign_of_life_ = real_monotonic();

  mutable std::mutex state_mutex_;
  std::optional<text::JsonObject> failure_;  ///< the record of an outcome that is still to be sent
  OrderedMap<Transfer> transfers_;
  std::shared_ptr<const WaitingSource> waits_;
  std::shared_ptr<const RelayHandler> on_relay_;
};

}  // namespace qv_sdk
