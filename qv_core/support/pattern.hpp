#pragma once

#include <stdexcept>
#include <string_view>

namespace qv_core {

/// The pattern is invalid, or would take too long to match a value.
class PatternError : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
};

// Both return whether `value` matches a regular expression in the syntax of Python's `re`, except for characters given
// by name (`\N{...}`). The steps are limited, so that no pattern holds up the loop. A value with a lone surrogate
// matches nothing. Both throw PatternError.

/// Matches the value from its first character to its last.
bool matches_whole(std::string_view pattern, std::string_view value);

/// Matches anywhere in the value.
bool matches_part(std::string_view pattern, std::string_view value);

}  // namespace qv_core
