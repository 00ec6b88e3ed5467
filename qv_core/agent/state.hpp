#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "qv_core/events.hpp"
#include "qv_core/storage/database.hpp"
#include "qv_core/support/loop.hpp"
#include "qv_sdk/clock.hpp"
#include "qv_sdk/loop/task_group.hpp"

namespace qv_core::agent {

inline constexpr ClockSeconds ACTIVE_FOR{60.0};        ///< for so long after its last call, the agent counts as working
inline constexpr std::size_t MAX_CLIENT_LENGTH = 200;  ///< characters of an AI app's name that are kept

/// Says whether an AI agent works on this installation, and whether the person lets it. The core can't stop somebody's
/// AI app, but it can refuse its requests, and still does after a restart.
///
/// Belongs to the loop's thread. Throws as `storage::Database` does.
class AgentState {
 public:
  AgentState(storage::Database& core_db, Broadcaster& events, const loop::Executor& executor, qv_sdk::Clock& clock);

  bool stopped() const { return is_stopped_; }

  /// How often the person has stopped the agent. A call from before the latest stop isn't served after `resume` either.
  std::uint64_t stop_count() const { return stop_count_; }

  /// Whether an AI app has ever greeted this installation.
  bool connected() const;

  /// Whether the agent has called a tool within `ACTIVE_FOR`.
  bool active() const;

  /// Returns once `stop_count()` is greater than `earlier_count`.
  awaitable<void> until_stopped_after(std::uint64_t earlier_count);

  /// Refuses the agent until `resume`. If the database can't store that, this throws, and the agent is refused all the
  /// same, but not after a restart.
  void stop();
  void resume();

  /// Call this when an AI app has greeted the core.
  void note_hello();

  /// Call this when the agent has called a tool. `client` is the AI app's name, which may be empty.
  void note_call(std::string_view client);

  qv_sdk::text::JsonObject to_dict() const;

  /// Returns the events with the present state, for an interface that has just connected.
  std::vector<Event> snapshot() const { return {{AGENT_STATE, to_dict()}}; }

  /// Ends the task that waits for the agent to go quiet.
  awaitable<void> close();

 private:
  void publish_state() { events_.publish(AGENT_STATE, to_dict()); }
  awaitable<void> publish_when_idle();

  storage::Database& db_;
  Broadcaster& events_;
  qv_sdk::Clock& clock_;
  bool is_stopped_;  ///< as the database has it, unless that has refused a stop
  std::uint64_t stop_count_ = 0;
  loop::Condition stop_condition_;
  std::optional<ClockSeconds> last_call_;
  loop::TaskGroup idle_watch_;  ///< at most one task, for as long as the agent works
};

}  // namespace qv_core::agent
