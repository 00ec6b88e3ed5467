/*
 * Converts between bytes and Base64 with OpenSSL's block functions. Decoding checks the text
 * before OpenSSL sees it, and corrects the length afterwards.
 */
#include "qv_sdk/support/base64.hpp"

#include <openssl/evp.h>

#include <algorithm>
#include <stdexcept>

#include "qv_sdk/text/digits.hpp"
#include "qv_sdk/text/trim.hpp"

namespace qv_sdk {
namespace {

bool is_base64_digit(char c) { return text::is_digit(c) || text::is_letter(c) || c == '+' || c == '/'; }

}  // namespace

std::string base64(std::string_view bytes) {
  // Each group of up to three bytes takes four digits: 4 bytes need 8, plus one.
  std::string encoded((bytes.size() + 2) / 3 * 4 + 1, '\0');  // with room for the terminating NUL
  EVP_EncodeBlock(reinterpret_cast<unsigned char*>(encoded.data()),
                  reinterpret_cast<const unsigned char*>(bytes.data()), static_cast<int>(bytes.size()));
  encoded.pop_back();
  return encoded;
}

std::string from_base64(std::string_view encoded) {
  const std::string_view digits = text::trim_end(encoded, "=");
  // Only signs at the end count as padding. One further inside stays in `digits` and is rejected
  // below.
  const std::size_t padding = encoded.size() - digits.size();
  if (!std::ranges::all_of(digits, is_base64_digit)) {  // OpenSSL would ignore some
    throw std::invalid_argument("it holds a character that has no place there");
  }
  if (padding > 2 || encoded.size() % 4 != 0) {
    throw std::invalid_argument("its length or its padding is wrong");
  }
  std::string bytes(encoded.size() / 4 * 3, '\0');
  EVP_DecodeBlock(reinterpret_cast<unsigned char*>(bytes.data()),
                  reinterpret_cast<const unsigned char*>(encoded.data()), static_cast<int>(encoded.size()));
  // OpenSSL decodes each padding sign as a zero byte: "QUI=" gives three bytes, of which "AB"
  // remains.
  bytes.resize(bytes.size() - padding);
  return bytes;
}

}  // namespace qv_sdk
