#pragma once

#include <optional>
#include <span>
#include <stdexcept>
#include <string>
#include <string_view>

#include "qv_sdk/text/json.hpp"

/// Translation. Messages for people are sent and stored as keys with parameters, and become text only when somebody
/// reads them, in that reader's language. The code that declares a key ships its translations.
///
/// The views that are returned here are valid as long as the tables that they come from.
namespace qv_sdk::i18n {

inline constexpr std::string_view ENGLISH = "en";

/// The texts that a plug-in ships, by locale and then by key, in the order in which they were written.
class Tables {
 public:
  Tables() = default;

  /// Returns the text of a key in exactly this locale, or `std::nullopt` if there is none.
  std::optional<std::string_view> find(std::string_view locale, std::string_view key) const;

  const text::JsonObject& to_dict() const { return locales_; }

  bool operator==(const Tables&) const = default;

 private:
  friend Tables read_tables(text::Json value);

  text::JsonObject locales_;
};

/// Reads an object of locale to key to text. Null gives empty tables. Throws std::invalid_argument for anything else,
/// with a message that continues the caller's name for `value`: "must be an object keyed by locale".
Tables read_tables(text::Json value);

/// A key of the system's own, with its text in every language that the system speaks. Leave one out, and it doesn't
/// compile.
struct Entry {
  std::string_view key, en, de, es, fr, it, pt, pl, ja, ko, zh, zh_hant, uk, ru;
};

/// Texts that are built into the program. They are constant data, so they cost its start nothing.
struct Dictionary {
  std::span<const Entry> entries;

  std::optional<std::string_view> find(std::string_view locale, std::string_view key) const;

  /// In the shape of a plug-in's tables.
  text::JsonObject to_dict() const;
};

/// The texts of all that the SDK itself says, so that no author of a plug-in has to translate them.
extern const Dictionary COMMON;

/// Returns the text of a key, or `std::nullopt` if there is none. Tries the locale, then the part before its first "-",
/// then English; and in each, `tables` and then `COMMON`. For "zh-TW", "zh-Hant" and their like, it tries "zh-hant"
/// before "zh". An empty text counts as found.
std::optional<std::string_view> resolve(const Tables& tables, std::string_view key, std::string_view locale = ENGLISH);

/// Tries the same locales, but only in one dictionary.
std::optional<std::string_view> resolve(const Dictionary& dictionary, std::string_view key, std::string_view locale);

/// Replaces each "{name}" by the parameter of that name, in one pass. A placeholder without a parameter stays visible.
std::string fill(std::string_view wording, const text::JsonObject& params);

/// Returns the text of a key with its parameters filled in. If there is none, returns the key itself and the
/// parameters, since a person must see something.
std::string text(const Tables& tables, std::string_view key, const text::JsonObject& params = {},
                 std::string_view locale = ENGLISH);

}  // namespace qv_sdk::i18n
