#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

/// Reads the command line of one role of the program. Flags come in any order, with the value as the next argument or
/// after "=". A flag may be shortened as long as no other one begins like it. Of two values, the last one holds.
namespace qv_core {

inline constexpr int USAGE_ERROR = 2;

struct Flag {
  std::string_view name;         ///< "--install-dir"
  std::string_view placeholder;  ///< for its value in the help; empty for a switch, which takes no value
  std::string_view help;
  std::function<void(std::string_view value)> apply;  ///< throws std::invalid_argument for a wrong value
  bool required = false;
};

/// What the process must print before it exits with `code`: the help on standard output for 0, otherwise an error on
/// standard error.
struct EarlyExit {
  int code;
  std::string text;
};

struct CommandLine {
  std::string_view program;
  std::string_view description;
  std::vector<Flag> flags;

  /// Calls `apply` of each given flag with its value. Returns an `EarlyExit` if the process must exit: the help was
  /// asked for, or the arguments are wrong.
  std::optional<EarlyExit> read(std::span<const std::string> arguments) const;
};

/// Returns the value of a flag that takes a whole number from `min` to `max`. Throws std::invalid_argument.
std::int64_t int_value(std::string_view value, std::int64_t min, std::int64_t max);

}  // namespace qv_core
