#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "qv_core/http/request.hpp"
#include "qv_sdk/text/json.hpp"

/// The parameters that a route declares for its handler. Each is parsed before the handler runs. A parameter that is
/// missing or has the wrong type throws HttpError 422. The types are `std::string`, `std::int64_t` and `bool`.
namespace qv_core::api {

/// The parts of a request from which its route's parameters are parsed.
struct RequestParameters {
  const http::Target& target;
  std::vector<std::pair<std::string_view, std::string_view>> segments;  ///< by their names in the route's path
  qv_sdk::text::Json body;  ///< null if there is none, or the route declares none
};

/// Parses a request's body, where an empty one is null. Throws HttpError 422 if it isn't JSON.
qv_sdk::text::Json read_body(std::string_view text);

/// Parses the text of a parameter. `kind` and `name` are for the message of the HttpError that it throws.
template <class T>
T convert(std::string_view value, std::string_view kind, std::string_view name) = delete;
template <>
std::string convert(std::string_view value, std::string_view kind, std::string_view name);
template <>
std::int64_t convert(std::string_view value, std::string_view kind, std::string_view name);
template <>
bool convert(std::string_view value, std::string_view kind, std::string_view name);

std::string_view segment_named(const RequestParameters& raw, std::string_view name);
[[noreturn]] void refuse_missing(std::string_view name);

/// The path segment that is written as "{name}" in the route's path.
template <class T = std::string>
struct Path {
  std::string_view name;

  T bind(const RequestParameters& raw) const { return convert<T>(segment_named(raw, name), "path", name); }
};

/// A query parameter. It is required unless it has a fallback.
template <class T = std::string>
struct Query {
  std::string_view name;
  std::optional<T> fallback{};

  T bind(const RequestParameters& raw) const {
    if (const auto value = raw.target.parameter(name)) {
      return convert<T>(*value, "query", name);
    }
    if (!fallback) {
      refuse_missing(name);
    }
    return *fallback;
  }
};

template <class T = std::string>
struct OptionalQuery {
  std::string_view name;

  std::optional<T> bind(const RequestParameters& raw) const {
    const auto value = raw.target.parameter(name);
    return value ? std::optional(convert<T>(*value, "query", name)) : std::nullopt;
  }
};

/// The whole body, which must be a JSON object. A handler whose route doesn't declare it may read the body itself.
struct Body {
  static qv_sdk::text::JsonObject bind(RequestParameters& raw);
};

struct OptionalBody {
  static std::optional<qv_sdk::text::JsonObject> bind(RequestParameters& raw);
};

/// Returns a member of a body as text. Null gives an empty text, like a missing member, rather than "None".
std::string text_member(const qv_sdk::text::Json& member);

}  // namespace qv_core::api
