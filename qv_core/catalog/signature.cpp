#include "qv_core/catalog/signature.hpp"

#include <fmt/format.h>
#include <openssl/bn.h>

#include <algorithm>
#include <memory>
#include <new>
#include <stdexcept>

#include "qv_core/support/secrets.hpp"
#include "qv_core/support/sha256.hpp"
#include "qv_sdk/support/base64.hpp"
#include "qv_sdk/text/split.hpp"
#include "qv_sdk/text/trim.hpp"

namespace qv_core::catalog {
namespace {

namespace text = qv_sdk::text;
using namespace std::string_literals;
using namespace std::string_view_literals;

constexpr std::string_view PEM_HEADER = "-----BEGIN PUBLIC KEY-----";
constexpr std::string_view PEM_FOOTER = "-----END PUBLIC KEY-----";

enum Tag : unsigned char { INTEGER = 0x02, BIT_STRING = 0x03, SEQUENCE = 0x30 };

/// The AlgorithmIdentifier of rsaEncryption, with its NULL, in DER.
constexpr std::string_view RSA_ALGORITHM = "\x30\x0d\x06\x09\x2a\x86\x48\x86\xf7\x0d\x01\x01\x01\x05\x00"sv;

/// The bytes before the digest in the DER of a DigestInfo for SHA-256.
constexpr std::string_view SHA256_DIGEST_INFO =
    "\x30\x31\x30\x0d\x06\x09\x60\x86\x48\x01\x65\x03\x04\x02\x01\x05\x00\x04\x20"sv;

std::string base64_in(std::string_view pem) {
  pem = text::trim(pem);
  if (!text::consume_prefix(pem, PEM_HEADER) || !pem.ends_with(PEM_FOOTER)) {
    throw std::invalid_argument("a trusted key is not a PEM PUBLIC KEY block");
  }
  pem.remove_suffix(PEM_FOOTER.size());
  return fmt::format("{}", fmt::join(text::words(pem), ""));
}

std::string der_in(std::string_view pem) {
  const std::string encoded = base64_in(pem);
  try {
    return qv_sdk::from_base64(encoded);
  } catch (const std::invalid_argument& error) {
    throw std::invalid_argument(fmt::format("a trusted key is not base64: {}", error.what()));
  }
}

/// Removes the first element from `data`, and returns its content.
std::string_view take_element(std::string_view& data, Tag tag) {
  if (data.size() < 2 || data.front() != tag) {
    throw std::invalid_argument(
        fmt::format("a trusted key is not DER: expected tag {:#04x}", static_cast<unsigned>(tag)));
  }
  std::size_t length = static_cast<unsigned char>(data[1]);
  data.remove_prefix(2);
  if (length >= 0x80) {  // then the other bits say how many bytes the length takes
    const std::size_t count = length - 0x80;
    if (count == 0 || count > 4 || count > data.size()) {
      throw std::invalid_argument("a trusted key is not DER: bad length");
    }
    length = 0;
    for (const char byte : data.substr(0, count)) {
      length = length << 8 | static_cast<unsigned char>(byte);
    }
    data.remove_prefix(count);
  }
  if (length > data.size()) {
    throw std::invalid_argument("a trusted key is not DER: truncated");
  }
  const std::string_view content = data.substr(0, length);
  data.remove_prefix(length);
  return content;
}

/// Returns the content of the only element in `data`. Throws if anything follows it.
std::string_view only_element(std::string_view data, Tag tag) {
  const std::string_view content = take_element(data, tag);
  if (!data.empty()) {
    throw std::invalid_argument("a trusted key is not DER: bytes after the end");
  }
  return content;
}

std::string_view without_zeros(std::string_view number) {
  return number.substr(std::min(number.find_first_not_of('\0'), number.size()));
}

/// Throws unless the INTEGER is positive. Its highest bit is the sign.
void check_positive(std::string_view integer) {
  if (without_zeros(integer).empty() || static_cast<unsigned char>(integer.front()) >= 0x80) {
    throw std::invalid_argument("a trusted key holds a number that is not positive");
  }
}

template <auto free>
struct Deleter {
  void operator()(auto* owned) const { free(owned); }
};
using Number = std::unique_ptr<BIGNUM, Deleter<BN_free>>;

/// Throws if `result` is null: OpenSSL's functions for numbers fail only for lack of memory.
template <class T>
T check_allocated(T result) {
  if (!result) {
    throw std::bad_alloc();
  }
  return result;
}

Number number(std::string_view bytes) {
  return check_allocated(
      Number(BN_bin2bn(reinterpret_cast<const unsigned char*>(bytes.data()), static_cast<int>(bytes.size()), nullptr)));
}

std::string decimal(std::string_view bytes) {
  const auto free = [](char* digits) { OPENSSL_free(digits); };
  return check_allocated(std::unique_ptr<char, decltype(free)>(BN_bn2dec(number(bytes).get()))).get();
}

/// Returns the block that the key's owner has signed: the signature to the power of the exponent.
std::string signed_block(const RsaPublicKey& key, std::string_view signature) {
  const std::unique_ptr<BN_CTX, Deleter<BN_CTX_free>> context(check_allocated(BN_CTX_new()));
  const Number power(check_allocated(BN_new()));
  check_allocated(BN_mod_exp(power.get(), number(signature).get(), number(key.exponent()).get(),
                             number(key.modulus()).get(), context.get()));
  std::string block(key.size(), '\0');
  BN_bn2binpad(power.get(), reinterpret_cast<unsigned char*>(block.data()), static_cast<int>(block.size()));
  return block;
}

/// Returns the only block of this size that is valid for the message.
std::string expected_block(std::string_view message, std::size_t size) {
  Sha256 sha256;
  sha256.add(message);
  const auto digest = sha256.digest_bytes();
  const std::size_t padding = size - SHA256_DIGEST_INFO.size() - digest.size() - 3;
  std::string block = "\x00\x01"s + std::string(padding, '\xff') + '\0';
  block += SHA256_DIGEST_INFO;
  block.append(digest.begin(), digest.end());
  return block;
}

}  // namespace

RsaPublicKey::RsaPublicKey(std::string_view modulus, std::string_view exponent)
    : modulus_(without_zeros(modulus)), exponent_(without_zeros(exponent)) {
  const int bits = BN_num_bits(number(modulus_).get());
  if (bits < MIN_BITS) {
    throw std::invalid_argument(fmt::format("an RSA key of {} bits; at least {} are needed", bits, MIN_BITS));
  }
  if (exponent_.empty() || exponent_ == "\x01" || exponent_.back() % 2 == 0) {
    throw std::invalid_argument(
        fmt::format("an RSA public exponent of {}; it must be odd and at least 3", decimal(exponent_)));
  }
}

RsaPublicKey load_public_key(std::string_view pem) {
  const std::string der = der_in(pem);
  std::string_view info = only_element(der, SEQUENCE);
  if (!text::consume_prefix(info, RSA_ALGORITHM)) {
    throw std::invalid_argument("a trusted key is not an RSA public key");
  }
  std::string_view bits = only_element(info, BIT_STRING);
  if (!text::consume_prefix(bits, "\0"sv)) {
    throw std::invalid_argument("a trusted key's BIT STRING has unused bits");
  }
  std::string_view numbers = only_element(bits, SEQUENCE);
  const std::string_view modulus = take_element(numbers, INTEGER);
  const std::string_view exponent = only_element(numbers, INTEGER);
  check_positive(modulus);
  check_positive(exponent);
  return {modulus, exponent};
}

bool verify(const RsaPublicKey& key, std::string_view signature, std::string_view message) {
  // Big-endian numbers of the same length compare as their bytes do.
  return signature.size() == key.size() && signature < key.modulus() &&
         same_secret(signed_block(key, signature), expected_block(message, key.size()));
}

}  // namespace qv_core::catalog
