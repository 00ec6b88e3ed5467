#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

#include "qv_sdk/text/json.hpp"

namespace qv_sdk::text {

/// How JSON is written. Every format gives the bytes of Python's `json.dumps`, but for what `finite` changes.
struct JsonFormat {
  bool blanks = false;             ///< write a blank after each colon, and after each comma that doesn't end a line
  std::size_t indent = 0;          ///< unless 0: every entry on a line of its own, with so many blanks for each level
  bool ascii = false;              ///< write all other characters as \u escapes
  bool finite = false;             ///< write null for a number that isn't finite, which no browser could read
  std::size_t deepest = SIZE_MAX;  ///< deepest nesting of arrays and objects; one level more throws JsonError
};

inline constexpr JsonFormat COMPACT{};
inline constexpr JsonFormat SPACED{.blanks = true};
inline constexpr JsonFormat SPACED_ASCII{.blanks = true, .ascii = true};
inline constexpr JsonFormat INDENTED{.blanks = true, .indent = 2};
inline constexpr JsonFormat INDENTED_ASCII{.blanks = true, .indent = 2, .ascii = true};

/// Returns the value in strict UTF-8, without a line end. Unless the format is `finite`, writes NaN, Infinity and
/// -Infinity for such numbers. Throws JsonError for a lone surrogate, unless the format is `ascii`: it can only be
/// written as an escape.
std::string write_json(const Json& value, JsonFormat format);

/// Like `write_json`, but one odd value doesn't cost the reader all others. Writes null for a number that isn't finite.
/// If UTF-8 can't hold a text, such as a file's broken name, the whole document is written as `ascii`.
std::string write_any_json(const Json& value, JsonFormat format);

}  // namespace qv_sdk::text
