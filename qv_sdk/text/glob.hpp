#pragma once

#include <string_view>

namespace qv_sdk::text {

/// Returns whether the mask matches the whole text, code point by code point. Case matters.
/// - `*` matches any run of characters, slashes and dots too, and `?` any one;
/// - `[a-z_]` matches one of a set, and `[!a-z_]` one outside it. A `]` that comes first is a member, and a `[` that
///   nothing closes is itself;
/// - nothing escapes anything: a backslash is itself.
/// Passes over the mask at most once for each character of the text, however many stars there are.
bool glob_matches(std::string_view mask, std::string_view text);

}  // namespace qv_sdk::text
