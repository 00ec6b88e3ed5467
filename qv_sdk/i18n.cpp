/*
 * Finds the wording of a key for a locale and puts parameters into it. JSON tables and built-in
 * dictionaries offer the same `find`, so one template walks the fallback locales for both. `text`
 * chains the steps: it resolves the key and fills the wording, or shows the key itself if no
 * source has it.
 */
#include "qv_sdk/i18n.hpp"

#include <algorithm>
#include <array>

#include "qv_sdk/text/quote.hpp"
#include "qv_sdk/text/split.hpp"
#include "qv_sdk/text/unicode.hpp"
#include "qv_sdk/text/utf8.hpp"

namespace qv_sdk::i18n {
namespace {

using text::Json;
using text::JsonMember;
using text::JsonObject;

constexpr std::string_view TRADITIONAL_CHINESE = "zh-hant";

struct Locale {
  std::string_view name;
  // Points to the member of `Entry` that holds this language, so a lookup needs no branch per
  // language.
  std::string_view Entry::* words;
};

// `Dictionary` finds only the languages listed here, and `to_dict` writes them in this order.
constexpr auto LOCALES = std::to_array<Locale>({
    {"en", &Entry::en},
    {"de", &Entry::de},
    {"es", &Entry::es},
    {"fr", &Entry::fr},
    {"it", &Entry::it},
    {"pt", &Entry::pt},
    {"pl", &Entry::pl},
    {"ja", &Entry::ja},
    {"ko", &Entry::ko},
    {"zh", &Entry::zh},
    {TRADITIONAL_CHINESE, &Entry::zh_hant},
    {"uk", &Entry::uk},
    {"ru", &Entry::ru},
});

/// Whether a locale as browsers write it is Chinese in traditional characters: by its script, as in "zh-Hant-HK", or by
/// the region where they are usual, as in "zh-TW". Case doesn't matter.
bool is_traditional_chinese(std::string_view locale) {
  const std::string tag = text::lower(locale);
  if (!tag.starts_with("zh-")) {  // for speed: this is called for nearly every text that a person reads
    return false;
  }
  const auto parts = text::split(tag, "-");
  const auto has = [&](std::string_view part) { return std::ranges::find(parts, part) != parts.end(); };
  // A script wins over a region: "zh-Hans-HK" contains "hans", so "hk" doesn't count, while
  // "zh-TW" names no script and "tw" decides.
  return has("hant") || (!has("hans") && (has("tw") || has("hk") || has("mo")));
}

std::optional<std::string_view> look_up(std::string_view key, std::string_view locale, const auto&... sources) {
  const std::string_view language = is_traditional_chinese(locale) ? TRADITIONAL_CHINESE : locale;
  // "zh-TW" gives "zh-TW", "zh-hant", "zh" and "en". "de-AT" gives itself twice, then "de" and
  // "en"; the repeat can't change the result.
  for (const std::string_view candidate : {locale, language, text::before_first(language, "-"), ENGLISH}) {
    // The braced list asks every source before the loop looks at the first answer. The order of
    // the sources still decides which one wins.
    for (const std::optional<std::string_view>& found : {sources.find(candidate, key)...}) {
      if (found) {
        return found;
      }
    }
  }
  return std::nullopt;
}

/// Returns the name in the placeholder that the text begins with, or `std::nullopt` if it doesn't begin with one.
std::optional<std::string_view> placeholder_at(std::string_view wording) {
  std::string_view rest = wording;
  if (!text::consume_prefix(rest, "{")) {
    return std::nullopt;
  }
  while (!rest.empty()) {
    // The closing brace is looked for only after a character was taken, so a name is never empty:
    // "{}" stops here and is no placeholder.
    if (const char32_t point = text::take_first(rest); point != '_' && !text::is_alphanumeric(point)) {
      break;
    }
    if (rest.starts_with('}')) {
      // For "{ab} c", `rest` is "} c" by now, and 6 - 3 - 1 leaves the 2 bytes of "ab".
      return wording.substr(1, wording.size() - rest.size() - 1);
    }
  }
  return std::nullopt;
}

}  // namespace

std::optional<std::string_view> Tables::find(std::string_view locale, std::string_view key) const {
  const auto* const words = locales_[locale][key].get_if<std::string>();
  return words == nullptr ? std::nullopt : std::optional<std::string_view>(*words);
}

Tables read_tables(Json value) {
  Tables tables;
  if (auto* const locales = value.get_if<JsonObject>()) {
    tables.locales_ = std::move(*locales);
  } else if (!value.is_null()) {
    throw std::invalid_argument("must be an object keyed by locale");
  }
  // The checks come after the move. If one fails, the exception discards `tables`, and the caller
  // never gets half-checked ones.
  const auto has_words = [](const JsonMember& member) { return member.value.is<std::string>(); };
  for (const auto& [locale, table] : tables.locales_) {
    if (!table.is<JsonObject>() || !std::ranges::all_of(table.as<JsonObject>(), has_words)) {
      throw std::invalid_argument("[" + text::quote(locale) + "] must map keys to strings");
    }
  }
  return tables;
}

std::optional<std::string_view> Dictionary::find(std::string_view locale, std::string_view key) const {
  // The comparison is exact, so "zh-Hant" isn't found as such, but through the "zh-hant" that
  // `look_up` tries next.
  const auto* const language = std::ranges::find(LOCALES, locale, &Locale::name);
  const auto entry = std::ranges::find(entries, key, &Entry::key);
  return language == LOCALES.end() || entry == entries.end() ? std::nullopt : std::optional((*entry).*language->words);
}

JsonObject Dictionary::to_dict() const {
  JsonObject locales;
  for (const auto& [name, words] : LOCALES) {
    JsonObject table;
    for (const Entry& entry : entries) {
      table.set(entry.key, entry.*words);
    }
    locales.set(name, std::move(table));
  }
  return locales;
}

std::optional<std::string_view> resolve(const Tables& tables, std::string_view key, std::string_view locale) {
  // The locale counts before the source: a text of `COMMON` in the reader's language wins over an
  // English one in `tables`. Within one locale, `tables` can override `COMMON`.
  return look_up(key, locale, tables, COMMON);
}

std::optional<std::string_view> resolve(const Dictionary& dictionary, std::string_view key, std::string_view locale) {
  return look_up(key, locale, dictionary);
}

std::string fill(std::string_view wording, const JsonObject& params) {
  std::string filled;
  while (!wording.empty()) {
    const auto name = placeholder_at(wording);
    if (const Json* const value = name ? params.find(*name) : nullptr) {
      filled += to_text(*value);
      // The 2 stands for the braces. The value went straight to `filled` and isn't scanned again:
      // if a is "{b}", then "{a}" becomes "{b}", even if there is a parameter b.
      wording.remove_prefix(name->size() + 2);
    } else {
      // This copies single bytes, so a character of several bytes passes through in several turns.
      filled += wording.front();
      wording.remove_prefix(1);
    }
  }
  return filled;
}

std::string text(const Tables& tables, std::string_view key, const JsonObject& params, std::string_view locale) {
  if (const auto wording = resolve(tables, key, locale)) {
    return fill(*wording, params);
  }
  return params.empty() ? std::string(key) : std::string(key) + ' ' + text::repr(params);
}

}  // namespace qv_sdk::i18n
