#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

/// A role's command line. Flags come in any order, with the value as the next argument or after "="; a flag may be
/// shortened as far as it stays the only one that begins so; of two values the last one holds.
namespace qv_core {

inline constexpr int USAGE_ERROR = 2;

struct Flag {
  std::string_view name;         ///< "--install-dir"
  std::string_view placeholder;  ///< for its value in the help; a switch has neither
  std::string_view help;
  std::function<void(std::string_view value)> apply;  ///< complains by throwing std::invalid_argument
  bool required = false;
};

/// The process has nothing more to do than to say `text` and end with `code`: the help on standard output with 0, or
/// a complaint on standard error.
struct EarlyEnd {
  int code;
  std::string text;
};

struct CommandLine {
  std::string_view program;
  std::string_view description;
  std::vector<Flag> flags;

  /// Hands each flag its value, unless the process is to end.
  std::optional<EarlyEnd> read(std::span<const std::string> arguments) const;
};

/// The value of a flag that takes a whole number from `least` to `most`.
std::int64_t int_value(std::string_view value, std::int64_t least, std::int64_t most);

}  // namespace qv_core
