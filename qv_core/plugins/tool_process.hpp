#pragma once

#include <exception>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "qv_core/ipc/requests.hpp"
#include "qv_sdk/loop/task.hpp"
#include "qv_sdk/loop/task_group.hpp"

namespace qv_core::plugins {

/// One process that serves a plug-in's tools, from its start until nothing is left of it. It belongs to no call: a tool
/// whose limit is short would else never see a plug-in come up that is slow to start.
class ToolProcess : public std::enable_shared_from_this<ToolProcess> {
 public:
  /// Begins with `opening`. `handler` answers what the worker asks of the core, and the log has the plug-in's `name`.
  static std::shared_ptr<ToolProcess> start(const loop::Executor& executor, std::string name,
                                            awaitable<ipc::WorkerSession> opening, ipc::RpcHandler handler);

  /// Waits until it can be asked, or is over. It takes one question at a time, and finishes the one in hand even when
  /// nobody waits for that any more: whatever were sent meanwhile would still be done, long after its caller has given
  /// up.
  awaitable<void> until_ready();

  /// Whether there will be no more answers.
  bool is_over() const { return is_over_; }

  /// Whether that is because somebody has stopped it.
  bool is_stopped() const { return is_stopped_; }

  /// Why it never came up.
  const std::exception_ptr& failure() const { return failure_; }

  /// Whether it has answered anything, be it too late.
  bool has_answered() const { return has_answered_; }

  /// Sends a frame with a question, once it is ready. Nothing when the process ends without an answer. If the caller
  /// leaves before that, `on_late_end` is called once the plug-in is no longer at it.
  awaitable<std::optional<qv_sdk::text::JsonObject>> ask(std::string frame, std::string request_id,
                                                         std::function<void()> on_late_end);

  /// Tells it to leave, and ends it if it hasn't after `patience`: until then it can answer what it is at. Returns when
  /// nothing of it is left, and goes on if the caller is cancelled.
  awaitable<void> stop(RealSeconds patience);

  /// Waits until nothing of it is left.
  awaitable<void> until_gone();

 private:
  struct Question {
    std::string id;
    std::optional<qv_sdk::text::JsonObject> answer{};
  };

  ToolProcess(const loop::Executor& executor, std::string name, ipc::RpcHandler handler);

  static awaitable<void> live(std::shared_ptr<ToolProcess> self, awaitable<ipc::WorkerSession> opening);
  static awaitable<void> end(std::shared_ptr<ToolProcess> self, RealSeconds patience);
  awaitable<void> serve(awaitable<ipc::WorkerSession> opening);
  awaitable<void> read();
  awaitable<void> wind_up();
  void take_answer(ipc::Rpc answer);
  void end_left(const std::string& id);
  void set_over();

  const loop::Executor executor_;
  const std::string name_;
  const ipc::RpcHandler handler_;
  std::optional<ipc::WorkerSession> session_;
  std::exception_ptr failure_;
  Question* question_ = nullptr;                       ///< whose caller waits
  std::map<std::string, std::function<void()>> left_;  ///< what its caller has left, and whom to tell of its end
  loop::TaskGroup requests_;                           ///< the worker's own, answered while reading goes on
  bool is_over_ = false;
  bool is_stopped_ = false;
  bool has_answered_ = false;
  loop::Condition changed_;
  std::optional<loop::Task> life_;
};

}  // namespace qv_core::plugins
