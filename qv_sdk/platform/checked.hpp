#pragma once

#include <cerrno>
#include <concepts>
#include <system_error>

namespace qv_sdk::platform {

/// Returns the result of a system call. Throws std::system_error with `errno` if it is negative.
auto checked(std::signed_integral auto result, const char* what) {
  if (result < 0) {
    throw std::system_error(errno, std::generic_category(), what);
  }
  return result;
}

}  // namespace qv_sdk::platform
