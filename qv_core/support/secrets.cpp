#include "qv_core/support/secrets.hpp"

#include <fmt/format.h>
#include <openssl/crypto.h>
#include <openssl/evp.h>

#include <algorithm>
#include <vector>

#include "qv_sdk/support/random.hpp"

namespace qv_core {
namespace {

std::vector<unsigned char> random_bytes(std::size_t count) {
  const std::string random = qv_sdk::random_bytes(count);
  return {random.begin(), random.end()};
}

}  // namespace

std::string random_token(std::size_t bytes) {
  const auto count = static_cast<int>(bytes);
  const std::vector<unsigned char> random = random_bytes(bytes);
  std::vector<unsigned char> encoded((bytes + 2) / 3 * 4 + 1);
  std::string token(encoded.begin(), encoded.begin() + EVP_EncodeBlock(encoded.data(), random.data(), count));
  std::ranges::replace(token, '+', '-');
  std::ranges::replace(token, '/', '_');
  std::erase(token, '=');
  return token;
}

std::string random_hex(std::size_t bytes) { return fmt::format("{:02x}", fmt::join(random_bytes(bytes), "")); }

bool same_secret(std::string_view one, std::string_view other) {
  return one.size() == other.size() && CRYPTO_memcmp(one.data(), other.data(), one.size()) == 0;
}

}  // namespace qv_core
