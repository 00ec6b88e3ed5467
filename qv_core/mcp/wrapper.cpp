/*
 * Takes a tool call from the look-up to its outcome. `call` notes the number of stops so far and
 * hands over to `find_and_call`, which finds the tool, lets `check_and_run` check the arguments,
 * run the tool and read its answer, and turns a thrown refusal or failure into an outcome. A tool
 * runs in a plug-in's worker or in the core itself, within its own time limit. The number of stops
 * travels with the call, so that each later test compares with the same one.
 */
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

// Used if an answer brings no line of its own.
constexpr const char* FALLBACK_LINE_KEY = "agent.tool";

/// How long a tool may still take to answer once the core is closing. Must be shorter than `http::Limits::grace`: after
/// that the server drops the request, and the caller gets no response.
constexpr RealSeconds CLOSING_TIMEOUT{4.0};

// Returns nothing for a value that is no string or an empty one, so that an optional field of the
// row stays unset rather than empty.
std::optional<std::string> valid_text_in(const Json& value) {
  const std::string found = value.is<std::string>() ? value.as<std::string>() : "";
  return found.empty() ? std::nullopt : std::optional(text::replace_invalid(found));
}

/// Runs `work`. If it throws, that is only logged with `message`, since it must not change how a call ends.
void try_or_log(const std::function<void()>& work, const std::string& message) {
  try {
    work();
  } catch (const std::exception&) {
    LOG.because(std::current_exception()).error("{}", message);
  }
}

}  // namespace

awaitable<CallOutcome> ToolCaller::call(std::string name, JsonObject arguments, Caller caller) {
  // Done once here, since the name goes on to the journal, the worker and the activity row.
  caller.client = text::replace_invalid(caller.client);
  // Read before anything is awaited. If it is 3 here, and the person stops the agent and lets it
  // go on during the call, it is 4 afterwards, and `is_stopped` still ends this call.
  const std::uint64_t stop_count = services_.state.stop_count();
  if (!services_.journal) {
    co_return co_await find_and_call(std::move(name), std::move(arguments), {std::move(caller), stop_count});
  }
  const loop::Deadline begin = loop::now();
  // Copies what the branch above could move, since `record` reads it after the call.
  CallOutcome outcome = co_await find_and_call(name, arguments, {caller, stop_count});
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
  try_or_log(record, fmt::format("the agent's journal could not take the call to {}", name));
  co_return outcome;
}

// Each way out but the first and a cancellation passes the activity row at the end.
awaitable<CallOutcome> ToolCaller::find_and_call(std::string name, JsonObject arguments, Call call) {
  // An agent that goes on calling while it is stopped gets a refusal, but adds no row to the
  // activity.
  if (is_stopped(call)) {
    co_return stopped().outcome();
  }
  // Declared outside the `try`, since the row needs both after a failure too. If the look-up
  // failed, `tool` is still null and the row names no plug-in.
  Tool tool;
  ToolAnswer answer;
  try {
    tool = call.caller.worker
               ? co_await services_.registry.find_in_worker(call.caller.worker, name, call.caller.audience)
               : co_await services_.registry.find(name, call.caller.audience, call.caller.plugin_id);
    // Tested again, since a stop may have come while the look-up waited.
    if (is_stopped(call) || (!tool && services_.workers.is_closed())) {
      throw interruption_of(call);  // closing may have ended the worker before it listed its tools
    }
    if (!tool) {
      throw Refused(UNKNOWN_TOOL, fmt::format("No tool named {}.", text::quote(name)),
                    "Call tools/list for the tools there are.");
    }
    answer = co_await check_and_run(tool, std::move(arguments), call);
  } catch (const Refused& refusal) {
    answer = {refusal.outcome()};
  } catch (const std::exception&) {
    // Must come first: a cancellation is no failure of the tool, so it is neither logged nor
    // turned into an outcome.
    loop::rethrow_cancellation();
    LOG.because(std::current_exception()).error("tool {} failed", name);
    answer = {failed(name).outcome()};
  }
  if (call.is_from_agent()) {
    try_or_log([&] { record_activity(name, tool, answer.outcome, answer.activity, call.caller.client); },
               fmt::format("the activity row for {} was not written", name));
  }
  co_return std::move(answer.outcome);
}

