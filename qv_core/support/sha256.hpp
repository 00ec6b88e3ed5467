#pragma once

#include <array>
#include <memory>
#include <string>
#include <string_view>

using EVP_MD_CTX = struct evp_md_ctx_st;

namespace qv_core {

/// Computes the SHA-256 of bytes that come piece by piece.
class Sha256 {
 public:
  Sha256();

  void add(std::string_view bytes);

  /// Returns the digest in lower-case hexadecimal digits. Call this or `digest_bytes` once, after the last `add`.
  std::string digest();

  std::array<unsigned char, 32> digest_bytes();

 private:
  std::unique_ptr<EVP_MD_CTX, void (*)(EVP_MD_CTX*)> context_;
};

/// Returns the SHA-256 of `bytes` in lower-case hexadecimal digits.
std::string sha256_of(std::string_view bytes);

}  // namespace qv_core
