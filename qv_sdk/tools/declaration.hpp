#pragma once

#include <array>
#include <optional>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

#include "qv_sdk/text/enumeration.hpp"
#include "qv_sdk/text/json.hpp"

/// How a tool is declared, be it a plug-in's or the core's own. An AI model reads all of it, so nothing is left to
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

/// A declaration that breaks a rule. The text says which tool it is, and what is wrong.
class ToolDeclarationError : public std::invalid_argument {
 public:
  using std::invalid_argument::invalid_argument;
};

/// What a call does to the world. An AI app decides by it whether to ask the person first.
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

/// What somebody says about a tool, before any of it is checked.
struct Declared {
  text::Json name;
  text::Json description;
  text::Json input_schema;
  std::optional<Hints> hints;
  text::Json audience = text::JsonArray{Audience::AGENT};
  text::Json timeout_s = DEFAULT_TIMEOUT_S;
  text::Json requirements = text::JsonArray{};  ///< "requires" to all others; that is a word of C++
};

/// One tool that keeps all the rules.
struct ToolDeclaration {
  /// Throws ToolDeclarationError for the first rule that is broken.
  explicit ToolDeclaration(Declared declared);

  text::JsonObject to_dict() const;

  std::string name;
  std::string description;
  text::JsonObject input_schema;  ///< a closed object, with a type and a description for each property
  Hints hints;
  std::vector<Audience> audience;
  text::Json timeout_s;  ///< a number in the form that it was given in
  std::vector<Requirement> requirements;
};

/// All that one plug-in offers.
struct Tools {
  std::vector<ToolDeclaration> tools{};
  std::string instructions{};  ///< a paragraph for the agent

  /// Throws ToolDeclarationError for a name that stands twice.
  void check() const;
  text::JsonObject to_dict() const;
};

// These read what `to_dict` has written, and refuse a field that they don't know: it could only be a misspelled one.
// `where` begins the message. Both throw ToolDeclarationError.

ToolDeclaration parse_tool(const text::Json& raw, const std::string& where = "tool");

/// Refuses it all for one bad declaration.
Tools parse_tools(const text::Json& raw, const std::string& where = "tools");

}  // namespace qv_sdk::tools
