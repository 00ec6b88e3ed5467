#pragma once

#include <cstddef>
#include <string>
#include <string_view>

namespace qv_core {

/// Returns `bytes` random bytes that nobody can guess, in URL-safe Base64 without padding.
std::string random_token(std::size_t bytes);

/// Like `random_token`, but in lower-case hexadecimal digits, two for each byte.
std::string random_hex(std::size_t bytes);

/// Returns whether two texts are equal, in a time that depends on their lengths alone.
bool same_secret(std::string_view one, std::string_view other);

}  // namespace qv_core
