#pragma once

#include <cstddef>
#include <string>
#include <string_view>

#include "qv_sdk/text/json.hpp"

namespace qv_sdk::text {

/// The deepest nesting of arrays and objects that `read_json` accepts, so that other code can walk a value by
/// recursion.
inline constexpr std::size_t MAX_JSON_DEPTH = 256;

/// How `read_json` treats what other readers may read differently. By default, it does as Python does. A signed
/// document mustn't hold repeated names or numbers that aren't finite. A document that is written again for somebody
/// else must keep every digit.
struct JsonRules {
  bool unique_names = false;      ///< throw for a repeated name in an object; otherwise, the last value counts
  bool finite_numbers = false;    ///< throw for NaN, Infinity, -Infinity, and a real number beyond a double's range
  bool reals_as_written = false;  ///< keep a real number as a `BigInteger`, digit by digit, rather than as a double
};

inline constexpr JsonRules STRICT_JSON{.unique_names = true, .finite_numbers = true};

/// Parses one value from strict UTF-8 without a byte-order mark, as Python's `json` does and with its error messages.
/// Throws JsonError for the first fault. Invalid UTF-8 comes before any other fault, and a repeated name is found where
/// its object closes.
Json read_json(std::string_view bytes, JsonRules rules = {});

/// Converts a JSON text to UTF-8 from UTF-16 or UTF-32, and removes a byte-order mark (RFC 4627). Returns bytes that
/// are in none of these encodings as they are, for `read_json` to refuse.
std::string json_in_utf8(std::string bytes);

}  // namespace qv_sdk::text
