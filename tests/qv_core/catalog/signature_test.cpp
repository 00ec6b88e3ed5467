#include "qv_core/catalog/signature.hpp"

#include <gtest/gtest.h>
#include <openssl/core_names.h>
#include <openssl/sha.h>

#include "qv_sdk/support/base64.hpp"
#include "tests/catalog_signing.hpp"
#include "tests/refusal.hpp"

namespace qv_core::catalog {
namespace {

using namespace std::string_literals;
using Number = std::unique_ptr<BIGNUM, catalog_signing::Free<BN_free>>;

/// A pair whose modulus has a single bit in its first byte, so that a number above the modulus may still be as long.
const catalog_signing::KeyPair& odd_pair() {
  static const auto pair = catalog_signing::new_key_pair(2049, 3);
  return pair;
}

Number number(const std::string& bytes) {
  return Number(
      BN_bin2bn(reinterpret_cast<const unsigned char*>(bytes.data()), static_cast<int>(bytes.size()), nullptr));
}

std::string bytes_of(const Number& number, std::size_t size) {
  std::string bytes(size, '\0');
  BN_bn2binpad(number.get(), reinterpret_cast<unsigned char*>(bytes.data()), static_cast<int>(size));
  return bytes;
}

/// Returns the signature that holds exactly this block, which only the key's owner can make.
std::string signature_of(const std::string& block) {
  const auto key = catalog_signing::read_private_key(odd_pair().private_key);
  BIGNUM* modulus = nullptr;
  BIGNUM* exponent = nullptr;
  EVP_PKEY_get_bn_param(key.get(), OSSL_PKEY_PARAM_RSA_N, &modulus);
  EVP_PKEY_get_bn_param(key.get(), OSSL_PKEY_PARAM_RSA_D, &exponent);
  const Number owned_modulus(modulus);
  const Number owned_exponent(exponent);
  const std::unique_ptr<BN_CTX, catalog_signing::Free<BN_CTX_free>> context(BN_CTX_new());
  const Number power(BN_new());
  BN_mod_exp(power.get(), number(block).get(), exponent, modulus, context.get());
  return bytes_of(power, block.size());
}

TEST(CatalogSignature, ValidForKeyAndMessage) {
  for (const auto& pair : {catalog_signing::new_key_pair(), catalog_signing::new_key_pair(3072), odd_pair()}) {
    const RsaPublicKey key = load_public_key(pair.public_key);
    for (const std::string& message : {""s, "a message"s, std::string(100'000, '\0')}) {
      std::string signature = catalog_signing::sign(pair.private_key, message);
      EXPECT_TRUE(verify(key, signature, message)) << key.size();
      EXPECT_FALSE(verify(key, signature, message + '\0'));
      EXPECT_FALSE(verify(key, signature + '\0', message));
      EXPECT_FALSE(verify(key, '\0' + signature, message));
      EXPECT_FALSE(verify(key, signature.substr(1), message));
      signature.back() ^= 1;
      EXPECT_FALSE(verify(key, signature, message));
    }
  }
}

TEST(CatalogSignature, ForgedPadding) {
  const RsaPublicKey key = load_public_key(odd_pair().public_key);
  const std::string info = "\x30\x31\x30\x0d\x06\x09\x60\x86\x48\x01\x65\x03\x04\x02\x01\x05\x00\x04\x20"s;
  const std::string info_without_null = "\x30\x2f\x30\x0b\x06\x09\x60\x86\x48\x01\x65\x03\x04\x02\x01\x04\x20"s;
  std::string digest(SHA256_DIGEST_LENGTH, '\0');
  SHA256(reinterpret_cast<const unsigned char*>("text"), 4, reinterpret_cast<unsigned char*>(digest.data()));

  const auto is_valid = [&](const std::string& start, std::size_t padding, const std::string& end) {
    const std::string block = start + std::string(padding, '\xff') + '\0' + end;
    EXPECT_EQ(block.size(), key.size());
    return verify(key, signature_of(block), "text");
  };
  const std::size_t free_bytes = key.size() - 3 - digest.size();
  EXPECT_TRUE(is_valid("\0\1"s, free_bytes - info.size(), info + digest));
  EXPECT_FALSE(is_valid("\0\2"s, free_bytes - info.size(), info + digest));
  EXPECT_FALSE(is_valid("\0\1"s, free_bytes - info_without_null.size(), info_without_null + digest));
  EXPECT_FALSE(is_valid("\0\1"s, 8, info + digest + std::string(free_bytes - info.size() - 8, '\x55')));
  EXPECT_FALSE(is_valid(std::string(free_bytes - info.size() - 8, '\0') + "\0\1"s, 8, info + digest));
}

TEST(CatalogSignature, NumberBelowModulus) {
  const RsaPublicKey key = load_public_key(odd_pair().public_key);
  const std::string signature = catalog_signing::sign(odd_pair().private_key, "text");
  const Number sum(BN_new());
  BN_add(sum.get(), number(signature).get(), number(key.modulus()).get());
  EXPECT_FALSE(verify(key, bytes_of(sum, key.size()), "text"));  // to the power of the exponent, it is the same block
  EXPECT_FALSE(verify(key, key.modulus(), "text"));
  EXPECT_FALSE(verify(key, std::string(key.size(), '\xff'), "text"));
  EXPECT_FALSE(verify(key, std::string(key.size(), '\0'), "text"));
}

/// Returns an element in DER. Writes its length in two bytes, which is more than most need.
std::string element(char tag, const std::string& content) {
  return tag + "\x82"s + static_cast<char>(content.size() >> 8) + static_cast<char>(content.size()) + content;
}

std::string pem(const std::string& der) {
  return "-----BEGIN PUBLIC KEY-----\n" + qv_sdk::base64(der) + "\n-----END PUBLIC KEY-----\n";
}

const std::string RSA = "\x30\x0d\x06\x09\x2a\x86\x48\x86\xf7\x0d\x01\x01\x01\x05\x00"s;

std::string key_of(const std::string& modulus, const std::string& exponent) {
  const std::string numbers = element('\x30', element('\x02', modulus) + element('\x02', exponent));
  return element('\x30', RSA + element('\x03', '\0' + numbers));
}

TEST(CatalogPublicKey, PemLayouts) {
  const std::string modulus = '\x80' + std::string(255, '\1');
  const std::string text = pem(key_of("\0\0"s + modulus, "\x01\x00\x01"s));
  std::string spread = "\r\n";
  for (const char c : text) {
    spread += c == 'A' ? "A\r\n \t" : std::string(1, c);  // there is no "A" in the lines around the key
  }
  for (const std::string& each : {text, spread}) {
    const RsaPublicKey key = load_public_key(each);
    EXPECT_EQ(key.modulus(), modulus);
    EXPECT_EQ(key.exponent(), "\x01\x00\x01"s);
  }
}

TEST(CatalogPublicKey, InvalidOrWeakKeys) {
  const std::string modulus = "\0\x80"s + std::string(255, '\1');
  const std::string good = key_of(modulus, "\3");
  const std::vector<std::pair<std::string, std::string>> refused = {
      {"", "a trusted key is not a PEM PUBLIC KEY block"},
      {"# ours\n" + pem(good), "a trusted key is not a PEM PUBLIC KEY block"},
      {"-----BEGIN RSA PUBLIC KEY-----\nAAAA\n-----END RSA PUBLIC KEY-----",
       "a trusted key is not a PEM PUBLIC KEY block"},
      {pem(good) + pem(good), "a trusted key is not base64: it holds a character that has no place there"},
      {"-----BEGIN PUBLIC KEY-----MAA-----END PUBLIC KEY-----",
       "a trusted key is not base64: its length or its padding is wrong"},
      {pem(""), "a trusted key is not DER: expected tag 0x30"},
      {pem("\x30\x80"), "a trusted key is not DER: bad length"},
      {pem("\x30\x85\0\0\0\0\0"s), "a trusted key is not DER: bad length"},
      {pem("\x30\x82\1"s), "a trusted key is not DER: bad length"},
      {pem("\x30\x84\xff\xff\xff\xff"s), "a trusted key is not DER: truncated"},
      {pem(good.substr(0, good.size() - 1)), "a trusted key is not DER: truncated"},
      {pem(good + '\0'), "a trusted key is not DER: bytes after the end"},
      {pem(element('\x30', "\x30\x0b"s + RSA.substr(2, 11))), "a trusted key is not an RSA public key"},
      {pem(element('\x30', RSA + RSA)), "a trusted key is not DER: expected tag 0x03"},
      {pem(element('\x30', RSA + element('\3', ""))), "a trusted key's BIT STRING has unused bits"},
      {pem(element('\x30', RSA + element('\3', "\1"))), "a trusted key's BIT STRING has unused bits"},
      {pem(element('\x30', RSA + element('\3', "\0\x30\0"s))), "a trusted key is not DER: expected tag 0x02"},
      {pem(key_of(modulus.substr(1), "\3")), "a trusted key holds a number that is not positive"},
      {pem(key_of(modulus, "\0"s)), "a trusted key holds a number that is not positive"},
      {pem(key_of(modulus, "")), "a trusted key holds a number that is not positive"},
      {pem(key_of("\0\x7f"s + std::string(255, '\1'), "\1")), "an RSA key of 2047 bits; at least 2048 are needed"},
      {pem(key_of(modulus, "\1")), "an RSA public exponent of 1; it must be odd and at least 3"},
      {pem(key_of(modulus, "\1\0\0"s)), "an RSA public exponent of 65536; it must be odd and at least 3"},
  };
  for (const auto& [text, message] : refused) {
    EXPECT_EQ(refusal<std::invalid_argument>([&] { load_public_key(text); }), message) << text;
  }
}

}  // namespace
}  // namespace qv_core::catalog
