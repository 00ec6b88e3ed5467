#pragma once

#include <array>
#include <cstdint>
#include <exception>
#include <optional>
#include <stdexcept>
#include <string>
#include <string_view>

#include "qv_core/run/counts.hpp"
#include "qv_sdk/text/json.hpp"

/// What a run looks like from outside, and how it can fail.
namespace qv_core::run {

enum class RunState { STARTING, RUNNING, STOPPING, FINISHED };
constexpr auto texts_of(RunState) {
  return std::to_array<std::string_view>({"starting", "running", "stopping", "finished"});
}

/// A worker reports one of the first three. If it ends without a report, it has crashed, unless it was asked to stop.
enum class RunResult { COMPLETED, FAILED, STOPPED, CRASHED };
constexpr auto texts_of(RunResult) {
  return std::to_array<std::string_view>({"completed", "failed", "stopped", "crashed"});
}

/// How a run has ended, as far as that is decided.
struct RunOutcome {
  RunResult result = RunResult::CRASHED;
  std::optional<std::string> error_key{};  ///< why it went wrong
  std::optional<qv_sdk::text::JsonObject> error_params{};
};

/// One run at one moment.
struct RunStatus {
  std::string id;
  std::string project_id;
  std::string project_name;
  std::optional<std::string> plugin_id;
  RunState state = RunState::STARTING;
  bool resumed = false;
  std::string started_at;
  std::string asked_by{};  ///< the name that the caller gave itself
  std::optional<RunResult> result{};
  std::optional<std::string> error_key{};
  std::optional<qv_sdk::text::JsonObject> error_params{};
  std::optional<bool> resumable{};  ///< whether another run can continue it, or `std::nullopt` if nobody has said
  std::optional<Counts> counts = Counts();  ///< `std::nullopt` if the project's records can't be read
  bool has_progress = true;                 ///< false for a run from before the core's start
  qv_sdk::text::JsonArray plugin_rows{};    ///< of progress. The core's own are made of the other members
  qv_sdk::text::JsonArray waiting{};        ///< why nothing moves
  std::optional<double> progress{};         ///< from 0 to 1
  std::int64_t bytes_done = 0;              ///< this and `landed` are what this run has brought
  std::int64_t landed = 0;
  bool finding = false;
  std::optional<double> speed{};  ///< bytes a second
  qv_sdk::text::JsonArray in_flight{};

  /// Returns the form in which it is published, with every member. Its i18n keys aren't translated yet.
  qv_sdk::text::JsonObject to_dict() const;
};

/// Thrown when a project can't be started, or when a run goes wrong.
class RunError : public std::runtime_error {
 public:
  explicit RunError(const std::string& message, std::string key = "", qv_sdk::text::JsonObject params = {})
      : std::runtime_error(message), key_(std::move(key)), params_(std::move(params)) {}

  /// i18n key of the text for a person. If empty, `what()` is all there is.
  const std::string& key() const { return key_; }
  const qv_sdk::text::JsonObject& params() const { return params_; }

 private:
  std::string key_;
  qv_sdk::text::JsonObject params_;
};

/// Thrown when a file can't be changed as the person wants it. The file stays as it was. `what()` is for that person.
class FileError : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
};

/// Thrown when there is no run with that id, or when it has ended.
class UnknownRun : public std::out_of_range {
 public:
  using std::out_of_range::out_of_range;
};

/// Returns what a person is told of a failure. A RunError with a key stays as it is. All else is one of the core's, and
/// names the exception's type. People see that name and databases keep it, so it is a text of ours and never the
/// compiler's.
RunError to_run_error(const std::exception_ptr& failure);

/// Returns the i18n key of the text for a run's failure. That is its `error_key`, unless the worker didn't start: then
/// the text is that of a plug-in's error, since nearly always its script is at fault.
qv_sdk::text::Json failure_text_key(const qv_sdk::text::Json& error_key, const qv_sdk::text::Json& error_params);

/// Returns the type's name and the message, for the log and the journal.
std::string in_short(const std::exception_ptr& failure);

}  // namespace qv_core::run