// Takes its parameters by value, as the other coroutines here do: a reference might not last until
// the coroutine goes on after a wait.
awaitable<ToolAnswer> ToolCaller::check_and_run(Tool tool, JsonObject arguments, Call call) {
  // Arguments and answers may have megabytes, so the pool handles both.
  JsonObject checked = co_await services_.pool.run([tool, arguments = std::move(arguments)]() mutable {
    // The check sees what `sent` returns, and the tool gets exactly that, not what the caller
    // wrote.
    JsonObject kept = sent(tool->declaration.input_schema, std::move(arguments));
    check(tool->schema, kept);
    return kept;
  });
  // Comes after the check, so that wrong arguments are reported as such even without a browser.
  if (tool->needs_browser() && !services_.browser_available()) {
    throw co_await browser_unavailable(tool, call.caller.audience);
  }
  JsonObject answer = co_await run_with_timeout(tool, std::move(checked), call);
  ToolAnswer parsed = co_await services_.pool.run(
      [name = tool->name(), answer = std::move(answer), is_agent = call.is_from_agent()]() mutable {
        return read_answer(name, std::move(answer), is_agent);
      });
  // A run that timed out throws and doesn't get here, so `run_with_timeout` and the worker's
  // `on_late_end` see to that case.
  if (!parsed.outcome.is_error) {
    forget_answers_of(tool);
  } else if (parsed.outcome.code == AGENT_STOPPED) {  // a worker that is told to stop isn't told why
    parsed.outcome = interruption_of(call).outcome();
  }
  co_return parsed;
}

