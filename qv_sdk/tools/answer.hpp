#pragma once

#include <optional>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

#include "qv_sdk/text/json.hpp"

/// What a tool call answers with, in the one form that plug-ins, the core and AI apps share. A plug-in may put any
/// value into a `Json` field; `check` throws if it is invalid.
namespace qv_sdk::tools {

inline constexpr std::string_view CODE_PATTERN = "^[A-Z][A-Z0-9_]*$";

// The codes of refusals that no tool makes itself.
inline constexpr std::string_view STOPPED_CODE = "AGENT_STOPPED";  ///< the person has stopped the agent
inline constexpr std::string_view INTERNAL_CODE = "INTERNAL";      ///< the tool failed, rather than refused

/// A picture beside a result.
struct Image {
  text::Json mime;
  std::string data;  ///< its bytes

  void check() const;
  text::JsonObject to_dict() const;
};

/// The line about a call that a person reads in the agent's window.
struct Activity {
  text::Json key;  ///< the i18n key of the sentence; `params` are its parameters
  text::Json params = text::JsonObject();
  text::Json site{};  ///< the tool and the interface agree on this and the next three
  bool off_site = false;
  text::Json page{};
  text::Json ask{};

  void check() const;
  text::JsonObject to_dict() const;
};

/// The answer to a call that worked. `untrusted` has a JSON Pointer to each place in the result whose text is a
/// stranger's.
struct ToolResult {
  text::Json result = text::JsonObject();
  std::vector<Image> images{};
  std::optional<Activity> activity{};
  text::JsonArray untrusted{};

  /// Throws std::invalid_argument for an invalid field, or PointerError for a pointer that leads nowhere.
  void check() const;
  text::JsonObject to_dict() const;
};

/// A tool's refusal of a call, with all that helps the caller to do better.
struct Refusal {
  text::Json code;  ///< for the caller to branch on
  text::Json message;
  text::Json hint{};
  text::Json details{};  ///< an object, or null
  std::optional<Activity> activity{};
  text::JsonArray untrusted{};  ///< as in a result, but into the details

  /// Throws like `ToolResult::check`.
  void check() const;
  text::JsonObject to_dict() const;

  /// Returns the whole answer to a call that is refused.
  text::JsonObject to_answer() const;
};

/// Thrown by the core's own tools to refuse a call.
class ToolError : public std::runtime_error {
 public:
  /// Throws like `Refusal::check`.
  explicit ToolError(Refusal refusal);

  const Refusal& refusal() const { return refusal_; }

 private:
  Refusal refusal_;
};

}  // namespace qv_sdk::tools
