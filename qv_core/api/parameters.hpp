#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "qv_core/http/request.hpp"
#include "qv_sdk/text/json.hpp"

/// What a route declares that its handler takes. Each is bound before the handler runs; what is missing or isn't of its
/// type throws HttpError 422. The types are `std::string`, `std::int64_t` and `bool`.
namespace qv_core::api {

/// What a request brings for its route.
struct Given {
  const http::Target& target;
  std::vector<std::pair<std::string_view, std::string_view>> segments;  ///< by the names that the route gives them
  qv_sdk::text::Json body;                                              ///< null without one
};

/// Throws HttpError 422 for what isn't JSON.
qv_sdk::text::Json read_body(std::string_view text);

/// The value of a parameter's text. The other two are for the refusal.
template <class T>
T converted(std::string_view value, std::string_view kind, std::string_view name) = delete;
template <>
std::string converted(std::string_view value, std::string_view kind, std::string_view name);
template <>
std::int64_t converted(std::string_view value, std::string_view kind, std::string_view name);
template <>
bool converted(std::string_view value, std::string_view kind, std::string_view name);

std::string_view segment_named(const Given& given, std::string_view name);
[[noreturn]] void refuse_missing(std::string_view name);

/// The segment that stands as "{name}" in the route's path.
template <class T = std::string>
struct Path {
  std::string_view name;

  T bind(const Given& given) const { return converted<T>(segment_named(given, name), "path", name); }
};

/// A query parameter, which is required unless it has a fallback.
template <class T = std::string>
struct Query {
  std::string_view name;
  std::optional<T> fallback{};

  T bind(const Given& given) const {
    if (const auto value = given.target.parameter(name)) {
      return converted<T>(*value, "query", name);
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

  std::optional<T> bind(const Given& given) const {
    const auto value = given.target.parameter(name);
    return value ? std::optional(converted<T>(*value, "query", name)) : std::nullopt;
  }
};

/// The whole body, which is a JSON object. A handler that declares none may read it from the request as it likes.
struct Body {
  static qv_sdk::text::JsonObject bind(Given& given);
};

struct OptionalBody {
  static std::optional<qv_sdk::text::JsonObject> bind(Given& given);
};

/// A member of a body that is wanted as text. Null counts as missing, or it would become "None".
std::string text_member(const qv_sdk::text::Json& member);

}  // namespace qv_core::api
