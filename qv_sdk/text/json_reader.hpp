#pragma once

#include <cstddef>
#include <string>
#include <string_view>

#include "qv_sdk/text/json.hpp"

namespace qv_sdk::text {

/// How many arrays and objects may stand inside each other. All that walks a value may then do so by recursion.
inline constexpr std::size_t MAX_JSON_DEPTH = 256;

/// Python reads two things that another reader may read otherwise. A document that is signed must hold neither. One
/// that is written again for somebody else must keep every digit.
struct JsonRules {
  bool unique_names = false;      ///< refuse a name that stands twice in an object; else the later value wins
  bool finite_numbers = false;    ///< refuse NaN, Infinity, -Infinity, and a real number too large to hold
  bool reals_as_written = false;  ///< carry a real number as a `BigInteger`, whatever a double would make of it
};

inline constexpr JsonRules STRICT_JSON{.unique_names = true, .finite_numbers = true};

/// Reads one value from strict UTF-8 without a byte-order mark, as Python's `json` does and with its words for what is
/// wrong. Throws JsonError for the first fault: bytes that aren't UTF-8 before anything else, a repeated name where its
/// object closes.
Json read_json(std::string_view bytes, JsonRules rules = {});

/// The same text in UTF-8, whether a client has sent that, UTF-16 or UTF-32, and with a byte-order mark or without one
/// (RFC 4627). What none of them could be is left for `read_json` to refuse.
std::string json_in_utf8(std::string bytes);

}  // namespace qv_sdk::text
