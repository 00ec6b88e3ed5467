#pragma once

#include <algorithm>
#include <array>
#include <optional>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

#include "qv_sdk/text/enumeration.hpp"
#include "qv_sdk/text/json.hpp"

/// How a tool is declared, by a plug-in or by the core itself. An AI model reads all of it, so nothing is left to
/// guess.
namespace qv_sdk::tools {

inline constexpr std::string_view NAME_PATTERN = "^[a-z][a-z0-9_]{0,63}$";

// Seconds that a call may take.
inline constexpr double DEFAULT_TIMEOUT_S = 50.0;
inline constexpr double MAX_TIMEOUT_S = 120.0;

/// Who may see a tool and call it.
enum class Audience { AGENT, CORE, UI };
constexpr auto texts_of(Audience) { return std::to_array<std::string_view>({"agent", "core", "ui"}); }

/// What a call may need from the system.
enum class Requirement { BROWSER };
constexpr auto texts_of(Requirement) { return std::to_array<std::string_view>({"browser"}); }

/// Thrown for a declaration that breaks a rule. `what()` says which tool it is, and what is wrong.
class ToolDeclarationError : public std::invalid_argument {
 public:
  using std::invalid_argument::invalid_argument;
};

/// What a call does to the world. An AI app decides by these whether to ask the person first.
struct Hints {
  bool read_only = false;
  bool destructive = false;  ///< leaves a lasting change behind
  bool idempotent = false;   ///< the same call again changes nothing more
  bool open_world = false;   ///< goes out to the network

  text::JsonObject to_dict() const;
};

struct HintName {
  std::string_view name;
  bool Hints::* member;
};
inline constexpr std::array HINTS = {
    HintName{"read_only", &Hints::read_only}, HintName{"destructive", &Hints::destructive},
    HintName{"idempotent", &Hints::idempotent}, HintName{"open_world", &Hints::open_world}};
inline constexpr auto HINT_NAMES = [] {
  std::array<std::string_view, HINTS.size()> names;
  std::ranges::transform(HINTS, names.begin(), &HintName::name);
  return names;
}();

/// The declaration of a tool, before any of it is checked.
struct UncheckedTool {
  text::Json name;
  text::Json description;
  text::Json input_schema;
  std::optional<Hints> hints;
  text::Json audience = text::JsonArray{Audience::AGENT};
  text::Json timeout_s = DEFAULT_TIMEOUT_S;
  text::Json requirements = text::JsonArray{};  ///< called "requires" everywhere else, which is a keyword of C++
};

/// The valid declaration of a tool.
struct ToolDeclaration {
  /// Throws ToolDeclarationError for the first rule that is broken.
  explicit ToolDeclaration(UncheckedTool declared);

  text::JsonObject to_dict() const;

  std::string name;
  std::string description;
  text::JsonObject input_schema;  ///< a closed object, with a type and a description for each property
  Hints hints;
  std::vector<Audience> audience;
  text::Json timeout_s;  ///< a number in the form that it was given in
  std::vector<Requirement> requirements;
};

/// All tools of one plug-in.
struct Tools {
  std::vector<ToolDeclaration> tools{};
  std::string instructions{};  ///< a paragraph for the agent

  /// Throws ToolDeclarationError if two tools have the same name.
  void check() const;
  text::JsonObject to_dict() const;
};

// These parse what `to_dict` returns. They reject an unknown field of a tool, which could only be a misspelled one.
// Both throw ToolDeclarationError. `where` names the source in messages.

ToolDeclaration parse_tool(const text::Json& raw, const std::string& where = "tool");

/// Throws even if only one of the declarations is invalid.
Tools parse_tools(const text::Json& raw, const std::string& where = "tools");

}  // namespace qv_sdk::tools
