#pragma once

#include <cstddef>
#include <deque>
#include <functional>
#include <memory>
#include <set>

#include "qv_core/support/loop.hpp"
#include "qv_sdk/loop/condition.hpp"
#include "qv_sdk/text/json.hpp"

/// Shows the people who watch a run what its plug-in relays. The core never reads that.
namespace qv_core::run {

/// How many payloads may wait for one viewer. Beyond that, the oldest are dropped: a slow viewer sees less, and slows
/// nobody down.
inline constexpr std::size_t WATCH_QUEUE_LIMIT = 8;

class Audience;

/// One person who watches, until this object is destroyed.
class Viewer {
 public:
  explicit Viewer(std::shared_ptr<Audience> audience);
  Viewer(const Viewer&) = delete;
  Viewer& operator=(const Viewer&) = delete;
  ~Viewer();

  /// Waits for a payload. Returns false if none has come by the deadline or the end of the run.
  awaitable<bool> wait(loop::Deadline deadline);

  /// Removes the oldest payload that waits, and returns it. All viewers share it. There must be one, see `wait`.
  std::shared_ptr<const qv_sdk::text::JsonObject> next();

  bool is_run_over() const;

 private:
  friend Audience;

  std::shared_ptr<Audience> audience_;
  std::deque<std::shared_ptr<const qv_sdk::text::JsonObject>> queue_;
  loop::Condition changed_;
};

/// All viewers of one run. Shared by the run and its viewers, so it may outlive the run.
class Audience {
 public:
  /// `on_change` is called when a viewer has come or left, until `end` is called.
  explicit Audience(std::function<void()> on_change) : on_change_(std::move(on_change)) {}

  std::size_t size() const { return viewers_.size(); }
  void send(qv_sdk::text::JsonObject payload);
  void end();

 private:
  friend Viewer;

  void notify_change() const {
    if (on_change_) {
      on_change_();
    }
  }

  std::function<void()> on_change_;  ///< empty once the run is over
  std::set<Viewer*> viewers_;
};

}  // namespace qv_core::run
