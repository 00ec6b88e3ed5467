#pragma once

#include <cstddef>
#include <string>
#include <string_view>

/// RSASSA-PKCS1-v1_5 with SHA-256 (RFC 8017). It knows nothing of the catalogue, and can be called on any thread.
///
/// The check builds the one block that a genuine signature holds, and compares. It reads nothing out of the block that
/// it was given: every known forgery of such signatures lives on a reader that is lenient somewhere.
namespace qv_core::catalog {

/// The two numbers that a signature is checked with.
class RsaPublicKey {
 public:
  static constexpr int MIN_BITS = 2048;

  /// Both as big-endian bytes. Throws std::invalid_argument for a key that is too weak to be trusted.
  RsaPublicKey(std::string_view modulus, std::string_view exponent);

  /// Of the modulus, and so of every signature, in bytes.
  std::size_t size() const { return modulus_.size(); }

  const std::string& modulus() const { return modulus_; }
  const std::string& exponent() const { return exponent_; }

 private:
  std::string modulus_;  ///< without zeros in front, as is the exponent
  std::string exponent_;
};

/// Reads the PEM text of an RSA key's SubjectPublicKeyInfo. Throws std::invalid_argument for anything else.
RsaPublicKey load_public_key(std::string_view pem);

/// Whether the key's owner has signed the message. Never fails for any signature.
bool verify(const RsaPublicKey& key, std::string_view signature, std::string_view message);

}  // namespace qv_core::catalog
