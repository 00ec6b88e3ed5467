#include "qv_sdk/text/json_reader.hpp"
#include "qv_sdk/text/utf8.hpp"

namespace qv_sdk::text {
namespace {

using namespace std::string_view_literals;

struct Encoding {
  std::size_t width = 1;  ///< bytes of a unit
  bool big_endian = false;
  std::size_t mark_size = 0;  ///< bytes of the byte-order mark
};

struct Mark {
  std::string_view bytes;
  Encoding encoding;
};
constexpr Mark MARKS[] = {
    {"\0\0\xfe\xff"sv, {4, true, 4}},  {"\xff\xfe\0\0"sv, {4, false, 4}},  // before the last, which it begins with
    {"\xef\xbb\xbf"sv, {1, false, 3}}, {"\xfe\xff"sv, {2, true, 2}},      {"\xff\xfe"sv, {2, false, 2}},
};

/// JSON begins with an ASCII character, so the zeros around it show the encoding.
Encoding encoding_of(std::string_view bytes) {
  for (const Mark& mark : MARKS) {
    if (bytes.starts_with(mark.bytes)) {
      return mark.encoding;
    }
  }
  const auto is_zero = [&](std::size_t index) { return index < bytes.size() && bytes[index] == 0; };
  if (is_zero(0)) {
    return {is_zero(1) ? 4U : 2U, true};
  }
  if (is_zero(1)) {
    return {is_zero(2) && is_zero(3) ? 4U : 2U, false};
  }
  return {};
}

constexpr bool begins_pair(char32_t unit) { return unit >= 0xd800 && unit < 0xdc00; }
constexpr bool ends_pair(char32_t unit) { return unit >= 0xdc00 && unit < 0xe000; }

}  // namespace

std::string json_in_utf8(std::string bytes) {
  const Encoding encoding = encoding_of(bytes);
  if (encoding.width == 1) {
    bytes.erase(0, encoding.mark_size);
    return bytes;
  }
  std::string text;
  char32_t high_half = 0;  // the first half of a pair, which only UTF-16 has
  for (std::size_t at = encoding.mark_size; at < bytes.size(); at += encoding.width) {
    if (bytes.size() - at < encoding.width) {
      return bytes;
    }
    char32_t unit = 0;
    for (std::size_t i = 0; i < encoding.width; ++i) {
      const std::size_t index = encoding.big_endian ? i : encoding.width - 1 - i;
      unit = unit << 8 | static_cast<unsigned char>(bytes[at + index]);
    }
    if (unit > 0x10ffff) {
      return bytes;
    }
    if (high_half != 0 && ends_pair(unit)) {
      unit = 0x10000 + ((high_half - 0xd800) << 10) + (unit - 0xdc00);
    } else if (high_half != 0) {
      append(text, high_half);
    }
    high_half = encoding.width == 2 && begins_pair(unit) ? unit : 0;
    if (high_half == 0) {
      append(text, unit);
    }
  }
  return high_half == 0 ? text : bytes;
}

}  // namespace qv_sdk::text
