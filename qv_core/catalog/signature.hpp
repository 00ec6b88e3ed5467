#pragma once

#include <cstddef>
#include <string>
#include <string_view>

/// RSASSA-PKCS1-v1_5 signatures with SHA-256 (RFC 8017). All functions are thread-safe.
///
/// `verify` builds the one block that a genuine signature holds, and compares. It parses nothing of the block that it
/// was given: every known forgery of such signatures relies on a parser that is lenient somewhere.
namespace qv_core::catalog {

/// The two numbers that a signature is checked with.
class RsaPublicKey {
 public:
  static constexpr int MIN_BITS = 2048;

  /// Both are big-endian. Throws std::invalid_argument for a key that is too weak to be trusted.
  RsaPublicKey(std::string_view modulus, std::string_view exponent);

  /// Returns the size of the modulus in bytes, which every signature has, too.
  std::size_t size() const { return modulus_.size(); }

  const std::string& modulus() const { return modulus_; }
  const std::string& exponent() const { return exponent_; }

 private:
  std::string modulus_;  ///< without zeros in front, as is the exponent
  std::string exponent_;
};

/// Parses the PEM text of an RSA key's SubjectPublicKeyInfo. Throws std::invalid_argument for anything else.
RsaPublicKey load_public_key(std::string_view pem);

/// Returns whether the key's owner has signed the message. Returns false for any malformed signature.
bool verify(const RsaPublicKey& key, std::string_view signature, std::string_view message);

}  // namespace qv_core::catalog
