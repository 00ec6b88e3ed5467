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

/// One process that serves a plug-in's tools, from its start to its end. It isn't tied to the call that started it:
/// otherwise a tool with a short time limit would never see a plug-in come up that is slow to start.
class ToolProcess : public std::enable_shared_from_this<ToolProcess> {
 public:
  /// Starts a process by awaiting `opening`. `handler` answers the worker's requests, and `name` names the plug-in in
  /// the log.
  static std::shared_ptr<ToolProcess> start(const loop::Executor& executor, std::string name,
                                            awaitable<ipc::WorkerSession> opening, ipc::RpcHandler handler);

  /// Waits until the process can be asked a question, or is over. It gets one question at a time, and finishes the one
  /// in hand even if its caller has left: a question sent meanwhile would still be carried out, long after its caller
  /// has given up.
  awaitable<void> until_ready();

  /// Whether there will be no more answers.
  bool is_over() const { return is_over_; }

  /// Whether `stop` was called before the process was over.
  bool is_stopped() const { return is_stopped_; }

  /// Why the process failed to start, or null.
  const std::exception_ptr& failure() const { return failure_; }

  /// Whether the process has answered any question, even if its caller had left.
  bool has_answered() const { return has_answered_; }

  /// Sends a frame with a question, and returns the answer, or `std::nullopt` if the process ends without one. Call it
  /// after `until_ready`. If the caller is cancelled, `on_late_end` is called once the plug-in no longer works on the
  /// question. Throws std::system_error if the worker's pipe is broken.
  awaitable<std::optional<qv_sdk::text::JsonObject>> ask(std::string frame, std::string request_id,
                                                         std::function<void()> on_late_end);

  /// Tells the process to leave, and ends it if it hasn't after `timeout`: until then it can answer the question in
  /// hand. Returns when the process is gone. Runs to its end even if the caller is cancelled.
  awaitable<void> stop(RealSeconds timeout);

  /// Waits until the process is gone.
  awaitable<void> until_gone();

 private:
  struct Question {
    std::string id;
    std::optional<qv_sdk::text::JsonObject> answer{};
  };

  ToolProcess(const loop::Executor& executor, std::string name, ipc::RpcHandler handler);

  static awaitable<void> run(std::shared_ptr<ToolProcess> self, awaitable<ipc::WorkerSession> opening);
  static awaitable<void> end(std::shared_ptr<ToolProcess> self, RealSeconds timeout);
  awaitable<void> serve(awaitable<ipc::WorkerSession> opening);
  awaitable<void> read();
  awaitable<void> clean_up();
  void take_answer(ipc::Rpc answer);
  void end_abandoned(const std::string& id);
  void mark_over();

  const loop::Executor executor_;
  const std::string name_;
  const ipc::RpcHandler handler_;
  std::optional<ipc::WorkerSession> session_;
  std::exception_ptr failure_;
  Question* question_ = nullptr;                            ///< the one whose caller waits
  std::map<std::string, std::function<void()>> abandoned_;  ///< `on_late_end` of the questions whose callers have left
  loop::TaskGroup requests_;                                ///< the worker's own, answered while reading goes on
  bool is_over_ = false;
  bool is_stopped_ = false;
  bool has_answered_ = false;
  loop::Condition changed_;
  std::optional<loop::Task> task_;
};

}  // namespace qv_core::plugins