// Names the tools of the same audience that would still work, so that the caller can go on with
// one of them.
awaitable<Refused> ToolCaller::browser_unavailable(Tool tool, Audience audience) {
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

awaitable<JsonObject> ToolCaller::run_with_timeout(Tool tool, JsonObject arguments, Call call) {
  const double timeout = tool->declaration.timeout_s.number().value_or(qv_sdk::tools::DEFAULT_TIMEOUT_S);
  try {
    awaitable<JsonObject> running =
        tool->plugin ? run_in_plugin(tool, std::move(arguments), call) : run_in_core(tool, std::move(arguments), call);
    // An empty result means that the time was up first.
    if (auto answer = co_await loop::with_timeout(std::move(running), RealSeconds(timeout))) {
      co_return *std::move(answer);
    }
  } catch (const plugins::ToolWorkerError& error) {
    // Once the workers are closed, whatever error a worker reports counts as an interruption,
    // since closing may have caused it.
    if (error.code() == AGENT_STOPPED || services_.workers.is_closed()) {
      throw interruption_of(call);
    }
    // The text of an internal error goes to the log alone. Other codes reach the caller with their
    // text.
    if (error.code() == INTERNAL) {
      LOG.warning("tool {}: {}", tool->name(), error.what());
      throw failed(tool->name());
    }
    throw Refused(error.code(), error.what(), "The plugin's own log in Quivane says why.");
  }
  forget_answers_of(tool);  // it may have done its work already
  // A limit of 30.0 reads "30 s", one of 2.5 "2.5 s". Only a tool that changes nothing may simply
  // be asked again.
  throw Refused(TIMEOUT, fmt::format("{} did not finish in {:g} s.", tool->name(), timeout),
                tool->declaration.hints.read_only
                    ? "Long work is started and then asked about; narrow the request or ask again."
                    : "It may still have taken effect: check the state before repeating it.");
}

awaitable<JsonObject> ToolCaller::run_in_core(Tool tool, JsonObject arguments, Call call) {
  try {
    // Closing ends a tool in the core at once, without the extra seconds that `run_in_plugin`
    // allows.
    const auto result = co_await loop::with_limit(
        tool->handler(std::move(arguments)),
        loop::race(services_.state.until_stopped_after(call.stop_count), services_.workers.until_closed()));
    co_return result ? result->to_dict() : throw interruption_of(call);
  } catch (const qv_sdk::tools::ToolError& error) {
    // The tool's own refusal becomes an ordinary answer, so `read_answer` handles it like the
    // rest.
    co_return error.refusal().to_answer();
  }
}

awaitable<JsonObject> ToolCaller::run_in_plugin(Tool tool, JsonObject arguments, Call call) {
  const auto worker = call.caller.worker ? call.caller.worker : services_.workers.of(tool->plugin);
  qv_sdk::commands::ToolCall request{tool->name(), std::move(arguments), services_.locale(), call.caller.client};
  // The worker asks by itself whether to stop. Its callbacks hold copies of `call` and `tool`,
  // since they may run after this coroutine has ended, but they also hold `this`, so the caller
  // object must outlive them.
  auto answer = co_await loop::with_limit(
      worker->call(std::move(request), {.is_stopped = [this, call] { return is_stopped(call); },
                                        .on_late_end = [this, tool] { forget_answers_of(tool); }}),
      until_closing_timeout());
  co_return answer ? *std::move(answer) : throw interruption_of(call);
}

/// Returns once the core has been closing for `CLOSING_TIMEOUT`: a result would no longer reach the caller.
awaitable<void> ToolCaller::until_closing_timeout() {
  // Doesn't get past this while the core stays open. If closing begins 10 s into a call with a
  // limit of 30 s, the call is given up at 14 s.
  co_await services_.workers.until_closed();
  co_await loop::sleep(CLOSING_TIMEOUT);
}

/// A stop is for agents alone: the person's own calls go on.
bool ToolCaller::is_stopped(const Call& call) const {
  // Both tests are needed: a stop older than the call leaves the count equal, and one that was
  // lifted since leaves `stopped()` false.
  return call.is_from_agent() && (services_.state.stopped() || services_.state.stop_count() != call.stop_count);
}

/// Returns why a tool was made to end: the person has stopped the agent, or the core is closing.
Refused ToolCaller::interruption_of(const Call& call) const {
  // If both are true, the stop is the reason given.
  return services_.workers.is_closed() && !is_stopped(call) ? closed() : stopped();
}

/// A lasting change by a plug-in may also change what it says about addresses.
void ToolCaller::forget_answers_of(const Tool& tool) {
  // The core's own tools have no plug-in, so there is nothing to forget for them.
  if (tool->plugin && tool->declaration.hints.destructive) {
    const std::string& plugin_id = tool->plugin->id;
    try_or_log([&] { services_.changed(plugin_id); },
               fmt::format("what {} answers about addresses was not forgotten", plugin_id));
  }
}

void ToolCaller::record_activity(const std::string& name, const Tool& tool, const CallOutcome& outcome,
                                 const Json& activity, const std::string& client) {
  services_.state.note_call(client);
  const auto key = valid_text_in(activity["key"]);
  // Without a valid key the whole line is dropped, its site, page and question too. The reference
  // keeps the temporary value alive to the end of the function.
  const Json& line = key ? activity : Json();
  const Json& params = line["params"];
  // The name is the caller's, so it may be invalid UTF-8 and needn't belong to a tool.
  const std::string called = text::replace_invalid(name);
  services_.activity.add(
      {.tool = called,
       .outcome = outcome.outcome,
       .line_key = key.value_or(FALLBACK_LINE_KEY),
       .line_params = params.is<JsonObject>() ? params.as<JsonObject>() : JsonObject{{"tool", called}},
       .plugin = tool && tool->plugin ? std::optional(tool->plugin->id) : std::nullopt,
       .client = client,
       .code = outcome.code,
       .site = valid_text_in(line["site"]),
       .off_site = is_true(line["off_site"]),
       .page = valid_text_in(line["page"]),
       .ask = valid_text_in(line["ask"])});
}

}  // namespace qv_core::mcp
