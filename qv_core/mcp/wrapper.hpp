#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "qv_core/mcp/outcome.hpp"
#include "qv_core/mcp/registry.hpp"

namespace qv_core::agent {
class AgentActivity;
class AgentState;
}  // namespace qv_core::agent

namespace qv_core::plugins {
class ToolWorker;
}

namespace qv_core::mcp {

/// Who calls a tool.
struct Caller {
  Audience audience = Audience::AGENT;
  std::string client{};                    ///< the name of an agent's AI app, if it has one
  std::optional<std::string> plugin_id{};  ///< the plug-in whose tool it must be, if any

  /// If set, it is called instead of the plug-in's usual worker, which may be busy.
  std::shared_ptr<plugins::ToolWorker> worker{};
};

/// Calls tools, and is the only way to do so: every call passes the same checks in the same order. An agent is also
/// refused while the person has stopped it, gets untrusted text marked as such, and leaves a line for the person to
/// read.
class ToolCaller {
 public:
  struct Services {
    ToolRegistry& registry;
    plugins::ToolWorkers& workers;
    agent::AgentState& state;
    agent::AgentActivity& activity;
    loop::ThreadPool& pool;
    std::function<bool()> browser_available;
    std::function<std::string()> locale;                        ///< the person's language
    std::function<void(const std::string& plugin_id)> changed;  ///< its answers about addresses may have changed
    std::function<void(const qv_sdk::text::JsonObject& call)> journal{};  ///< notes every call, in a development core
  };

  explicit ToolCaller(Services services) : services_(std::move(services)) {}

  /// Returns every failure of a tool as a refusal in the outcome. Throws only if cancelled.
  awaitable<CallOutcome> call(std::string name, qv_sdk::text::JsonObject arguments, Caller caller = {});

 private:
  /// A call in progress. A stop ends an agent's calls, even if the person lets the agent go on right after it.
  struct Call {
    Caller caller;
    std::uint64_t stop_count = 0;  ///< how many there had been when the call came

    bool is_from_agent() const { return caller.audience == Audience::AGENT; }
  };

  awaitable<CallOutcome> find_and_call(std::string name, qv_sdk::text::JsonObject arguments, Call call);
  awaitable<ToolAnswer> check_and_run(Tool tool, qv_sdk::text::JsonObject arguments, Call call);
  awaitable<qv_sdk::text::JsonObject> run_with_timeout(Tool tool, qv_sdk::text::JsonObject arguments, Call call);
  awaitable<qv_sdk::text::JsonObject> run_in_core(Tool tool, qv_sdk::text::JsonObject arguments, Call call);
  awaitable<qv_sdk::text::JsonObject> run_in_plugin(Tool tool, qv_sdk::text::JsonObject arguments, Call call);
  bool is_stopped(const Call& call) const;
  Refused interruption_of(const Call& call) const;
  awaitable<void> until_closing_timeout();
  awaitable<Refused> browser_unavailable(Tool tool, Audience audience);
  void record_activity(const std::string& name, const Tool& tool, const CallOutcome& outcome,
                       const qv_sdk::text::Json& activity, const std::string& client);
  void forget_answers_of(const Tool& tool);

  const Services services_;
};

}  // namespace qv_core::mcp
