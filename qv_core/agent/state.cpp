/*
 * Keeps the agent's state in two places: the database row with id 1 holds what must survive a
 * restart, while the time of the last call and the count of stops live in memory only. Changes are
 * published to the interface as the whole state. A background task reports the one change that no
 * call brings about, the agent's going quiet.
 */
#include "qv_core/agent/state.hpp"

#include "qv_core/isotime.hpp"
#include "qv_sdk/loop/background.hpp"
#include "qv_sdk/text/utf8.hpp"

namespace qv_core::agent {

namespace text = qv_sdk::text;
using std::chrono::microseconds;

AgentState::AgentState(storage::Database& core_db, Broadcaster& events, const loop::Executor& executor,
                       qv_sdk::Clock& clock)
    : db_(core_db),
      events_(events),
      clock_(clock),
      is_stopped_(db_.value<bool>("SELECT stopped FROM agent_state WHERE id = 1")),
      idle_watch_(executor, "the watch over the agent") {}

bool AgentState::connected() const {
  return db_.value<bool>("SELECT connected_at IS NOT NULL FROM agent_state WHERE id = 1");
}

bool AgentState::active() const { return last_call_ && clock_.monotonic() - *last_call_ < ACTIVE_FOR; }

awaitable<void> AgentState::until_stopped_after(std::uint64_t earlier_count) {
  // Waits for the count, not for `is_stopped_`: a stop that is followed at once by `resume` would
  // otherwise go unnoticed.
  co_await stop_condition_.wait([this, earlier_count] { return stop_count_ > earlier_count; });
}

void AgentState::stop() {
  // Memory comes first, so a failing database can neither let calls through nor leave waiters
  // asleep.
  is_stopped_ = true;
  ++stop_count_;
  stop_condition_.notify();
  db_.execute("UPDATE agent_state SET stopped = 1 WHERE id = 1");
  publish_state();
}

void AgentState::resume() {
  // The reverse of `stop`: if the database throws, the agent stays refused.
  db_.execute("UPDATE agent_state SET stopped = 0 WHERE id = 1");
  is_stopped_ = false;
  publish_state();
}

void AgentState::note_hello() {
  if (!connected()) {
    db_.execute("UPDATE agent_state SET connected_at = ? WHERE id = 1", iso_now<microseconds>());
    publish_state();
  }
}

/// Publishes the state only if the agent has become active: a call a second must not become a stream of events.
void AgentState::note_call(std::string_view client) {
  // Must be read before `last_call_` changes, since `active()` is true right afterwards.
  const bool was_active = active();
  last_call_ = clock_.monotonic();
  if (idle_watch_.done()) {
    idle_watch_.start(publish_when_idle());
  }
  if (!client.empty()) {
    db_.execute("UPDATE agent_state SET last_client = ?, last_call_at = ? WHERE id = 1",
                text::truncated(client, MAX_CLIENT_LENGTH), iso_now<microseconds>());
  }
  // `note_hello` publishes by itself here, so a first call doesn't publish twice.
  if (!connected()) {
    note_hello();
  } else if (!was_active) {
    publish_state();
  }
}

awaitable<void> AgentState::publish_when_idle() {
  while (active()) {
    // A call may have come during the sleep, hence the loop. With calls at 100 and 130 seconds, it
    // wakes at 160, sleeps 30 more and publishes at 190.
    co_await clock_.sleep(*last_call_ + ACTIVE_FOR - clock_.monotonic());
  }
  publish_state();
}

text::JsonObject AgentState::to_dict() const {
  text::JsonObject dict{{"connected", connected()}, {"active", active()}, {"stopped", stopped()}};
  for (const storage::Row& row : db_.query("SELECT last_client, last_call_at FROM agent_state WHERE id = 1")) {
    dict.update(row.to_json());
  }
  return dict;
}

awaitable<void> AgentState::close() { return loop::stop_background(idle_watch_); }

}  // namespace qv_core::agent
