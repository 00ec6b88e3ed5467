#pragma once

#include <string>
#include <string_view>

namespace qv_sdk::packaging {

/// What a text begins with that looks like the name of a package: letters, digits, "-", "_" and ".".
std::string_view leading_word(std::string_view text);

/// Whether it is such a word, and has a letter or a digit at either end (PEP 508).
bool is_package_name(std::string_view name);

/// A package's name as an index compares it (PEP 503): in small letters, with one "-" for each run of "-", "_" and ".".
std::string canonical_package(std::string_view name);

}  // namespace qv_sdk::packaging
