#pragma once

#include <fmt/core.h>

#include <algorithm>
#include <optional>
#include <string>
#include <type_traits>
#include <vector>

#include "qv_sdk/manifest/error.hpp"
#include "qv_sdk/text/json.hpp"
#include "qv_sdk/text/trim.hpp"

/// Helpers for parsing the parts of a manifest. They get null for a member that is missing.
namespace qv_sdk::reading {

using text::Json;
using text::JsonArray;
using text::JsonObject;

/// What is being parsed, as the words with which an error message begins. `at` and `refuse` add to them, without a
/// blank.
class Location {
 public:
  explicit Location(Where where) : prefix_(std::string(where) + ": ") {}

  template <class... Values>
  Location at(fmt::format_string<const Values&...> format, const Values&... values) const {
    Location inner = *this;
    inner.prefix_ += fmt::format(format, values...);
    return inner;
  }

  template <class... Values>
  [[noreturn]] void refuse(fmt::format_string<const Values&...> format, const Values&... values) const {
    throw ManifestError(at(format, values...).prefix_);
  }

 private:
  std::string prefix_;
};

/// Returns a text unchanged, or `std::nullopt` for any other value.
inline std::optional<std::string> text_or_none(const Json& value) {
  return value.is<std::string>() ? std::optional(value.as<std::string>()) : std::nullopt;
}

/// Returns a text without the white space at its ends. Refuses a blank text, and any other value, with `message`.
template <class... Values>
std::string required_text(const Json& value, const Location& location, fmt::format_string<const Values&...> message,
                          const Values&... values) {
  const std::string_view text = value.is<std::string>() ? text::trim(value.as<std::string>()) : "";
  if (text.empty()) {
    location.refuse(message, values...);
  }
  return std::string(text);
}

/// Refuses texts and numbers too: "false" would read as true.
inline bool boolean(const Json& value, std::string_view name, const Location& location) {
  if (!value.is<bool>()) {
    location.refuse("{} must be true or false", name);
  }
  return value.as<bool>();
}

/// Like `boolean`, but returns false for null.
inline bool flag(const Json& value, std::string_view name, const Location& location) {
  return !value.is_null() && boolean(value, name, location);
}

/// Returns the member, or `default_value` if it is missing. For the few members where null doesn't count as missing.
inline Json member_or(const Json& entry, std::string_view name, const Json& default_value) {
  const Json* const member = entry.as<JsonObject>().find(name);
  return member == nullptr ? default_value : *member;
}

inline bool is_non_empty_list(const Json& value) { return value.is<JsonArray>() && is_true(value); }

template <text::Enumeration E>
std::optional<E> enumerator(const Json& value) {
  return value.is<std::string>() ? text::member_of<E>(value.as<std::string>()) : std::nullopt;
}

/// Returns the member of the enumeration that has this text. Refuses any other value.
template <text::Enumeration E>
E required_enumerator(const Json& value, const Location& location) {
  const auto member = enumerator<E>(value);
  if (!member) {
    auto allowed = text::TEXTS<E>;
    std::ranges::sort(allowed);
    location.refuse(" one of {}, got {}", repr(text::array_of(allowed)), repr(value));
  }
  return *member;
}

/// Returns what `read` returns for each object in `value`, the list that the file has under `key`. Null is an empty
/// list.
template <class Read>
auto entries(const Json& value, std::string_view key, const Location& file, Read read) {
  std::vector<std::invoke_result_t<Read, const Json&, const Location&>> records;
  if (value.is_null()) {
    return records;
  }
  if (!value.is<JsonArray>()) {
    file.refuse("{} must be a list", key);
  }
  for (const Json& entry : value.as<JsonArray>()) {
    if (!entry.is<JsonObject>()) {
      file.refuse("each {} entry must be an object", key);
    }
    records.push_back(read(entry, file));
  }
  return records;
}

}  // namespace qv_sdk::reading
