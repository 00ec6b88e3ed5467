#include "qv_sdk/packaging/marker.hpp"

#include <utility>

#include "qv_sdk/packaging/name.hpp"
#include "qv_sdk/packaging/specifiers.hpp"
#include "qv_sdk/platform/system.hpp"
#include "qv_sdk/shipped_python.hpp"
#include "qv_sdk/text/quote.hpp"
#include "qv_sdk/text/split.hpp"
#include "qv_sdk/text/trim.hpp"
#include "qv_sdk/text/unicode.hpp"

namespace qv_sdk::packaging {
namespace {

constexpr std::string_view BLANKS = " \t";
constexpr std::string_view EXTRA = "extra";

/// The names that older packages use for some of the variables.
constexpr std::pair<std::string_view, std::string_view> OLD_NAMES[] = {
    {"os.name", "os_name"},
    {"platform.machine", "platform_machine"},
    {"platform.python_implementation", "platform_python_implementation"},
    {"platform.version", "platform_version"},
    {"python_implementation", "platform_python_implementation"},
    {"sys.platform", "sys_platform"},
};

/// Returns the word of lowercase letters, "_" and "." at the front of the text, which may be empty.
std::string_view peek_word(std::string_view rest) { return text::consume_any(rest, "abcdefghijklmnopqrstuvwxyz_."); }

bool take_word(std::string_view& rest, std::string_view word) {
  text::consume_any(rest, BLANKS);
  return peek_word(rest) == word && text::consume_prefix(rest, word);
}

bool take_symbol(std::string_view& rest, std::string_view symbol) {
  text::consume_any(rest, BLANKS);
  return text::consume_prefix(rest, symbol);
}

std::string read_operation(std::string_view& rest) {
  text::consume_any(rest, BLANKS);
  if (const std::string_view operation = take_operation(rest); !operation.empty()) {
    return std::string(operation);
  }
  const bool is_negated = take_word(rest, "not");
  if (!take_word(rest, "in")) {
    throw InvalidMarker("no comparison at " + text::quote(rest));
  }
  return is_negated ? "not in" : "in";
}

bool compare_texts(std::string_view left, std::string_view operation, std::string_view right) {
  const auto order = left <=> right;
  return operation == "==" || operation == "===" ? order == 0
         : operation == "!="                     ? order != 0
         : operation == "<="                     ? order <= 0
         : operation == ">="                     ? order >= 0
         : operation == "<"                      ? order < 0
         : operation == ">"                      ? order > 0
                                                 : false;
}

bool compare(std::string_view left, const std::string& operation, const std::string& right) {
  if (operation == "in" || operation == "not in") {
    return text::contains(right, left) == (operation == "in");
  }
  try {
    return Specifiers::Clause(operation, right).accepts(Version(left));
  } catch (const std::invalid_argument&) {  // one of them isn't a version
    return compare_texts(left, operation, right);
  }
}

}  // namespace

const Environment& shipped_environment() {
  static const Environment environment = [] {
    const platform::SystemNames system = platform::system_names();
    const std::string version(shipped_python::VERSION);
    const std::string implementation(shipped_python::IMPLEMENTATION);
    return Environment{
        {"implementation_name", text::lower(implementation)},
        {"implementation_version", version},
        {"os_name", std::string(shipped_python::OS_NAME)},
        {"platform_machine", system.processor},
        {"platform_python_implementation", implementation},
        {"platform_release", system.release},
        {"platform_system", system.name},
        {"platform_version", system.version},
        {"python_full_version", version},
        {"python_version", version.substr(0, version.find_last_of('.'))},
        {"sys_platform", std::string(shipped_python::PLATFORM)},
    };
  }();
  return environment;
}

Marker::Marker(std::string_view text) : text_(text::trim(text)) {
  std::string_view rest = text_;
  std::vector<BooleanOperator> open;
  const auto pop_operators = [&](BooleanOperator min_precedence) {
    for (; !open.empty() && open.back() >= min_precedence; open.pop_back()) {
      steps_.emplace_back(open.back());
    }
  };
  for (bool goes_on = true; goes_on;) {
    while (take_symbol(rest, "(")) {
      open.push_back(BooleanOperator::PARENTHESIS);
    }
    steps_.emplace_back(read_comparison(rest));
    while (take_symbol(rest, ")")) {
      pop_operators(BooleanOperator::OR);
      if (open.empty()) {
        throw InvalidMarker("no parenthesis is open before " + text::quote(rest));
      }
      open.pop_back();
    }
    const BooleanOperator boolean_operator = take_word(rest, "and") ? BooleanOperator::AND : BooleanOperator::OR;
    goes_on = boolean_operator == BooleanOperator::AND || take_word(rest, "or");
    pop_operators(boolean_operator);
    if (goes_on) {
      open.push_back(boolean_operator);
    }
  }
  if (!open.empty() || !rest.empty()) {
    throw InvalidMarker((open.empty() ? "no end at " : "a parenthesis is open at ") + text::quote(rest));
  }
}

Marker::Comparison Marker::read_comparison(std::string_view& rest) {
  Value left = read_value(rest);
  std::string operation = read_operation(rest);
  return {std::move(left), std::move(operation), read_value(rest)};
}

Marker::Value Marker::read_value(std::string_view& rest) {
  for (const std::string_view mark : {"'", "\""}) {
    if (take_symbol(rest, mark)) {
      if (!text::contains(rest, mark)) {
        throw InvalidMarker("a text that doesn't end: " + text::quote(rest));
      }
      return {.is_variable = false, .text = std::string(text::consume_until(rest, mark))};
    }
  }
  const std::string_view word = peek_word(rest);
  std::string_view name = word;
  for (const auto& [old_name, new_name] : OLD_NAMES) {
    name = word == old_name ? new_name : name;
  }
  if (name != EXTRA && !shipped_environment().contains(name)) {
    throw InvalidMarker("no variable or text at " + text::quote(rest));
  }
  rest.remove_prefix(word.size());
  return {.is_variable = true, .text = std::string(name)};
}

bool Marker::holds(const Environment& environment, std::string_view extra) const {
  const auto is_extra = [](const Value& value) { return value.is_variable && value.text == EXTRA; };
  const auto meaning = [&](const Value& value) {
    return !value.is_variable ? value.text : is_extra(value) ? std::string(extra) : environment.at(value.text);
  };
  const auto outcome = [&](const Comparison& comparison) {
    const auto& [left, operation, right] = comparison;
    return is_extra(left) || is_extra(right)
               ? compare(canonical_package(meaning(left)), operation, canonical_package(meaning(right)))
               : compare(meaning(left), operation, meaning(right));
  };

  std::vector<bool> outcomes;
  for (const auto& step : steps_) {
    if (const auto* const comparison = std::get_if<Comparison>(&step)) {
      outcomes.push_back(outcome(*comparison));
      continue;
    }
    const bool right = outcomes.back();
    outcomes.pop_back();
    const bool left = outcomes.back();
    outcomes.back() = std::get<BooleanOperator>(step) == BooleanOperator::AND ? left && right : left || right;
  }
  return outcomes.back();
}

}  // namespace qv_sdk::packaging
