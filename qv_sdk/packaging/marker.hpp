#pragma once

#include <functional>
#include <map>
#include <stdexcept>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

namespace qv_sdk::packaging {

class InvalidMarker : public std::invalid_argument {
 public:
  using std::invalid_argument::invalid_argument;
};

/// The values of a marker's variables (PEP 508), but for `extra`.
using Environment = std::map<std::string, std::string, std::less<>>;

/// Returns the environment of the interpreter that ships, on this machine.
const Environment& shipped_environment();

/// The condition under which a requirement counts (PEP 508): "python_version < '3.14' and extra == 'socks'".
class Marker {
 public:
  /// Throws InvalidMarker.
  explicit Marker(std::string_view text);

  /// Returns whether the condition is met. Compares two versions as versions, and anything else as text. Between texts,
  /// "~=" is never met.
  bool holds(const Environment& environment, std::string_view extra) const;

  /// Returns the marker as written.
  const std::string& text() const { return text_; }

 private:
  struct Value {
    bool is_variable;
    std::string text;
  };
  struct Comparison {
    Value left;
    std::string operation;
    Value right;
  };
  enum class BooleanOperator { PARENTHESIS, OR, AND };  ///< the last binds most tightly

  static Value read_value(std::string_view& rest);
  static Comparison read_comparison(std::string_view& rest);

  std::string text_;

  /// In postfix order: each operator follows its two operands, so that no nesting is too deep for the stack.
  std::vector<std::variant<Comparison, BooleanOperator>> steps_;
};

}  // namespace qv_sdk::packaging
