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
  explicit Location(Where where) : words_(std::string(where) + ": ") {}

  template <class... Values>
  Location at(fmt::format_string<const Values&...> format, const Values&... values) const {
    Location inner = *this;
    inner.words_ += fmt::format(format, values...);
    return inner;
  }

  template <class... Values>
  [[noreturn]] void refuse(fmt::format_string<const Values&...> format, const Values&... values) const {
    throw ManifestError(at(format, values...).words_);
  }

 private:
  std::string words_;
};

/// Returns a text unchanged, or `std::nullopt` for any other value.
inline std::optional<std::string> as_written(const Json& value) {
  return value.is<std::string>() ? std::optional(value.as<std::string>()) : std::nullopt;
}

/// Returns a text without the white space at its ends. Refuses a blank text, and any other value, with `complaint`.
template <class... Values>
std::string trimmed(const Json& value, const Location& place, fmt::format_string<const Values&...> complaint,
                    const Values&... values) {
  const std::string_view kept = value.is<std::string>() ? text::trim(value.as<std::string>()) : "";
  if (kept.empty()) {
    place.refuse(complaint, values...);
  }
  return std::string(kept);
}

/// Refuses texts and numbers too: "false" would read as true.
inline bool boolean(const Json& value, std::string_view name, const Location& place) {
  if (!value.is<bool>()) {
    place.refuse("{} must be true or false", name);
  }
  return value.as<bool>();
}

/// Like `boolean`, but returns false for null.
inline bool flag(const Json& value, std::string_view name, const Location& place) {
  return !value.is_null() && boolean(value, name, place);
}

/// Returns the member, or `absent` if it is missing. For the few members where null doesn't count as missing.
inline Json member_or(const Json& entry, std::string_view name, const Json& absent) {
  const Json* const member = entry.as<JsonObject>().find(name);
  return member == nullptr ? absent : *member;
}

inline bool is_filled_list(const Json& value) { return value.is<JsonArray>() && is_true(value); }

template <text::Enumeration E>
std::optional<E> word(const Json& value) {
  return value.is<std::string>() ? text::member_of<E>(value.as<std::string>()) : std::nullopt;
}

/// Returns the member of the enumeration that has this text. Refuses any other value.
template <text::Enumeration E>
E required_word(const Json& value, const Location& place) {
  const auto member = word<E>(value);
  if (!member) {
    auto allowed = text::TEXTS<E>;
    std::ranges::sort(allowed);
    place.refuse(" one of {}, got {}", repr(text::array_of(allowed)), repr(value));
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
