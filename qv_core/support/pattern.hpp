#pragma once

#include <stdexcept>
#include <string_view>

namespace qv_core {

/// A pattern that isn't one, or that would take too long over a value.
class PatternError : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
};

// Whether `value` matches a regular expression as Python's `re` takes it, but for characters given by name (`\N{...}`).
// The steps are limited, so no pattern holds up the loop. A value with a lone surrogate matches nothing. Both throw
// PatternError.

/// From its first character to its last.
bool matches_whole(std::string_view pattern, std::string_view value);

/// Anywhere.
bool matches_part(std::string_view pattern, std::string_view value);

}  // namespace qv_core
