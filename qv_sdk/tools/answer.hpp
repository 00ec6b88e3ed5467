#pragma once

#include <optional>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

#include "qv_sdk/text/json.hpp"

/// What a call of a tool answers with, in the one form that plug-ins, the core and AI apps share. A field that a
/// plug-in fills holds whatever it was given until `check` has seen it, and that says what is wrong with it.
namespace qv_sdk::tools {

inline constexpr std::string_view CODE_PATTERN = "^[A-Z][A-Z0-9_]*$";

// The codes of refusals that no tool makes itself.
inline constexpr std::string_view STOPPED_CODE = "AGENT_STOPPED";  ///< the person has stopped the agent
inline constexpr std::string_view INTERNAL_CODE = "INTERNAL";  ///< the tool has failed, which is no refusal of its own

/// A picture beside a result.
struct Image {
  text::Json mime;
  std::string data;  ///< its bytes

  void check() const;
  text::JsonObject to_dict() const;
};

/// The line about a call that a person reads in the agent's window.
struct Activity {
  text::Json key;  ///< of the sentence, and `params` are its parameters
  text::Json params = text::JsonObject();
  text::Json site{};  ///< this and the next three are for the tool and the interface to agree on
  bool off_site = false;
  text::Json page{};
  text::Json ask{};

  void check() const;
  text::JsonObject to_dict() const;
};

/// A call that worked. `untrusted` has a JSON Pointer for each place in the result whose text is a stranger's.
struct ToolResult {
  text::Json result = text::JsonObject();
  std::vector<Image> images{};
  std::optional<Activity> activity{};
  text::JsonArray untrusted{};

  /// Throws std::invalid_argument, or PointerError for a pointer that names nothing.
  void check() const;
  text::JsonObject to_dict() const;
};

/// A call that a tool refuses, with all that helps to call it better.
struct Refusal {
  text::Json code;  ///< to branch on
  text::Json message;
  text::Json hint{};
  text::Json details{};  ///< an object, or null
  std::optional<Activity> activity{};
  text::JsonArray untrusted{};  ///< as in a result, for the details

  /// Throws as `ToolResult::check` does.
  void check() const;
  text::JsonObject to_dict() const;

  /// As the whole answer to a call.
  text::JsonObject to_answer() const;
};

/// What a tool of the core's own throws to refuse a call.
class ToolError : public std::runtime_error {
 public:
  /// Throws as the refusal's `check` does.
  explicit ToolError(Refusal refusal);

  const Refusal& refusal() const { return refusal_; }

 private:
  Refusal refusal_;
};

}  // namespace qv_sdk::tools
