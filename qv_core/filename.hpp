#pragma once

#include <cstddef>
#include <stdexcept>
#include <string>
#include <string_view>

/// A name that a person typed for a file. A bad one is refused, never changed into one that they didn't ask for.
namespace qv_core::filename {

inline constexpr std::size_t MAX_LENGTH = 120;  ///< in code points

/// Its text is a reason that the person can act on.
class BadFileName : public std::invalid_argument {
 public:
  using std::invalid_argument::invalid_argument;
};

/// The name without the white space around it. Throws BadFileName for one that some system can't hold.
std::string check_file_name(std::string_view typed);

}  // namespace qv_core::filename
