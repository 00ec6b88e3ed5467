#pragma once

#include <optional>
#include <span>
#include <stdexcept>
#include <string>
#include <string_view>

#include "qv_sdk/text/json.hpp"

/// Words travel as keys with parameters, and become text only when somebody reads them, in that reader's language.
/// Whoever declares a key ships its words. A text that is found lives as long as the tables that hold it.
namespace qv_sdk::i18n {

inline constexpr std::string_view ENGLISH = "en";

/// The words that a plug-in ships: by locale, then by key. All of it stays as it was written, and in that order.
class Tables {
 public:
  Tables() = default;

  /// In exactly this locale.
  std::optional<std::string_view> find(std::string_view locale, std::string_view key) const;

  const text::JsonObject& to_dict() const { return locales_; }

  bool operator==(const Tables&) const = default;

 private:
  friend Tables read_tables(text::Json value);

  text::JsonObject locales_;
};

/// Null gives empty tables. Throws std::invalid_argument, whose text is made to follow the caller's name for `value`.
Tables read_tables(text::Json value);

/// One key of the system's own, in every language that the system speaks. Leave one out, and it doesn't compile.
struct Entry {
  std::string_view key, en, de, es, fr, it, pt, pl, ja, ko, zh, zh_hant, uk, ru;
};

/// Words that are built into the program, and cost its start nothing.
struct Dictionary {
  std::span<const Entry> entries;

  std::optional<std::string_view> find(std::string_view locale, std::string_view key) const;

  /// In the shape of a plug-in's tables.
  text::JsonObject to_dict() const;
};

/// For all that the SDK itself says, so that no author has to translate it.
extern const Dictionary COMMON;

/// Tries the locale, then what stands before its first "-", then English; and in each, `tables` and then `COMMON`.
/// "zh-TW", "zh-Hant" and their like have "zh-hant" tried before "zh". An empty text counts as found.
std::optional<std::string_view> resolve(const Tables& tables, std::string_view key, std::string_view locale = ENGLISH);

/// Tries the same locales in one dictionary alone.
std::optional<std::string_view> resolve(const Dictionary& dictionary, std::string_view key, std::string_view locale);

/// Puts each parameter in the place of its "{name}", in one pass. A placeholder without a parameter stays visible.
std::string fill(std::string_view wording, const text::JsonObject& params);

/// For a person, who must see something: a key that has no words stands for itself, with its parameters after it.
std::string text(const Tables& tables, std::string_view key, const text::JsonObject& params = {},
                 std::string_view locale = ENGLISH);

}  // namespace qv_sdk::i18n
