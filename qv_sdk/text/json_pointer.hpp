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

/// A malformed pointer, or one that names nothing in its document.
class PointerError : public std::invalid_argument {
 public:
  using std::invalid_argument::invalid_argument;
};

/// Returns a reference to the value that the pointer names. Throws PointerError, also for a pointer that isn't text.
const Json& resolve_pointer(const Json& document, const Json& pointer);
Json& resolve_pointer(Json& document, const Json& pointer);

// The steps of `resolve_pointer`, for documents of another type, such as a plug-in's.

/// The kind of parts that a value has: members, elements, or none that could be named.
enum class Parts { NAMED, NUMBERED, NONE };

/// Returns the names and indices between a pointer's slashes, decoded. Throws PointerError.
std::vector<std::string> tokens_of(const Json& pointer);

/// Returns the index that a token names in an array of this size, or `std::nullopt` if there is no such element.
std::optional<std::size_t> index_in(std::size_t size, std::string_view token);

/// Returns the message for a token that names no part of a value.
std::string not_found_message(const Json& pointer, const std::string& token, Parts parts);

/// Returns the value that a pointer names inside `value`. `part_of(value, token)` returns the kind of parts that the
/// value has, and the one that the token names, if it exists. Throws PointerError.
template <class Value>
Value follow_pointer(Value value, const Json& pointer, auto part_of) {
  for (const std::string& token : tokens_of(pointer)) {
    std::pair<Parts, std::optional<Value>> found = part_of(value, token);
    if (!found.second) {
      throw PointerError(not_found_message(pointer, token, found.first));
    }
    value = *std::move(found.second);
  }
  return value;
}

}  // namespace qv_sdk::text
