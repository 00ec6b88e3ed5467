#pragma once

#include <string>
#include <string_view>

namespace qv_sdk::packaging {

/// Returns the characters at the front of a text that a package's name can hold: letters, digits, "-", "_" and ".".
std::string_view leading_word(std::string_view text);

/// Returns whether the text holds only such characters, with a letter or a digit at either end (PEP 508).
bool is_package_name(std::string_view name);

/// Returns a package's name as an index compares it (PEP 503): in lowercase, with one "-" for each run of "-", "_" and
/// ".".
std::string canonical_package(std::string_view name);

}  // namespace qv_sdk::packaging
