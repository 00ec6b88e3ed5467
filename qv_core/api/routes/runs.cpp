/*
 * Starts, queues, lists, stops and relays runs for HTTP clients, as a thin layer over `core.runs`,
 * which holds the queue, the live runs and the offer to restore. A handler that answers with a run
 * takes its status as JSON and passes it through `shown_run`, which adds texts in the reader's
 * language. `watch_run` differs, since its response stays open: it hands a viewer to
 * `send_relayed`, which writes to the client until the run is over.
 */
#include <fmt/core.h>

#include "qv_core/api/routes/handlers.hpp"
#include "qv_core/api/run_form.hpp"
#include "qv_core/api/services.hpp"
#include "qv_sdk/text/utf8.hpp"

namespace qv_core::api {
namespace {

using namespace qv_sdk::text;

constexpr std::size_t ASKED_BY_LIMIT = 64;  ///< characters
constexpr ClockSeconds RELAY_PING_SECONDS{15.0};

/// Returns the name that the request gives its sender. The run's status repeats it, so that a run which needs a person
/// can turn to the one who asked for it.
std::string asked_by(const JsonObject& body) {
  const Json& name = body["asked_by"];
  // The name comes from the client and is repeated in each status, so its length is bounded: one
  // of 70 characters is cut to 64. A missing name gives an empty string.
  return is_true(name) ? std::string(truncated(to_text(name), ASKED_BY_LIMIT)) : "";
}

constexpr std::string_view NO_OFFER = "there is no queue to restore";

awaitable<void> send_relayed(std::shared_ptr<run::Viewer> viewer, const http::Send& send) {
  while (true) {
    // Waits at most one ping interval. The run's end is asked about only after a wait that brought
    // nothing, so a message that the wait reports is still sent if the run is already over.
    if (co_await viewer->wait(loop::after(in_real_time(RELAY_PING_SECONDS)))) {
      co_await send(fmt::format("data: {}\n\n", write_any_json(*viewer->next(), SPACED)));
    } else if (viewer->is_run_over()) {
      co_return;
    } else {
      // A line that begins with a colon is a comment in an event stream, and clients ignore it. It
      // keeps a quiet connection from looking dead.
      co_await send(": ping\n\n");
    }
  }
}

}  // namespace

http::Response start_run(const Call& call, const std::string& project_id, const std::optional<JsonObject>& body,
                         const std::string& locale) {
  CoreServices& core = call.services;
  // A request without a body counts as one without options.
  const JsonObject options = body.value_or(JsonObject());
  const run::Placement placement = core.runs.start(
      core.projects.get(project_id), {.resume = is_true(options["resume"]), .asked_by = asked_by(options)});
  return placement.started()
             ? http::json_response(shown_run(core, placement.run->to_dict(), locale))
             : http::json_response(JsonObject{{"project_id", placement.project_id}, {"position", placement.position}},
                                   202);
}

http::Response leave_queue(const Call& call, const std::string& project_id) {
  // Called only for its exception, so that an unknown project isn't reported as one that merely
  // isn't waiting.
  call.services.projects.get(project_id);
  if (!call.services.runs.cancel_queued(project_id)) {
    throw http::HttpError(404, fmt::format("project {} is not waiting in the queue", project_id));
  }
  return {204};
}

JsonObject accept_restore(const Call& call) {
  if (!call.services.runs.has_offer()) {
    throw http::HttpError(404, NO_OFFER);
  }
  return {{"queued", call.services.runs.accept_restore()}};
}

http::Response decline_restore(const Call& call) {
  // Checked first, so that 204 tells the client that there was an offer to decline.
  if (!call.services.runs.has_offer()) {
    throw http::HttpError(404, NO_OFFER);
  }
  call.services.runs.decline_restore();
  return {204};
}

JsonObject list_runs(const Call& call, const std::string& locale) {
  return {{"runs", array_of(call.services.runs.live(), [&](const run::RunStatus& run) {
             return shown_run(call.services, run.to_dict(), locale);
           })}};
}

JsonObject get_run(const Call& call, const std::string& run_id, const std::string& locale) {
  return shown_run(call.services, call.services.runs.status(run_id).to_dict(), locale);
}

JsonObject stop_run(const Call& call, const std::string& run_id, const std::string& locale) {
  return shown_run(call.services, call.services.runs.stop(run_id).to_dict(), locale);
}

http::Response watch_run(const Call& call, const std::string& run_id) {
  // Owned by the response, and so destroyed with it even if the client leaves before the response has begun.
  const std::shared_ptr<run::Viewer> viewer = call.services.runs.watch(run_id);
  return event_stream(std::bind_front(send_relayed, viewer));
}

http::Response relay_to_run(const Call& call, const std::string& run_id, JsonObject body) {
  call.services.runs.relay(run_id, std::move(body));
  return {204};
}

}  // namespace qv_core::api
