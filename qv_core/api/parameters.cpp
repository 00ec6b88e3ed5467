/*
 * Turns the raw text of a request into typed values, and refuses what doesn't fit with an
 * `HttpError` of status 422 that names the problem. Path and query values go through the `convert`
 * specialisations. A body is first parsed by `read_body`, and the two `bind` functions then take
 * the object out of the parsed body. A path name that the route lacks is a mistake in the program,
 * so it throws a `logic_error` instead.
 */
#include "qv_core/api/parameters.hpp"

#include <fmt/core.h>

#include <algorithm>

#include "qv_core/http/response.hpp"
#include "qv_sdk/text/digits.hpp"
#include "qv_sdk/text/json_reader.hpp"
#include "qv_sdk/text/quote.hpp"

namespace qv_core::api {
namespace {

namespace text = qv_sdk::text;
using text::JsonObject;

constexpr std::string_view YES[] = {"true", "1", "yes", "on"};
constexpr std::string_view NO[] = {"false", "0", "no", "off"};

// `format_string` checks the placeholders against the arguments at compile time. As this never
// returns, callers can use a value right after the check that would have refused it.
template <class... Values>
[[noreturn]] void refuse(fmt::format_string<Values...> detail, Values&&... values) {
  throw http::HttpError(422, fmt::format(detail, std::forward<Values>(values)...));
}

}  // namespace

// Every text is accepted, even an empty one. The result is a copy, so it doesn't depend on the
// request's buffer.
template <>
std::string convert(std::string_view value, std::string_view /*kind*/, std::string_view /*name*/) {
  return std::string(value);
}

template <>
std::int64_t convert(std::string_view value, std::string_view kind, std::string_view name) {
  const auto number = text::whole_number(value);
  if (!number) {
    refuse("the {} parameter {} must be a whole number, got {}", kind, name, text::quote(value));
  }
  return *number;
}

// A word must be in one of the two lists. "off" isn't in `YES` but is in `NO`, so it gives false,
// while "maybe" is in neither and is refused instead of passing for false.
template <>
bool convert(std::string_view value, std::string_view kind, std::string_view name) {
  const auto is_value = [&](std::string_view word) { return http::same_word(word, value); };
  const bool is_yes = std::ranges::any_of(YES, is_value);
  if (!is_yes && std::ranges::none_of(NO, is_value)) {
    refuse("the {} parameter {} must be true or false, got {}", kind, name, text::quote(value));
  }
  return is_yes;
}

// Returns the first segment of that name. The view may point into `raw`, so it mustn't be used
// after `raw` is gone.
std::string_view segment_named(const RequestParameters& raw, std::string_view name) {
  for (const auto& [its_name, segment] : raw.segments) {
    if (its_name == name) {
      return segment;
    }
  }
  // The doubled braces print as single ones around the name: for "id" the message ends in "{id}".
  throw std::logic_error(fmt::format("the route's path has no {{{}}}", name));
}

void refuse_missing(std::string_view name) { refuse("the query parameter {} is required", name); }

// An empty text gives null, the same as a body that consists of the word `null`. Whether a body
// may be absent is thus left to the `bind` functions.
text::Json read_body(std::string_view text) {
  try {
    // A NaN would be stored, and later be a part of responses that no browser can parse.
    return text.empty() ? text::Json() : text::read_json(text, {.finite_numbers = true});
  } catch (const text::JsonError& error) {
    refuse("the body is not JSON: {}", error.what());
  }
}

// Leaves the parsing rules to `OptionalBody` and only adds that an absent body is refused.
JsonObject Body::bind(RequestParameters& raw) {
  auto body = OptionalBody::bind(raw);
  if (!body) {
    refuse("the body is required, as a JSON object");
  }
  return *std::move(body);
}

// The object is moved out of `raw`, not copied, so a body can be bound only once per request.
std::optional<JsonObject> OptionalBody::bind(RequestParameters& raw) {
  if (auto* const object = raw.body.get_if<JsonObject>()) {
    return std::move(*object);
  }
  // Being optional covers only an absent body: a body such as `[1]` is still refused, not ignored.
  if (!raw.body.is_null()) {
    refuse("the body must be a JSON object");
  }
  return std::nullopt;
}

// A member without text becomes an empty string, so callers can't tell it from one that was sent
// empty. Where that matters, use `optional_text`.
std::string text_member(const text::Json& member) { return optional_text(member).value_or(""); }

}  // namespace qv_core::api
