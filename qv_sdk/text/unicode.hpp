#pragma once

#include <string>
#include <string_view>

/// The properties and conversions of characters in Python's `str`, whatever the machine's locale.
namespace qv_sdk::text {

bool is_space(char32_t point);
bool is_printable(char32_t point);

/// Returns whether this is a letter or a number of any script.
bool is_alphanumeric(char32_t point);

/// Returns whether this is one of the ten digits of any script.
bool is_decimal(char32_t point);

/// Returns whether this isn't one of the delimiters of an address, "/?#@:", but yields one when normalised (NFKC), as
/// "℀" does.
bool is_disguised_delimiter(char32_t point);

/// These three may change the length of a text: "ß" is "SS" in capitals.
std::string lower(std::string_view text);
std::string upper(std::string_view text);

/// Full case folding. To compare texts of any script without regard to case, compare what this returns for them.
std::string casefold(std::string_view text);

/// Joins letters and their marks where there is one character for both (NFC): "u\u0308" becomes "ü". Texts that look
/// the same may differ in that, and some systems change it in the names of files. Returns what isn't UTF-8 as it is.
std::string composed(std::string text);

/// Returns a text as a search compares it: without regard to case, and to whether letters and marks are joined.
inline std::string search_form(std::string_view text) { return composed(casefold(text)); }

}  // namespace qv_sdk::text
