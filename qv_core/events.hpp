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

/// How the core tells every open interface what has changed. Nothing is stored: a client that missed something connects
/// again and is told the present state. All of it belongs to the loop's thread.
namespace qv_core {

// Every name that is ever published.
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

inline constexpr std::size_t QUEUE_DEPTH = 256;  ///< of a listener: events that it hasn't taken

struct Event {
  std::string_view name;             ///< one of those above
  qv_sdk::text::JsonObject payload;  ///< its keys aren't words yet: each reader has a language of its own
};

class Broadcaster;

/// One connected client. It leaves the broadcaster with its scope.
class Listener {
 public:
  Listener(const Listener&) = delete;
  Listener& operator=(const Listener&) = delete;
  ~Listener();

  const std::string& locale() const { return locale_; }

  /// Whether an event found its queue full. What it holds has a hole then, and it gives nothing more.
  bool overflowed() const { return overflowed_; }

  /// The oldest event that waits, which all listeners share, or null.
  std::shared_ptr<const Event> next();

  /// Answers whether there is an event to take by the deadline.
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

  /// A client joins before it takes its snapshot, or an event could fall between the two.
  [[nodiscard]] Listener join(std::string locale = "en") { return {*this, std::move(locale)}; }
  std::size_t listening() const { return listeners_.size(); }

  /// Never waits and never fails, whatever a client does.
  void publish(std::string_view name, qv_sdk::text::JsonObject payload);

  /// The present state, as events like the live ones. A provider that fails is logged, and the others still tell.
  std::vector<Event> snapshot() const;
  void provide(SnapshotProvider provider) { providers_.push_back(std::move(provider)); }

  /// What the watcher publishes reaches the client that has just come.
  void on_join(std::function<void()> watcher) { on_join_.push_back(std::move(watcher)); }

 private:
  friend Listener;

  std::set<Listener*> listeners_;
  std::vector<SnapshotProvider> providers_;
  std::vector<std::function<void()>> on_join_;
};

}  // namespace qv_core
