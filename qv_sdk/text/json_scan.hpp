#pragma once

#include <array>
#include <bit>
#include <cstdint>
#include <cstring>
#include <string_view>

/// The inner loops of JSON's reader and writer, which find the next byte of a text that doesn't stand for itself.
namespace qv_sdk::text {

enum class Plain {
  UTF8,   ///< all but the quotation mark, the backslash and control characters
  ASCII,  ///< of those, only the ones below U+007F
};

/// Returns the first byte from `at` on that isn't plain, or `end`. Looks at eight bytes in one step.
template <Plain PLAIN>
inline const char* skip_plain(const char* at, const char* end) {
  static_assert(std::endian::native == std::endian::little, "the first byte must be the word's lowest");
  constexpr std::uint64_t EACH = 0x0101010101010101;
  constexpr std::uint64_t TOPS = EACH * 0x80;

  // Sets the top bit of the first special byte. A borrow may set it in later bytes too, never in an earlier one.
  const auto special = [](std::uint64_t word) {
    const std::uint64_t below = (word - EACH * 0x20) | ((word ^ EACH * '"') - EACH) | ((word ^ EACH * '\\') - EACH);
    return (PLAIN == Plain::UTF8 ? below & ~word : below | word | (word + EACH)) & TOPS;
  };
  for (std::uint64_t word = 0; end - at >= 8; at += 8) {
    std::memcpy(&word, at, 8);
    if (const std::uint64_t found = special(word); found != 0) {
      return at + std::countr_zero(found) / 8;
    }
  }
  while (at != end && (special(static_cast<unsigned char>(*at)) & 0x80) == 0) {
    ++at;
  }
  return at;
}

/// Copies a text to `target`, and returns whether all of it is plain ASCII. Copies `STEP` bytes at once, or as many as
/// a shorter text allows. The last step overlaps the one before it, so that no bytes are left to copy singly.
template <std::size_t STEP = 16>
inline bool copy_and_check(std::string_view text, char* target) {
  if (text.size() < STEP) {
    if constexpr (STEP == 1) {
      return true;
    } else {
      return copy_and_check<STEP / 2>(text, target);
    }
  }
  using Bytes [[gnu::vector_size(STEP)]] = signed char;  // signed, so that bytes beyond ASCII are negative
  Bytes special{};
  const auto copy = [&](std::size_t at) {
    Bytes bytes{};
    std::memcpy(&bytes, text.data() + at, STEP);
    std::memcpy(target + at, &bytes, STEP);
    special |= (bytes < ' ') | (bytes == '"') | (bytes == '\\') | (bytes == 0x7f);
  };
  for (std::size_t at = 0; at + STEP < text.size(); at += STEP) {
    copy(at);
  }
  copy(text.size() - STEP);
  std::array<std::uint64_t, 2> words{};
  std::memcpy(words.data(), &special, STEP);
  return (words[0] | words[1]) == 0;
}

}  // namespace qv_sdk::text
