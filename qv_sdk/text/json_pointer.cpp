/*
 * Finds the value that a JSON Pointer names. `tokens_of` checks the pointer and cuts it into
 * decoded tokens, and `follow_pointer` in the header then calls `part_of` for each, going one
 * level deeper every time. A token that leads nowhere ends the walk with a PointerError.
 */
#include "qv_sdk/text/json_pointer.hpp"

#include "qv_sdk/text/digits.hpp"
#include "qv_sdk/text/split.hpp"

namespace qv_sdk::text {
namespace {

// Decodes in a single pass, so that what one escape yields is never read as part of another: "~01"
// becomes "~1", not "/". A "~" before anything else stays as it is.
std::string decoded(std::string_view token) {
  std::string name;
  while (!token.empty()) {
    if (consume_prefix(token, "~1")) {
      name += '/';
    } else if (consume_prefix(token, "~0")) {
      name += '~';
    } else {
      name += token.front();
      token.remove_prefix(1);
    }
  }
  return name;
}

// The kind of parts is returned even if the token names none, since the error message depends on
// it. A member whose value is null counts as found.
std::pair<Parts, std::optional<const Json*>> part_of(const Json* value, const std::string& token) {
  if (const auto* const members = value->get_if<JsonObject>()) {
    const Json* const member = members->find(token);
    return {Parts::NAMED, member != nullptr ? std::optional(member) : std::nullopt};
  }
  if (const auto* const elements = value->get_if<JsonArray>()) {
    const auto index = index_in(elements->size(), token);
    return {Parts::NUMBERED, index ? std::optional(&(*elements)[*index]) : std::nullopt};
  }
  return {Parts::NONE, std::nullopt};
}

}  // namespace

std::vector<std::string> tokens_of(const Json& pointer) {
  const auto* const written = pointer.get_if<std::string>();
  if (written == nullptr) {
    throw PointerError("a pointer is a string, got " + std::string(type_name(pointer)));
  }
  std::vector<std::string> tokens;
  std::string_view rest = *written;
  // The empty pointer names the whole document, so it must pass before the check for a leading
  // slash.
  if (rest.empty()) {
    return tokens;
  }
  if (!consume_prefix(rest, "/")) {
    throw PointerError(repr(pointer) + ": a pointer starts with '/'");
  }
  for (const std::string_view token : split(rest, "/")) {
    tokens.push_back(decoded(token));
  }
  return tokens;
}

std::optional<std::size_t> index_in(std::size_t size, std::string_view token) {
  // An index has one spelling only: "0" and "10" pass, but "01", "-1" and "+1" don't.
  const bool is_index = is_digits(token) && (token == "0" || !token.starts_with('0'));
  const auto index = is_index ? whole_number(token) : std::nullopt;
  return index && std::cmp_less(*index, size) ? std::optional<std::size_t>(*index) : std::nullopt;
}

std::string not_found_message(const Json& pointer, const std::string& token, Parts parts) {
  const std::string prefix = repr(pointer) + ": ";
  switch (parts) {
    case Parts::NAMED:
      return prefix + "no " + repr(token) + " here";
    case Parts::NUMBERED:
      return prefix + "no index " + repr(token) + " here";
    default:
      return prefix + repr(token) + " goes inside a value that has no parts";
  }
}

const Json& resolve_pointer(const Json& document, const Json& pointer) {
  return *follow_pointer(&document, pointer, part_of);
}

// The cast is valid because the result lies inside `document`, which the caller passed as
// non-const.
Json& resolve_pointer(Json& document, const Json& pointer) {
  return const_cast<Json&>(resolve_pointer(std::as_const(document), pointer));
}

}  // namespace qv_sdk::text
