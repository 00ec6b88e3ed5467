#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

#include "qv_sdk/text/json.hpp"

namespace qv_sdk::text {

/// How a file or a peer wants its JSON. Every form is, byte for byte, one of Python's `json.dumps`,
/// but for what `finite` changes.
struct JsonForm {
  bool blanks = false;             ///< after each colon, and after each comma that doesn't end a line
  std::size_t indent = 0;          ///< unless 0: every entry on a line of its own, by so many blanks for each level
  bool ascii = false;              ///< all other characters as \u escapes
  bool finite = false;             ///< null in the place of a number that isn't, which no browser would read
  std::size_t deepest = SIZE_MAX;  ///< arrays and objects inside each other; one more throws JsonError
};

inline constexpr JsonForm COMPACT{};
inline constexpr JsonForm SPACED{.blanks = true};
inline constexpr JsonForm SPACED_ASCII{.blanks = true, .ascii = true};
inline constexpr JsonForm INDENTED{.blanks = true, .indent = 2};
inline constexpr JsonForm INDENTED_ASCII{.blanks = true, .indent = 2, .ascii = true};

/// The value in strict UTF-8, without a line end after it. Numbers that aren't finite are NaN, Infinity and -Infinity.
/// A lone surrogate has a form only as an escape: unless the form is `ascii`, it throws JsonError.
std::string write_json(const Json& value, JsonForm form);

/// The same for a peer, whom one odd value mustn't cost all the others: a text that UTF-8 can't carry, such as a file's
/// broken name, makes the form `ascii`, and a number that isn't finite is null.
std::string write_any_json(const Json& value, JsonForm form);

}  // namespace qv_sdk::text
