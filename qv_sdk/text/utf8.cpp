#include "qv_sdk/text/utf8.hpp"

#include <algorithm>
#include <array>
#include <bit>
#include <cstdint>
#include <cstring>

namespace qv_sdk::text {
namespace {

constexpr std::size_t MAX_SEQUENCE_LENGTH = 4;
constexpr char32_t LAST_POINT = 0x10ffff;
constexpr char32_t STRAY_BYTES = 0xdc00;  ///< a stray byte counts as this plus the byte

/// By the length of a sequence, the first code point that needs it. A longer sequence for a smaller one isn't valid.
constexpr std::array<char32_t, MAX_SEQUENCE_LENGTH + 1> FIRST_POINTS = {0, 0, 0x80, 0x800, 0x10000};

constexpr bool is_continuation(char byte) { return (static_cast<unsigned char>(byte) & 0xc0) == 0x80; }

struct Decoded {
  char32_t point;
  std::size_t size;
};

Decoded decode(std::string_view text) {
  const auto lead = static_cast<unsigned char>(text.front());
  const auto size = static_cast<std::size_t>(std::countl_one(lead));
  if (size == 0) {
    return {lead, 1};
  }
  const Decoded stray{STRAY_BYTES + lead, 1};
  if (size == 1 || size > std::min(MAX_SEQUENCE_LENGTH, text.size())) {
    return stray;
  }
  char32_t point = lead & (0x7fU >> size);
  for (const char byte : text.substr(1, size - 1)) {
    if (!is_continuation(byte)) {
      return stray;
    }
    point = point << 6 | (static_cast<unsigned char>(byte) & 0x3fU);
  }
  return point < FIRST_POINTS[size] || point > LAST_POINT ? stray : Decoded{point, size};
}

/// Returns how many bytes at the front are the beginning of a character, and at least 1. `bytes` must not begin with a
/// whole character.
std::size_t broken_size(std::string_view bytes) {
  const auto whole = static_cast<std::size_t>(std::countl_one(static_cast<unsigned char>(bytes.front())));
  const auto could_go_on = [&](std::size_t size) {
    std::string completed(bytes.substr(0, size));
    completed.resize(whole, '\x80');
    return !is_surrogate(decode(completed).point);
  };
  std::size_t size = 1;
  while (size + 1 < whole && size < bytes.size() && could_go_on(size + 1)) {
    ++size;
  }
  return size;
}

/// Removes the ASCII characters at the front of the text, many at once: most of nearly every text is ASCII.
void skip_ascii(std::string_view& text) {
  std::array<std::uint64_t, 2> words{};
  while (text.size() >= sizeof words) {
    std::memcpy(words.data(), text.data(), sizeof words);
    if (((words[0] | words[1]) & 0x8080808080808080) != 0) {
      break;
    }
    text.remove_prefix(sizeof words);
  }
  while (!text.empty() && is_ascii(text.front())) {
    text.remove_prefix(1);
  }
}

}  // namespace

char32_t take_first(std::string_view& text) {
  const auto [point, size] = decode(text);
  text.remove_prefix(size);
  return point;
}

char32_t take_last(std::string_view& text) {
  std::size_t size = 1;
  while (size < std::min(MAX_SEQUENCE_LENGTH, text.size()) && is_continuation(text[text.size() - size])) {
    ++size;
  }
  Decoded last = decode(text.substr(text.size() - size));
  if (last.size != size) {
    last = decode(text.substr(text.size() - 1));
  }
  text.remove_suffix(last.size);
  return last.point;
}

void append(std::string& text, char32_t point) {
  if (point < FIRST_POINTS[2]) {
    text += static_cast<char>(point);
    return;
  }
  const unsigned size = point < FIRST_POINTS[3] ? 2 : point < FIRST_POINTS[4] ? 3 : 4;
  text += static_cast<char>(0xff00U >> size | point >> 6 * (size - 1));
  for (unsigned left = size - 1; left > 0; --left) {
    text += static_cast<char>(0x80 | (point >> 6 * (left - 1) & 0x3f));
  }
}

std::size_t length(std::string_view text) {
  std::size_t count = 0;
  for (; !text.empty(); take_first(text)) {
    ++count;
  }
  return count;
}

std::string_view truncated(std::string_view text, std::size_t max_length) {
  std::string_view rest = text;
  for (; max_length > 0 && !rest.empty(); --max_length) {
    take_first(rest);
  }
  return text.substr(0, text.size() - rest.size());
}

std::size_t find_invalid(std::string_view text) {
  std::string_view rest = text;
  for (skip_ascii(rest); !rest.empty(); skip_ascii(rest)) {
    const std::size_t position = text.size() - rest.size();
    if (is_surrogate(take_first(rest))) {
      return position;
    }
  }
  return std::string_view::npos;
}

std::string replace_invalid(std::string_view bytes) {
  std::string text;
  for (std::size_t position = 0; (position = find_invalid(bytes)) != std::string_view::npos;) {
    text += bytes.substr(0, position);
    append(text, U'\ufffd');
    bytes.remove_prefix(position + broken_size(bytes.substr(position)));
  }
  return text += bytes;
}

std::filesystem::path to_path(std::string_view text) {
  std::string bytes;
  bytes.reserve(text.size());
  while (!text.empty()) {
    const char32_t point = take_first(text);
    // This never gives an ASCII byte, so no separator or dot appears that a check of the text hasn't seen.
    if (point >= STRAY_BYTES + 0x80 && point <= STRAY_BYTES + 0xff) {
      bytes += static_cast<char>(point - STRAY_BYTES);
    } else {
      append(bytes, point);
    }
  }
  return bytes;
}

}  // namespace qv_sdk::text
