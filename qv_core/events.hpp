#pragma once

#include <cstddef>
#include <deque>
#include <functional>
#include <memory>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "qv_core/support/loop.hpp"
#include "qv_sdk/loop/condition.hpp"
#include "qv_sdk/text/json.hpp"

/// Tells every open interface what has changed. Nothing is stored: a client that has missed something connects again
/// and gets the present state. Everything here belongs to the loop's thread.
namespace qv_core {

// The names of all events.
inline constexpr std::string_view RUN_BEGAN = "run.started";
inline constexpr std::string_view RUN_PROGRESS = "run.progress";
inline constexpr std::string_view RUN_ENDED = "run.finished";
inline constexpr std::string_view ITEMS_ARRIVED = "items.arrived";
inline constexpr std::string_view ITEMS_MEASURED = "items.measured";
inline constexpr std::string_view ITEMS_GONE = "items.gone";
inline constexpr std::string_view ITEMS_RENAMED = "items.renamed";
inline constexpr std::string_view ITEMS_MARKED = "items.marked";
inline constexpr std::string_view PROJECT_CHANGED = "project.changed";
inline constexpr std::string_view QUEUE_CHANGED = "queue.changed";
inline constexpr std::string_view QUEUE_OFFERED = "queue.offered";
inline constexpr std::string_view UPDATES_CHANGED = "updates.changed";
inline constexpr std::string_view AGENT_ACTIVITY = "agent.activity";
inline constexpr std::string_view AGENT_STATE = "agent.state";
inline constexpr std::string_view BOOKMARKS_CHANGED = "bookmarks.changed";
inline constexpr std::string_view CATALOG_CHANGED = "catalog.changed";

inline constexpr std::size_t QUEUE_DEPTH = 256;  ///< how many events may wait for one listener

struct Event {
  std::string_view name;             ///< one of those above
  qv_sdk::text::JsonObject payload;  ///< has i18n keys instead of texts, since each reader has its own language
};

class Broadcaster;

/// One connected client. Its destructor disconnects it. The broadcaster must outlive it.
class Listener {
 public:
  Listener(const Listener&) = delete;
  Listener& operator=(const Listener&) = delete;
  ~Listener();

  const std::string& locale() const { return locale_; }

  /// Returns whether the listener has missed an event because its queue was full. It gives no further events then.
  bool overflowed() const { return overflowed_; }

  /// Removes and returns the oldest waiting event, or null if there is none. All listeners share the event.
  std::shared_ptr<const Event> next();

  /// Waits for an event. Returns false if none has come by the deadline.
  awaitable<bool> wait(loop::Deadline deadline);

  awaitable<void> until_overflowed();

 private:
  friend Broadcaster;
  Listener(Broadcaster& broadcaster, std::string locale);
  void offer(const std::shared_ptr<const Event>& event);

  Broadcaster& broadcaster_;
  std::string locale_;
  std::deque<std::shared_ptr<const Event>> queue_;
  bool overflowed_ = false;
  loop::Condition arrival_;
  loop::Condition overflow_;
};

class Broadcaster {
 public:
  using SnapshotProvider = std::function<std::vector<Event>()>;

  /// Connects a client. It has to join before it takes its snapshot, otherwise an event could be lost between the two.
  [[nodiscard]] Listener join(std::string locale = "en") { return {*this, std::move(locale)}; }
  std::size_t listening() const { return listeners_.size(); }

  /// Sends an event to all listeners. Never blocks, and never fails because of a client.
  void publish(std::string_view name, qv_sdk::text::JsonObject payload);

  /// Returns the present state, as events like the live ones. A provider that throws is logged and skipped.
  std::vector<Event> snapshot() const;
  void provide(SnapshotProvider provider) { providers_.push_back(std::move(provider)); }

  /// Calls the watcher for every client that joins. What it publishes reaches that client too.
  void on_join(std::function<void()> watcher) { on_join_.push_back(std::move(watcher)); }

 private:
  friend Listener;

  std::set<Listener*> listeners_;
  std::vector<SnapshotProvider> providers_;
  std::vector<std::function<void()>> on_join_;
};

}  // namespace qv_core
