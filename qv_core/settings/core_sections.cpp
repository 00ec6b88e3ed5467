/*
 * Declares the core's own settings as sections of fields, and turns stored values into the
 * transfer library's download settings. Small helpers build the fields, so that label and help
 * keys follow from the ids. `core_sections` puts them together once, and `download_settings_from`
 * reads the retry values back by the same ids. An id that is written out as text in both places
 * has to be changed in both.
 */
#include "qv_core/settings/core_sections.hpp"

#include <fmt/core.h>

#include "qv_sdk/manners.hpp"

namespace qv_core::settings {
namespace {

namespace transfer = qv_sdk::transfer;
using qv_sdk::SettingField;
using qv_sdk::SettingSection;
using qv_sdk::text::Json;
using qv_sdk::text::JsonArray;
using qv_sdk::text::JsonObject;
using enum qv_sdk::SettingType;
using enum qv_sdk::SettingLevel;
using enum qv_sdk::SettingApply;

constexpr auto LANGUAGES = std::to_array<std::string_view>(
    {"en", "de", "es", "fr", "it", "ja", "ko", "pl", "pt", "zh", "zh-hant", "uk", "ru"});

// A limit that isn't given stays null, and `validate` then doesn't limit the value on that side. A
// single number in the braces, as for `SILENCE_TIMEOUT`, is the minimum.
struct Bounds {
  Json min{};
  Json max{};
};

/// Declares a field. The interface has the translations of its label and help.
SettingField field(std::string_view id, qv_sdk::SettingType type, Json default_value, qv_sdk::SettingLevel level,
                   qv_sdk::SettingApply apply, Bounds bounds = {}) {
  // The id "retry_factor" gives the label key "settings.retry_factor.label". Changing an id
  // therefore also changes the keys under which its translations are looked up.
  return {.id = std::string(id),
          .type = type,
          .default_value = std::move(default_value),
          .label = fmt::format("settings.{}.label", id),
          .help = fmt::format("settings.{}.help", id),
          .min = std::move(bounds.min),
          .max = std::move(bounds.max),
          .level = level,
          .apply = apply};
}

// For fields without a help text. `field` sets the key for every id, so it has to be taken away
// again afterwards.
SettingField without_help(SettingField field) {
  field.help.reset();
  return field;
}

SettingField language() {
  // The function needs its namespace here, because the new variable has the same name and already
  // hides it in its own initializer.
  SettingField field = settings::field(LANGUAGE, CHOICE, "", BASIC, LIVE);
  field.options = qv_sdk::text::array_of(LANGUAGES, [](std::string_view tag) { return JsonObject{{"value", tag}}; });
  return field;
}

SettingSection section(std::string id, std::vector<SettingField> fields) {
  // The label has to be made before the id is moved into the section.
  std::string label = "settings." + id;
  return {.id = std::move(id), .label = std::move(label), .fields = std::move(fields)};
}

}  // namespace

const std::vector<SettingSection>& core_sections() {
  // Built at the first call and kept until the program ends, so callers may hold on to the
  // reference. `DOWNLOADS_DIR` has null as its default, so `is_default` is false for whatever
  // folder is chosen. Limits are inclusive: for `PORT`, 1 and 65535 pass, while 0 and 65536 are
  // refused.
  static const std::vector<SettingSection> sections{
      section("general",
              {
                  language(),
                  field(DOWNLOADS_DIR, DIR, nullptr, BASIC, LIVE),
                  field(PROJECT_SUBFOLDERS, BOOLEAN, true, BASIC, LIVE),
                  field("open_in_program", BOOLEAN, true, BASIC, LIVE),
                  field("ask_before_delete", BOOLEAN, true, BASIC, LIVE),
                  field(PORT, INTEGER, 8765, ADVANCED, RESTART, {1, 65535}),
                  field(TRASH_LIMIT, INTEGER, DEFAULT_TRASH_LIMIT, BASIC, LIVE, {0, 1000}),
                  field(UPDATE_CHECK, BOOLEAN, true, BASIC, LIVE),
                  field(ENGINE_UPDATE, BOOLEAN, true, BASIC, LIVE),
                  field(FFMPEG_PATH, FILE, "", ADVANCED, LIVE),
              }),
      section("downloads",
              {
                  field(MAX_DOWNLOADS, INTEGER, DEFAULT_MAX_DOWNLOADS, BASIC, LIVE, {1, 100}),
                  field("retry_attempts", INTEGER, transfer::DEFAULT_ATTEMPTS, BASIC, LIVE, {1, 20}),
                  field("retry_max_delay", NUMBER, transfer::DEFAULT_MAX_DELAY, BASIC, LIVE, {1.0}),
                  without_help(field("retry_base_delay", NUMBER, transfer::DEFAULT_BASE_DELAY, ADVANCED, LIVE, {0})),
                  without_help(field("retry_factor", NUMBER, transfer::DEFAULT_FACTOR, ADVANCED, LIVE, {1.0})),
                  field("retry_jitter", NUMBER, transfer::DEFAULT_JITTER, ADVANCED, LIVE, {0, 1.0}),
                  field("host_connections", INTEGER, qv_sdk::DEFAULT_HOST_CONNECTIONS, ADVANCED, LIVE, {1, 32}),
              }),
      section("runs",
              {
                  field(MAX_RUNS, INTEGER, DEFAULT_MAX_RUNS, BASIC, NEXT_RUN, {1, 10}),
                  field(SILENCE_TIMEOUT, NUMBER, DEFAULT_SILENCE_TIMEOUT, ADVANCED, NEXT_RUN, {10.0}),
              }),
      section("journal", {field(JOURNAL_LIMIT, INTEGER, DEFAULT_JOURNAL_LIMIT, BASIC, NEXT_RUN, {100})}),
  };
  return sections;
}

transfer::DownloadSettings download_settings_from(const JsonObject& values) {
  transfer::DownloadSettings settings;
  // A reference into `settings`, so the assignments below fill the object that is returned. Each
  // falls back to the policy's own value if the stored one gives no number.
  transfer::RetryPolicy& retry = settings.retry;
  retry.attempts = to_integer(values["retry_attempts"]).value_or(retry.attempts);
  retry.base_delay = values["retry_base_delay"].number().value_or(retry.base_delay);
  retry.factor = values["retry_factor"].number().value_or(retry.factor);
  retry.max_delay = values["retry_max_delay"].number().value_or(retry.max_delay);
  retry.jitter = values["retry_jitter"].number().value_or(retry.jitter);
  // Comes last, so that it sees the final mix of stored values and the policy's own.
  settings.check();
  return settings;
}

}  // namespace qv_core::settings
