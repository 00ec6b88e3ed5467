/*
 * Wraps an OpenSSL digest context, which the constructor prepares, `add` feeds and `digest_bytes`
 * finishes; `digest` spells that result as 64 digits.
 */
#include "qv_core/support/sha256.hpp"

#include <fmt/format.h>
#include <openssl/evp.h>

#include <new>

namespace qv_core {

Sha256::Sha256() : context_(EVP_MD_CTX_new(), EVP_MD_CTX_free) {
  // A failed setup is reported like a lack of memory. The context is freed even then, as the
  // member is already built.
  if (!context_ || EVP_DigestInit_ex(context_.get(), EVP_sha256(), nullptr) != 1) {
    throw std::bad_alloc();
  }
}

void Sha256::add(std::string_view bytes) { EVP_DigestUpdate(context_.get(), bytes.data(), bytes.size()); }

std::string Sha256::digest() { return fmt::format("{:02x}", fmt::join(digest_bytes(), "")); }

std::array<unsigned char, 32> Sha256::digest_bytes() {
  std::array<unsigned char, 32> bytes{};
  EVP_DigestFinal_ex(context_.get(), bytes.data(), nullptr);
  return bytes;
}

std::string sha256_of(std::string_view bytes) {
  Sha256 sha256;
  sha256.add(bytes);
  return sha256.digest();
}

}  // namespace qv_core
