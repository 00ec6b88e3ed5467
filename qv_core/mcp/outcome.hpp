#pragma once

#include <optional>
#include <stdexcept>
#include <string>
#include <string_view>

#include "qv_core/agent/activity.hpp"
#include "qv_sdk/text/json.hpp"
#include "qv_sdk/tools/answer.hpp"

/// How a call of a tool ends for its caller. A refusal stands in two places, since some AI apps read only the text.
namespace qv_core::mcp {

// The codes of the core's own refusals. A tool has others.
inline constexpr std::string_view AGENT_STOPPED = qv_sdk::tools::STOPPED_CODE;
inline constexpr std::string_view UNKNOWN_TOOL = "UNKNOWN_TOOL";
inline constexpr std::string_view INVALID_ARGUMENTS = "INVALID_ARGUMENTS";
inline constexpr std::string_view BROWSER_UNAVAILABLE = "BROWSER_UNAVAILABLE";
inline constexpr std::string_view TIMEOUT = "TIMEOUT";
inline constexpr std::string_view CONNECTION_LOST = "CONNECTION_LOST";  ///< the core went away; the bridge says it too
inline constexpr std::string_view INTERNAL = qv_sdk::tools::INTERNAL_CODE;

/// The hint of a refusal that came after the tool had been called.
inline constexpr std::string_view MAY_HAVE_WORKED = "It may have taken effect: check the state before repeating it.";

struct CallOutcome {
  qv_sdk::text::JsonObject structured;  ///< the result, or an object whose one member is "error"
  std::string text;                     ///< the same to read
  qv_sdk::text::JsonArray images{};     ///< beside a result, each with its "mime" and its "data" in Base64
  bool is_error = false;
  agent::Outcome outcome = agent::Outcome::OK;
  std::optional<std::string> code{};  ///< of a refusal
};

/// A call that isn't done. Its caller can branch on the code, and do better by the hint.
class Refused : public std::runtime_error {
 public:
  Refused(std::string_view code, const std::string& message, std::optional<std::string> hint = {},
          std::optional<qv_sdk::text::JsonObject> details = {})
      : std::runtime_error(message), code_(code), hint_(std::move(hint)), details_(std::move(details)) {}

  /// Throws JsonError for details that no JSON can hold.
  CallOutcome outcome() const;

 private:
  std::string code_;
  std::optional<std::string> hint_;
  std::optional<qv_sdk::text::JsonObject> details_;
};

/// The person has stopped the agent.
Refused stopped();

/// The core was told to end.
Refused closed();

/// The tool or the core is at fault, and the log says how.
Refused failed(std::string_view tool);

/// A tool's answer, read.
struct Answered {
  CallOutcome outcome;
  qv_sdk::text::Json activity{};  ///< the line about an agent's call, if the tool gave one
};

/// Reads what a plug-in's worker has sent, or a tool of the core's has answered in the same form. What the tool marked
/// as a stranger's text is rendered as such if `is_for_agent`. It may be ten megabytes, so call this in the pool.
Answered read_answer(std::string_view tool, qv_sdk::text::JsonObject answer, bool is_for_agent);

}  // namespace qv_core::mcp
