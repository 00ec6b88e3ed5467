#pragma once

#include <cstddef>
#include <string>

namespace qv_sdk {

/// Returns `count` bytes that nobody can guess. Throws std::runtime_error if the system gives none.
std::string random_bytes(std::size_t count);

}  // namespace qv_sdk
