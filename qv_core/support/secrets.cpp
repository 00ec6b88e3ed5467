/*
 * Spells the SDK's random bytes as text, and leaves the comparison of secrets to OpenSSL.
 */
#include "qv_core/support/secrets.hpp"

#include <fmt/format.h>
#include <openssl/crypto.h>

#include <algorithm>
#include <vector>

#include "qv_sdk/support/base64.hpp"
#include "qv_sdk/support/random.hpp"

namespace qv_core {

std::string random_token(std::size_t bytes) {
  std::string token = qv_sdk::base64(qv_sdk::random_bytes(bytes));
  std::ranges::replace(token, '+', '-');
  std::ranges::replace(token, '/', '_');
  // 16 bytes give 24 characters, of which two are padding, so 22 remain.
  std::erase(token, '=');
  return token;
}

std::string random_hex(std::size_t bytes) {
  const std::string random = qv_sdk::random_bytes(bytes);
  return fmt::format("{:02x}", fmt::join(std::vector<unsigned char>(random.begin(), random.end()), ""));
}

bool same_secret(std::string_view one, std::string_view other) {
  // The sizes must be compared first, as `CRYPTO_memcmp` reads equally many bytes from both.
  return one.size() == other.size() && CRYPTO_memcmp(one.data(), other.data(), one.size()) == 0;
}

}  // namespace qv_core
