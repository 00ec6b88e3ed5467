/*
 * Turns a run's state and its failures into what is shown outside the run. `to_dict` builds the
 * JSON payload of a status, with progress rows from the core and the plug-in. For failures, one
 * helper maps an exception to a type name and a message; `to_run_error` makes an error with a key
 * and parameters of them, and `in_short` a single line of text. `failure_text_key` later reads
 * that key and those parameters to choose the text.
 */
#include "qv_core/run/status.hpp"

#include <fmt/core.h>

#include <algorithm>
#include <iterator>

#include "qv_core/disk_threads.hpp"
#include "qv_core/ipc/spawn.hpp"
#include "qv_core/projects.hpp"
#include "qv_core/storage/migrations.hpp"
#include "qv_sdk/messages.hpp"
#include "qv_sdk/records.hpp"
#include "qv_sdk/text/utf8.hpp"

namespace qv_core::run {
namespace {

using qv_sdk::text::Json;
using qv_sdk::text::JsonArray;
using qv_sdk::text::JsonObject;

constexpr std::string_view CORE_ERROR = "run.core_error";
constexpr std::string_view HANDSHAKE_ERROR = "HandshakeError";

// `type` is only a view, so it must point to text that lasts, as the literals and constants below
// do.
struct Failure {
  std::string_view type;
  std::string message;
};

/// Returns the name of the failure's type, and its message. A derived type must be caught before its base.
Failure type_and_message(const std::exception_ptr& failure) {
  try {
    std::rethrow_exception(failure);
  } catch (const RunError& error) {
    return {"RunError", error.what()};
  } catch (const UnknownProject& error) {
    return {"UnknownProject", error.what()};
  } catch (const qv_sdk::messages::HandshakeError& error) {
    return {HANDSHAKE_ERROR, error.what()};
  } catch (const qv_sdk::ProtocolError& error) {
    return {"ProtocolError", error.what()};
  } catch (const ipc::WorkerSilent& error) {
    return {"WorkerSilent", error.what()};
  } catch (const storage::DatabaseError& error) {
    return {"DatabaseError", error.what()};
  } catch (const storage::MigrationError& error) {
    return {"MigrationError", error.what()};
  } catch (const std::system_error& error) {  // a file's or a folder's too
    return {"OSError", error.what()};
  } catch (const std::exception& error) {
    return {"Error", error.what()};
  }
}

/// Returns the rows of progress: the core's own, and then the plug-in's.
JsonArray rows_of(const RunStatus& run) {
  // Without progress, even the core's own rows are left out, whatever the counts say.
  if (!run.has_progress) {
    return {};
  }
  const Counts counts = run.counts.value_or(Counts());
  const std::int64_t files = counts.without_discarded();
  // With 10 files that aren't discarded and 4 finished, the row has value 4 and max 10. With none,
  // max is null instead of 0, so that no reader takes 0 for a total.
  JsonArray rows{JsonObject{{"source", "core"},
                            {"id", "files"},
                            {"label", "core.progress.files"},
                            {"value", counts.finished()},
                            {"max", files == 0 ? Json() : files},
                            {"unit", "count"}}};
  // This row has no max, and is left out while no bytes have been counted.
  if (run.bytes_done != 0) {
    rows.emplace_back(JsonObject{{"source", "core"},
                                 {"id", "bytes"},
                                 {"label", "core.progress.bytes"},
                                 {"value", run.bytes_done},
                                 {"unit", "bytes"}});
  }
  std::ranges::copy(run.plugin_rows, std::back_inserter(rows));
  return rows;
}

}  // namespace

// Unknown values are flattened here: missing counts become those of a new `Counts`, and an unknown
// `resumable` becomes false.
JsonObject RunStatus::to_dict() const {
  return {
      {"id", id},
      {"project_id", project_id},
      {"project_name", project_name},
      {"plugin_id", plugin_id},
      {"state", state},
      {"resumed", resumed},
      {"started_at", started_at},
      {"asked_by", asked_by},
      {"result", result},
      {"error_key", error_key},
      {"error_params", error_params},
      {"resumable", resumable.value_or(false)},
      {"counts", counts.value_or(Counts()).to_dict()},
      {"rows", rows_of(*this)},
      {"waiting", waiting},
      {"progress", progress},
      {"bytes_done", bytes_done},
      {"landed", landed},
      {"finding", finding},
      {"speed", speed},
      {"in_flight", in_flight},
  };
}

// The general error is built first, and the failure is then thrown again to see whether something
// more specific applies. A DatabaseError saying "disk full", for example, gets the key
// "run.core_error", with "DatabaseError" as `error` and "disk full" as `detail`.
RunError to_run_error(const std::exception_ptr& failure) {
  const auto [type, message] = type_and_message(failure);
  RunError error(message, std::string(CORE_ERROR),
                 {{"error", type}, {"detail", qv_sdk::text::replace_invalid(message)}});  // it may name a file
  try {
    std::rethrow_exception(failure);
  } catch (const RunError& known) {
    // A RunError with a key of its own passes through unchanged. One without gets the general key,
    // so the result has a key either way.
    return known.key().empty() ? error : known;
  } catch (const DiskTimeout& timeout) {
    return RunError(timeout.what(), "run.destination_unreachable", {{"path", timeout.folder()}});
  } catch (const std::exception&) {
    return error;
  }
}

Json failure_text_key(const Json& error_key, const Json& error_params) {
  // A failed handshake has the general key too, so only the type's name in `error` tells it apart.
  // Both constants are also what `to_run_error` writes, which keeps the two functions in step.
  const bool has_not_started = error_key == Json(CORE_ERROR) && error_params["error"] == Json(HANDSHAKE_ERROR);
  return has_not_started ? Json(qv_sdk::CRASH_KEY) : error_key;
}

std::string in_short(const std::exception_ptr& failure) {
  const auto [type, message] = type_and_message(failure);
  return fmt::format("{}: {}", type, qv_sdk::text::replace_invalid(message));
}

}  // namespace qv_core::run
