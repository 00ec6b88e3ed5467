#pragma once

#include <array>
#include <memory>
#include <string>
#include <string_view>

using EVP_MD_CTX = struct evp_md_ctx_st;

namespace qv_core {

/// The SHA-256 of bytes that come piece by piece.
class Sha256 {
 public:
  Sha256();

  void add(std::string_view bytes);

  /// In small hexadecimal digits. Nothing can be added afterwards, nor can the digest be taken again.
  std::string digest();

  std::array<unsigned char, 32> digest_bytes();

 private:
  std::unique_ptr<EVP_MD_CTX, void (*)(EVP_MD_CTX*)> context_;
};

/// That of some bytes, in small hexadecimal digits.
std::string sha256_of(std::string_view bytes);

}  // namespace qv_core
