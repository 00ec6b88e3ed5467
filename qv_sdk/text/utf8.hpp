#pragma once

#include <cstddef>
#include <filesystem>
#include <string>
#include <string_view>

/// Text is a `std::string` in UTF-8, with room for the two things that Python's text can hold and UTF-8 can't:
/// - a lone surrogate, from a JSON escape or a plug-in, stands in the three bytes that its number would take;
/// - a stray byte, from a file name, counts as the surrogate U+DC80 to U+DCFF, as it does in Python.
/// So no function here fails on any bytes, and what must be sound text is refused where it is known why.
namespace qv_sdk::text {

constexpr bool is_ascii(char byte) { return static_cast<unsigned char>(byte) < 0x80; }
constexpr bool is_surrogate(char32_t point) { return point >= 0xd800 && point <= 0xdfff; }

/// Takes the first or the last code point off a text that isn't empty.
char32_t take_first(std::string_view& text);
char32_t take_last(std::string_view& text);

void append(std::string& text, char32_t point);

/// The number of code points.
std::size_t length(std::string_view text);

/// The first `most` code points, or all of them when there are fewer.
std::string_view cut(std::string_view text, std::size_t most);

/// The place of the first byte that isn't strict UTF-8, a lone surrogate's included, or `npos`.
std::size_t find_invalid(std::string_view text);
inline bool is_utf8(std::string_view text) { return find_invalid(text) == std::string_view::npos; }

/// Strict UTF-8 from any bytes, with U+FFFD for each broken sequence, as Python's `errors="replace"` decodes them.
std::string replace_invalid(std::string_view bytes);

/// The path that Python would open for this text: surrogates that stand for stray bytes become those bytes again.
std::filesystem::path to_path(std::string_view text);

}  // namespace qv_sdk::text
