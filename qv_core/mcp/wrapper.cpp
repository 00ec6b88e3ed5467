#include "qv_core/mcp/wrapper.hpp"

#include <fmt/core.h>

#include <chrono>
#include <cmath>

#include "qv_core/agent/activity.hpp"
#include "qv_core/agent/state.hpp"
#include "qv_core/mcp/arguments.hpp"
#include "qv_core/plugins/tool_workers.hpp"
#include "qv_sdk/loop/race.hpp"
#include "qv_sdk/support/logger.hpp"
#include "qv_sdk/text/quote.hpp"
#include "qv_sdk/text/utf8.hpp"

namespace qv_core::mcp {
namespace {

namespace text = qv_sdk::text;
using text::Json;
using text::JsonObject;

constexpr qv_sdk::Logger LOG("qv_core.mcp.wrapper");

constexpr const char* FALLBACK_LINE = "agent.tool";

/// How long a tool may still take to answer once the core is closing. Must be shorter than `http::Limits::grace`: after
/// that the server drops the request, and the caller gets no answer.
constexpr RealSeconds TO_ANSWER{4.0};

std::optional<std::string> words_in(const Json& value) {
  const std::string words = value.is<std::string>() ? value.as<std::string>() : "";
  return words.empty() ? std::nullopt : std::optional(text::replace_invalid(words));
}

/// Runs `work`, and only logs its failure, which must not change how a call ends.
void aside(const std::function<void()>& work, const std::string& trouble) {
  try {
    work();
  } catch (const std::exception&) {
    LOG.because(std::current_exception()).error("{}", trouble);
  }
}

}  // namespace

awaitable<CallOutcome> ToolCaller::call(std::string name, JsonObject arguments, Caller caller) {
  caller.client = text::replace_invalid(caller.client);
  const std::uint64_t stops = services_.state.stops();
  if (!services_.journal) {
    co_return co_await find_and_call(std::move(name), std::move(arguments), {std::move(caller), stops});
  }
  const loop::Deadline begin = loop::now();
  CallOutcome outcome = co_await find_and_call(name, arguments, {caller, stops});
  const auto record = [&] {
    const std::chrono::duration<double, std::milli> taken = loop::now() - begin;
    services_.journal({{"client", caller.client},
                       {"audience", caller.audience},
                       {"tool", name},
                       {"arguments", arguments},
                       {"outcome", outcome.outcome},
                       {"code", outcome.code},
                       {"duration_ms", std::llrint(taken.count())}});
  };
  aside(record, fmt::format("the agent's journal could not take the call to {}", name));
  co_return outcome;
}

awaitable<CallOutcome> ToolCaller::find_and_call(std::string name, JsonObject arguments, Call call) {
  if (is_stopped(call)) {
    co_return stopped().outcome();
  }
  Tool tool;
  ToolAnswer answered;
  try {
    tool = call.caller.worker ? co_await services_.registry.find_at(call.caller.worker, name, call.caller.audience)
                              : co_await services_.registry.find(name, call.caller.audience, call.caller.plugin_id);
    if (is_stopped(call) || (!tool && services_.workers.is_closed())) {
      throw cut_off(call);  // closing may have ended the worker before it listed its tools
    }
    if (!tool) {
      throw Refused(UNKNOWN_TOOL, fmt::format("No tool named {}.", text::quote(name)),
                    "Call tools/list for the tools there are.");
    }
    answered = co_await check_and_run(tool, std::move(arguments), call);
  } catch (const Refused& refusal) {
    answered = {refusal.outcome()};
  } catch (const std::exception&) {
    loop::rethrow_cancellation();
    LOG.because(std::current_exception()).error("tool {} failed", name);
    answered = {failed(name).outcome()};
  }
  if (call.is_agents()) {
    aside([&] { note(name, tool, answered.outcome, answered.activity, call.caller.client); },
          fmt::format("the activity row for {} was not written", name));
  }
  co_return std::move(answered.outcome);
}

awaitable<ToolAnswer> ToolCaller::check_and_run(Tool tool, JsonObject arguments, Call call) {
  // Arguments and answers may have megabytes, so the pool handles both.
  JsonObject given = co_await services_.pool.run([tool, arguments = std::move(arguments)]() mutable {
    JsonObject really_given = sent(tool->declaration.input_schema, std::move(arguments));
    check(tool->schema, really_given);
    return really_given;
  });
  if (tool->needs_browser() && !services_.browser_available()) {
    throw co_await no_browser(tool, call.caller.audience);
  }
  JsonObject said = co_await run_within_limit(tool, std::move(given), call);
  ToolAnswer answered =
      co_await services_.pool.run([name = tool->name(), said = std::move(said), is_agent = call.is_agents()]() mutable {
        return read_answer(name, std::move(said), is_agent);
      });
  if (!answered.outcome.is_error) {
    forget_answers_of(tool);
  } else if (answered.outcome.code == AGENT_STOPPED) {  // a worker that is told to stop isn't told why
    answered.outcome = cut_off(call).outcome();
  }
  co_return answered;
}

awaitable<Refused> ToolCaller::no_browser(Tool tool, Audience audience) {
  text::JsonArray others;
  for (const Tool& other : co_await services_.registry.tools(audience)) {
    if (!other->needs_browser()) {
      others.emplace_back(other->name());
    }
  }
  co_return Refused(BROWSER_UNAVAILABLE,
                    tool->name() + " needs Quivane's browser, and this installation has none right now.",
                    "The tools that do not need a browser still work.", JsonObject{{"without_browser", others}});
}

awaitable<JsonObject> ToolCaller::run_within_limit(Tool tool, JsonObject arguments, Call call) {
  const double limit = tool->declaration.timeout_s.number().value_or(qv_sdk::tools::DEFAULT_TIMEOUT_S);
  try {
    awaitable<JsonObject> answer =
        tool->plugin ? run_in_plugin(tool, std::move(arguments), call) : run_in_core(tool, std::move(arguments), call);
    if (auto said = co_await loop::with_limit(std::move(answer), RealSeconds(limit))) {
      co_return *std::move(said);
    }
  } catch (const plugins::ToolWorkerError& error) {
    if (error.code() == AGENT_STOPPED || services_.workers.is_closed()) {
      throw cut_off(call);
    }
    if (error.code() == INTERNAL) {
      LOG.warning("tool {}: {}", tool->name(), error.what());
      throw failed(tool->name());
    }
    throw Refused(error.code(), error.what(), "The plugin's own log in Quivane says why.");
  }
  forget_answers_of(tool);  // it may have done its work already
  throw Refused(TIMEOUT, fmt::format("{} did not finish in {:g} s.", tool->name(), limit),
                tool->declaration.hints.read_only
                    ? "Long work is started and then asked about; narrow the request or ask again."
                    : "It may still have taken effect: check the state before repeating it.");
}

awaitable<JsonObject> ToolCaller::run_in_core(Tool tool, JsonObject arguments, Call call) {
  try {
    const auto result = co_await loop::with_limit(
        tool->handler(std::move(arguments)),
        loop::race(services_.state.until_stopped_after(call.stops), services_.workers.until_closed()));
    co_return result ? result->to_dict() : throw cut_off(call);
  } catch (const qv_sdk::tools::ToolError& error) {
    co_return error.refusal().to_answer();
  }
}

awaitable<JsonObject> ToolCaller::run_in_plugin(Tool tool, JsonObject arguments, Call call) {
  const auto worker = call.caller.worker ? call.caller.worker : services_.workers.of(tool->plugin);
  qv_sdk::commands::ToolCall question{tool->name(), std::move(arguments), services_.locale(), call.caller.client};
  auto said = co_await loop::with_limit(
      worker->call(std::move(question), {.is_stopped = [this, call] { return is_stopped(call); },
                                         .on_late_end = [this, tool] { forget_answers_of(tool); }}),
      until_too_late());
  co_return said ? *std::move(said) : throw cut_off(call);
}

/// Returns when a call's answer would no longer reach its caller, since the core is closing.
awaitable<void> ToolCaller::until_too_late() {
  co_await services_.workers.until_closed();
  co_await loop::sleep(TO_ANSWER);
}

/// A stop is for agents alone: the person's own calls go on.
bool ToolCaller::is_stopped(const Call& call) const {
  return call.is_agents() && (services_.state.stopped() || services_.state.stops() != call.stops);
}

/// Returns why a tool was made to end: the person has stopped the agent, or the core is closing.
Refused ToolCaller::cut_off(const Call& call) const {
  return services_.workers.is_closed() && !is_stopped(call) ? closed() : stopped();
}

/// A lasting change by a plug-in may also change what it says about addresses.
void ToolCaller::forget_answers_of(const Tool& tool) {
  if (tool->plugin && tool->declaration.hints.destructive) {
    const std::string& plugin_id = tool->plugin->id;
    aside([&] { services_.changed(plugin_id); },
          fmt::format("what {} answers about addresses was not forgotten", plugin_id));
  }
}

void ToolCaller::note(const std::string& name, const Tool& tool, const CallOutcome& outcome, const Json& activity,
                      const std::string& client) {
  services_.state.note_call(client);
  const auto key = words_in(activity["key"]);
  const Json& line = key ? activity : Json();
  const Json& params = line["params"];
  const std::string called = text::replace_invalid(name);
  services_.activity.add(
      {.tool = called,
       .outcome = outcome.outcome,
       .line_key = key.value_or(FALLBACK_LINE),
       .line_params = params.is<JsonObject>() ? params.as<JsonObject>() : JsonObject{{"tool", called}},
       .plugin = tool && tool->plugin ? std::optional(tool->plugin->id) : std::nullopt,
       .client = client,
       .code = outcome.code,
       .site = words_in(line["site"]),
       .off_site = is_true(line["off_site"]),
       .page = words_in(line["page"]),
       .ask = words_in(line["ask"])});
}

}  // namespace qv_core::mcp
