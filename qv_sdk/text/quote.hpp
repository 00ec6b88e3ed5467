#pragma once

#include <string>
#include <string_view>

namespace qv_sdk::text {

/// Returns a text as messages show it, which is Python's `repr`: between quotes, and with an escape for everything that
/// can't be printed. So nothing from outside breaks a line of the log or hides in it.
std::string quote(std::string_view text);

/// Returns the escape that `quote` writes for a character that can't be printed.
std::string escape(char32_t point);

}  // namespace qv_sdk::text
