#pragma once

#include <cstddef>
#include <stdexcept>
#include <string>
#include <string_view>

/// Checks a name that a person has typed for a file. A bad name is refused, never changed into one that they didn't ask
/// for.
namespace qv_core::filename {

inline constexpr std::size_t MAX_LENGTH = 120;  ///< in code points

/// `what()` is a reason that the person can act on.
class BadFileName : public std::invalid_argument {
 public:
  using std::invalid_argument::invalid_argument;
};

/// Returns the name without the white space around it. Throws BadFileName if it is longer than `MAX_LENGTH`, or if some
/// system can't store it.
std::string check_file_name(std::string_view typed);

}  // namespace qv_core::filename
