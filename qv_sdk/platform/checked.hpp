#pragma once

#include <cerrno>
#include <concepts>
#include <system_error>

namespace qv_sdk::platform {

/// The result of a system call, unless it is negative: then `errno` is thrown.
auto checked(std::signed_integral auto result, const char* what) {
  if (result < 0) {
    throw std::system_error(errno, std::generic_category(), what);
  }
  return result;
}

}  // namespace qv_sdk::platform
