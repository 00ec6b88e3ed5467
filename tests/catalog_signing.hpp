/*
 * Makes RSA key pairs and signs payloads for tests. A private key travels as PEM text from
 * new_key_pair to signed_envelope, which has sign parse it again for each signature. OpenSSL
 * objects are held by unique_ptr, so they are freed when a step throws.
 */
#pragma once

#include <fmt/core.h>
#include <openssl/pem.h>
#include <openssl/rsa.h>

#include <memory>
#include <stdexcept>
#include <string>
#include <string_view>

#include "qv_sdk/support/base64.hpp"

/// Signs as the publisher of a catalogue does, with OpenSSL. Keys are PEM texts.
namespace catalog_signing {

// The freeing function is a template argument, so the deleter has no state and each owner knows at
// compile time how to free.
template <auto free>
struct Free {
  void operator()(auto* owned) const { free(owned); }
};
using Key = std::unique_ptr<EVP_PKEY, Free<EVP_PKEY_free>>;
using Memory = std::unique_ptr<BIO, Free<BIO_free>>;

struct KeyPair {
  std::string private_key;
  std::string public_key;
};

// Copies the text by its length, since the buffer belongs to the BIO and doesn't end in a NUL.
inline std::string text_in(const Memory& memory) {
  char* start = nullptr;
  const long size = BIO_get_mem_data(memory.get(), &start);
  return {start, static_cast<std::size_t>(size)};
}

/// Slow: make one pair for a whole file of tests.
inline KeyPair new_key_pair(int bits = 2048, unsigned exponent = RSA_F4) {
  const std::unique_ptr<EVP_PKEY_CTX, Free<EVP_PKEY_CTX_free>> context(EVP_PKEY_CTX_new_id(EVP_PKEY_RSA, nullptr));
  const std::unique_ptr<BIGNUM, Free<BN_free>> number(BN_new());
  EVP_PKEY* made = nullptr;
  // The order matters: the setters work only on a context that keygen_init has prepared, and the
  // chain stops at the first step that fails.
  if (BN_set_word(number.get(), exponent) != 1 || EVP_PKEY_keygen_init(context.get()) != 1 ||
      EVP_PKEY_CTX_set_rsa_keygen_bits(context.get(), bits) != 1 ||
      EVP_PKEY_CTX_set1_rsa_keygen_pubexp(context.get(), number.get()) != 1 ||
      EVP_PKEY_generate(context.get(), &made) != 1) {
    throw std::runtime_error("no key could be made");
  }
  const Key key(made);
  const Memory private_key(BIO_new(BIO_s_mem()));
  const Memory public_key(BIO_new(BIO_s_mem()));
  // Without a cipher and a passphrase the key is written unencrypted, so read_private_key needs no
  // password.
  PEM_write_bio_PrivateKey(private_key.get(), key.get(), nullptr, nullptr, 0, nullptr, nullptr);
  PEM_write_bio_PUBKEY(public_key.get(), key.get());
  return {text_in(private_key), text_in(public_key)};
}

inline Key read_private_key(const std::string& pem) {
  // The BIO reads from the string's own bytes without copying them, so `pem` must outlive it.
  const Memory memory(BIO_new_mem_buf(pem.data(), static_cast<int>(pem.size())));
  return Key(PEM_read_bio_PrivateKey(memory.get(), nullptr, nullptr, nullptr));
}

inline std::string sign(const std::string& private_key, std::string_view message) {
  const Key key = read_private_key(private_key);
  const std::unique_ptr<EVP_MD_CTX, Free<EVP_MD_CTX_free>> context(EVP_MD_CTX_new());
  const auto* const bytes = reinterpret_cast<const unsigned char*>(message.data());
  // For an RSA key this is the exact length of a signature, such as 256 bytes for 2048 bits, so
  // the string is returned uncut.
  std::string signature(static_cast<std::size_t>(EVP_PKEY_get_size(key.get())), '\0');
  std::size_t size = signature.size();
  // No padding is chosen, so an RSA key signs the SHA-256 digest with OpenSSL's default, PKCS #1
  // v1.5.
  if (EVP_DigestSignInit(context.get(), nullptr, EVP_sha256(), nullptr, key.get()) != 1 ||
      EVP_DigestSign(context.get(), reinterpret_cast<unsigned char*>(signature.data()), &size, bytes, message.size()) !=
          1) {
    throw std::runtime_error("nothing could be signed");
  }
  return signature;
}

/// Returns the envelope in which the payload is published.
inline std::string signed_envelope(const std::string& private_key, std::string_view payload) {
  // The signature covers the raw payload and not its Base64 text, so a reader must decode before
  // verifying. Doubled braces are fmt's way to write single ones.
  return fmt::format(R"({{"format": 1, "payload": "{}", "signature": "{}"}})", qv_sdk::base64(payload),
                     qv_sdk::base64(sign(private_key, payload)));
}

}  // namespace catalog_signing
