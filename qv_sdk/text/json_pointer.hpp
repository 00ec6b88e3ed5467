#pragma once

#include <cstddef>
#include <optional>
#include <stdexcept>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "qv_sdk/text/json.hpp"

/// JSON Pointers (RFC 6901): "/rows/0/title" names a value inside a document, and "" the whole of it.
namespace qv_sdk::text {

/// A pointer that is none, or names nothing in its document.
class PointerError : public std::invalid_argument {
 public:
  using std::invalid_argument::invalid_argument;
};

/// The value itself, and no copy. Throws PointerError, also for a pointer that isn't text.
const Json& resolve_pointer(const Json& document, const Json& pointer);
Json& resolve_pointer(Json& document, const Json& pointer);

// The same for documents of another kind, such as a plug-in's.

/// What a value holds: members, elements, or nothing that could be named.
enum class Parts { NAMED, NUMBERED, NONE };

/// What the pointer says on its way, decoded. Throws PointerError.
std::vector<std::string> tokens_of(const Json& pointer);

/// The element that a token names in an array of this size.
std::optional<std::size_t> index_in(std::size_t size, std::string_view token);

/// The message for a token that names no part of a value.
std::string why_nothing(const Json& pointer, const std::string& token, Parts parts);

/// `part_of` is given a value and a token, and answers with what the value holds, and with that part if it is there.
template <class Value>
Value follow_pointer(Value value, const Json& pointer, auto part_of) {
  for (const std::string& token : tokens_of(pointer)) {
    std::pair<Parts, std::optional<Value>> found = part_of(value, token);
    if (!found.second) {
      throw PointerError(why_nothing(pointer, token, found.first));
    }
    value = *std::move(found.second);
  }
  return value;
}

}  // namespace qv_sdk::text
