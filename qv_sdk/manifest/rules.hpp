#pragma once

#include <array>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "qv_sdk/text/json.hpp"

/// The vocabulary of a "rules" field, from which its editor is drawn. Its form is checked; its meaning is the
/// plug-in's.
namespace qv_sdk {

/// How a whole list of rules applies.
enum class RuleMode { ALL_BUT_LISTED, ONLY_LISTED };
constexpr auto texts_of(RuleMode) { return std::to_array<std::string_view>({"all_but_listed", "only_listed"}); }

enum class RuleValue { TEXT, NUMBER, BOOLEAN, CHOICE };
constexpr auto texts_of(RuleValue) { return std::to_array<std::string_view>({"text", "number", "boolean", "choice"}); }

/// The SDK has the words for each. Their i18n key is "rule.op." and the operator's text.
enum class RuleOp { EQ, NE, CONTAINS, NOT_CONTAINS, MATCHES, PRESENT, ABSENT, LT, GT, BETWEEN };
constexpr auto texts_of(RuleOp) {
  return std::to_array<std::string_view>(
      {"eq", "ne", "contains", "not_contains", "matches", "present", "absent", "lt", "gt", "between"});
}

/// A part of a subject: an address has a host, segments and parameters.
struct RulePart {
  std::string id;
  std::optional<std::string> label{};
  bool named = false;  ///< a rule must also name the one it means, as with a parameter

  bool operator==(const RulePart&) const = default;
};

/// Something that a rule may be about.
struct RuleSubject {
  std::string id;
  std::optional<std::string> label{};
  RuleValue value = RuleValue::TEXT;
  std::vector<RulePart> parts{};
  std::vector<RuleOp> ops{};
  std::vector<text::JsonObject> options{};

  bool operator==(const RuleSubject&) const = default;
};

namespace reading {

class Location;

/// Each parses the member of that name. Null gives no subjects, and both modes.
std::vector<RuleSubject> subjects(const text::Json& raw, const Location& field);
std::vector<RuleMode> modes(const text::Json& raw, const Location& field);

}  // namespace reading
}  // namespace qv_sdk
