#pragma once

#include <string_view>

namespace qv_sdk::text {

/// Whether the mask covers the whole text, code point by code point and with regard to case.
/// - `*` stands for any run of characters, slashes and dots too, and `?` for any one;
/// - `[a-z_]` stands for one of a set, and `[!a-z_]` for one outside it. A `]` that comes first is a member, and a `[`
///   that nothing closes is itself;
/// - nothing escapes anything: a backslash is itself.
/// It passes over the mask once, at most, for each character of the text, however many stars there are.
bool glob_matches(std::string_view mask, std::string_view text);

}  // namespace qv_sdk::text
