#pragma once

#include <array>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "qv_sdk/manifest/error.hpp"
#include "qv_sdk/manifest/rules.hpp"
#include "qv_sdk/text/json.hpp"

/// The declaration of a settings form. Every label and help is an i18n key, never a ready text. These structs check
/// nothing: `parse_sections` does, before it builds one.
namespace qv_sdk {

/// Whose values a form holds: each project's, or the installation's. The texts are the keys in a manifest.
enum class Basket { PROJECT, GLOBAL };
constexpr auto texts_of(Basket) { return std::to_array<std::string_view>({"settings_schema", "global_settings"}); }

enum class SettingType { STRING, TEXT, SECRET, INTEGER, NUMBER, BOOLEAN, CHOICE, MULTI, DIR, FILE, CONSENT, RULES };
constexpr auto texts_of(SettingType) {
  return std::to_array<std::string_view>({"string", "text", "secret", "integer", "number", "boolean", "choice", "multi",
                                          "dir", "file", "consent", "rules"});
}

/// The types whose value can be a number, and so can measure something.
inline constexpr std::array MEASURABLE{SettingType::CHOICE, SettingType::INTEGER, SettingType::NUMBER,
                                       SettingType::MULTI};

enum class SettingLevel { BASIC, ADVANCED };
constexpr auto texts_of(SettingLevel) { return std::to_array<std::string_view>({"basic", "advanced"}); }

/// When a changed value takes effect.
enum class SettingApply { LIVE, NEXT_RUN, RESTART };
constexpr auto texts_of(SettingApply) { return std::to_array<std::string_view>({"live", "next_run", "restart"}); }

/// Shows a field only while another field of its basket has this value.
struct VisibleWhen {
  std::string field;
  text::Json equals;

  text::JsonObject to_dict() const { return {{"field", field}, {"equals", equals}}; }
  bool operator==(const VisibleWhen&) const = default;
};

/// Offers a field as one tick on the wizard's last page. If it is left unticked, it stores nothing.
struct WizardTick {
  std::string label;  ///< a statement about the site, which a person can judge before they know the setting
  std::optional<std::string> help{};
  text::Json means{};  ///< what the tick sets the field to

  bool operator==(const WizardTick&) const = default;
};

struct SettingField {
  std::string id;  ///< unique in its basket: a value is stored by owner and id, without a section
  SettingType type{};
  text::Json default_value{};  ///< null: unset until a person fills it in
  std::optional<std::string> label{};
  std::optional<std::string> help{};
  text::JsonArray options{};  ///< objects that have a "value" for CHOICE and MULTI; otherwise unchecked
  bool computed = false;
  std::vector<RuleMode> modes{};
  std::optional<std::string> deny_label{};
  std::optional<std::string> allow_label{};
  std::vector<RuleSubject> subjects{};
  text::Json min{};  ///< null, or a number: a message shows it as its declarer wrote it
  text::Json max{};
  std::optional<std::string> pattern{};  ///< a Python regular expression that must match the whole text
  bool required = false;
  std::optional<std::string> link{};
  std::optional<VisibleWhen> visible_when{};
  std::optional<SettingLevel> level{};  ///< set in every global field, and in no other; so is `apply`
  std::optional<SettingApply> apply{};
  std::optional<WizardTick> wizard{};
  std::optional<std::string> measures{};  ///< one of METRICS
  bool remember = true;                   ///< whether an answer may be offered to the plug-in's next project

  /// Returns whether the value is masked in forms, and never exported, logged or put in a journal. Its plug-in gets it
  /// whole.
  bool is_secret() const { return type == SettingType::SECRET; }

  bool operator==(const SettingField&) const = default;
};

/// One page of a form.
struct SettingSection {
  std::string id;
  std::optional<std::string> label{};
  std::optional<std::string> help{};
  bool wizard = false;  ///< also a page of the wizard that creates a project
  std::vector<SettingField> fields{};

  bool operator==(const SettingSection&) const = default;
};

/// Parses one basket, from a manifest or from a plug-in's answer. Both are checked alike: a laxer check for either
/// would put a field on the screen that nothing can draw or store. Null gives no sections. Throws ManifestError.
std::vector<SettingSection> parse_sections(text::Json value, Where where = "settings", Basket basket = Basket::PROJECT);

/// Returns the fields of all sections, in order.
std::vector<SettingField> fields_of(std::span<const SettingSection> sections);

}  // namespace qv_sdk
