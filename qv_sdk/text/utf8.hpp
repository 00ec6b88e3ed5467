#pragma once

#include <cstddef>
#include <filesystem>
#include <string>
#include <string_view>

/// Text is a `std::string` in UTF-8, with room for the two things that Python's text can hold and UTF-8 can't:
/// - a lone surrogate, from a JSON escape or a plug-in, is stored in the three bytes that its number would take;
/// - a stray byte, from a file name, counts as the surrogate U+DC80 to U+DCFF, as it does in Python.
/// So no function here throws for any bytes. Code that needs valid UTF-8 checks that itself, where it can say why.
namespace qv_sdk::text {

constexpr bool is_ascii(char byte) { return static_cast<unsigned char>(byte) < 0x80; }
constexpr bool is_surrogate(char32_t point) { return point >= 0xd800 && point <= 0xdfff; }

/// Removes the first or the last code point from a text, which mustn't be empty, and returns it.
char32_t take_first(std::string_view& text);
char32_t take_last(std::string_view& text);

void append(std::string& text, char32_t point);

/// Returns the number of code points.
std::size_t length(std::string_view text);

/// Returns the first `max_length` code points, or all of them if there are fewer.
std::string_view truncated(std::string_view text, std::size_t max_length);

/// Returns the position of the first byte that isn't strict UTF-8, or `npos`. A lone surrogate isn't strict UTF-8.
std::size_t find_invalid(std::string_view text);
inline bool is_utf8(std::string_view text) { return find_invalid(text) == std::string_view::npos; }

/// Converts any bytes to strict UTF-8, with U+FFFD for each broken sequence, as Python's `errors="replace"` decodes
/// them.
std::string replace_invalid(std::string_view bytes);

/// Returns the path that Python would open for this text: surrogates that stand for stray bytes become those bytes
/// again.
std::filesystem::path to_path(std::string_view text);

}  // namespace qv_sdk::text
