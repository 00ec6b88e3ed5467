#pragma once

#include <string>
#include <string_view>

/// What Python's `str` says about characters, whatever the machine's locale.
namespace qv_sdk::text {

bool is_space(char32_t point);
bool is_printable(char32_t point);

/// A letter or a number of any script.
bool is_alphanumeric(char32_t point);

/// One of the ten digits of any script.
bool is_decimal(char32_t point);

/// Whether it isn't one of the delimiters of an address, "/?#@:", but yields one when normalised (NFKC), as "℀" does.
bool is_disguised_delimiter(char32_t point);

/// All three may change the length of a text: "ß" is "SS" in capitals.
std::string lower(std::string_view text);
std::string upper(std::string_view text);

/// Full case folding: the form in which to compare texts of any script without regard to case.
std::string casefold(std::string_view text);

}  // namespace qv_sdk::text
