#pragma once

#include <optional>
#include <stdexcept>
#include <string>
#include <string_view>

#include "qv_core/agent/activity.hpp"
#include "qv_sdk/text/json.hpp"
#include "qv_sdk/tools/answer.hpp"

/// How a tool call ends for its caller. A refusal is in `structured` and in `text`, since some AI apps read only the
/// text.
namespace qv_core::mcp {

// The codes of the core's own refusals. Tools have others.
inline constexpr std::string_view AGENT_STOPPED = qv_sdk::tools::STOPPED_CODE;
inline constexpr std::string_view UNKNOWN_TOOL = "UNKNOWN_TOOL";
inline constexpr std::string_view INVALID_ARGUMENTS = "INVALID_ARGUMENTS";
inline constexpr std::string_view BROWSER_UNAVAILABLE = "BROWSER_UNAVAILABLE";
inline constexpr std::string_view TIMEOUT = "TIMEOUT";
inline constexpr std::string_view CONNECTION_LOST = "CONNECTION_LOST";  ///< the core went away; the bridge says it too
inline constexpr std::string_view INTERNAL = qv_sdk::tools::INTERNAL_CODE;

/// The hint for a refusal that came after the tool had been called.
inline constexpr std::string_view MAY_HAVE_WORKED = "It may have taken effect: check the state before repeating it.";

struct CallOutcome {
  qv_sdk::text::JsonObject structured;  ///< the result, or an object whose one member is "error"
  std::string text;                     ///< the same, for a reader
  qv_sdk::text::JsonArray images{};     ///< a result's images, each with its "mime" and its "data" in Base64
  bool is_error = false;
  agent::Outcome outcome = agent::Outcome::OK;
  std::optional<std::string> code{};  ///< the refusal's code
};

/// Thrown to refuse a call, or when it fails. The caller can branch on the code; the hint says what to do instead.
class Refused : public std::runtime_error {
 public:
  Refused(std::string_view code, const std::string& message, std::optional<std::string> hint = {},
          std::optional<qv_sdk::text::JsonObject> details = {})
      : std::runtime_error(message), code_(code), hint_(std::move(hint)), details_(std::move(details)) {}

  /// Returns the outcome of the refused call. Throws JsonError for details that can't be written as JSON.
  CallOutcome outcome() const;

 private:
  std::string code_;
  std::optional<std::string> hint_;
  std::optional<qv_sdk::text::JsonObject> details_;
};

/// Returns the refusal for an agent that the person has stopped.
Refused stopped();

/// Returns the refusal for a call that was cut off because the core is closing.
Refused closed();

/// Returns the refusal for a fault of the tool or the core. The details are in the log.
Refused failed(std::string_view tool);

/// A tool's answer, parsed.
struct ToolAnswer {
  CallOutcome outcome;
  qv_sdk::text::Json activity{};  ///< the line about an agent's call, if the tool gave one
};

/// Parses the answer of a plug-in's worker, or of one of the core's own tools, which has the same form. If
/// `is_for_agent`, texts that the tool marked as untrusted are rendered as such. An answer may have ten megabytes, so
/// call this in the pool.
ToolAnswer read_answer(std::string_view tool, qv_sdk::text::JsonObject answer, bool is_for_agent);

}  // namespace qv_core::mcp
