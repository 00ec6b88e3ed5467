#pragma once

#include <cstddef>
#include <deque>
#include <functional>
#include <memory>
#include <set>

#include "qv_core/support/loop.hpp"
#include "qv_sdk/loop/condition.hpp"
#include "qv_sdk/text/json.hpp"

/// The people who watch a run. What its plug-in relays goes to each of them, and the core never reads it.
namespace qv_core::run {

/// Payloads that wait for one viewer. Beyond that the oldest go: a slow viewer sees less, and slows nobody down.
inline constexpr std::size_t WATCH_QUEUE_LIMIT = 8;

class Audience;

/// One of them, who leaves with its scope.
class Viewer {
 public:
  explicit Viewer(std::shared_ptr<Audience> audience);
  Viewer(const Viewer&) = delete;
  Viewer& operator=(const Viewer&) = delete;
  ~Viewer();

  /// Answers whether there is a payload to take by the deadline. The end of the run cuts the waiting short.
  awaitable<bool> wait(loop::Deadline deadline);

  /// The oldest that waits, which all viewers share.
  std::shared_ptr<const qv_sdk::text::JsonObject> next();

  bool is_run_over() const;

 private:
  friend Audience;

  std::shared_ptr<Audience> audience_;
  std::deque<std::shared_ptr<const qv_sdk::text::JsonObject>> queue_;
  loop::Condition stirred_;
};

/// Belongs to the run, and outlives it for those viewers who are still there.
class Audience {
 public:
  /// `on_change` is called when somebody has come or left, until the run is over.
  explicit Audience(std::function<void()> on_change) : on_change_(std::move(on_change)) {}

  std::size_t size() const { return viewers_.size(); }
  void show(qv_sdk::text::JsonObject payload);
  void end();

 private:
  friend Viewer;

  void change() const {
    if (on_change_) {
      on_change_();
    }
  }

  std::function<void()> on_change_;  ///< empty once the run is over
  std::set<Viewer*> viewers_;
};

}  // namespace qv_core::run
