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

/// What the readers of a manifest's parts have in common. A member that is missing reaches them as null.
namespace qv_sdk::reading {

using text::Json;
using text::JsonArray;
using text::JsonObject;

/// What is being read, as the words with which a refusal of it begins. Both calls go on from there, without a blank.
class Place {
 public:
  explicit Place(Where where) : words_(std::string(where) + ": ") {}

  template <class... Values>
  Place at(fmt::format_string<const Values&...> format, const Values&... values) const {
    Place inner = *this;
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

/// A text as it is written, or nothing for any other value.
inline std::optional<std::string> as_written(const Json& value) {
  return value.is<std::string>() ? std::optional(value.as<std::string>()) : std::nullopt;
}

/// A text without white space at its ends. One that is blank, and any other value, is refused with `complaint`.
template <class... Values>
std::string trimmed(const Json& value, const Place& place, fmt::format_string<const Values&...> complaint,
                    const Values&... values) {
  const std::string_view kept = value.is<std::string>() ? text::trim(value.as<std::string>()) : "";
  if (kept.empty()) {
    place.refuse(complaint, values...);
  }
  return std::string(kept);
}

/// A text or a number is refused too: "false" would read as true.
inline bool boolean(const Json& value, std::string_view name, const Place& place) {
  if (!value.is<bool>()) {
    place.refuse("{} must be true or false", name);
  }
  return value.as<bool>();
}

/// As `boolean`, but null is false.
inline bool flag(const Json& value, std::string_view name, const Place& place) {
  return !value.is_null() && boolean(value, name, place);
}

/// For the few members for which null isn't the same as leaving them out.
inline Json member_or(const Json& entry, std::string_view name, const Json& absent) {
  const Json* const member = entry.as<JsonObject>().find(name);
  return member == nullptr ? absent : *member;
}

inline bool is_filled_list(const Json& value) { return value.is<JsonArray>() && is_true(value); }

template <text::Enumeration E>
std::optional<E> word(const Json& value) {
  return value.is<std::string>() ? text::member_of<E>(value.as<std::string>()) : std::nullopt;
}

/// A word of the enumeration that must be given.
template <text::Enumeration E>
E required_word(const Json& value, const Place& place) {
  const auto member = word<E>(value);
  if (!member) {
    auto allowed = text::TEXTS<E>;
    std::ranges::sort(allowed);
    place.refuse(" one of {}, got {}", repr(text::array_of(allowed)), repr(value));
  }
  return *member;
}

/// What `read` makes of each object in the list that stands under `key`. Null is an empty list.
template <class Read>
auto entries(const Json& value, std::string_view key, const Place& file, Read read) {
  std::vector<std::invoke_result_t<Read, const Json&, const Place&>> records;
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
