#pragma once

#include <optional>
#include <string>
#include <vector>

#include "qv_sdk/i18n.hpp"
#include "qv_sdk/manifest/schema.hpp"

/// What a plug-in asks a person about one address, and its form on the way to the core. Captions are sent as i18n keys:
/// the person may change their language later, and the plug-in isn't asked again.
namespace qv_sdk {

struct Offer {
  std::string id;  ///< what the menu's field is set to when this one is picked
  std::string label{};
  std::string help{};

  text::JsonObject to_dict() const;
  bool operator==(const Offer&) const = default;
};

/// Candidates to pick from before there is a form. The pick becomes the answer to one of the form's fields.
struct Menu {
  std::string section;
  std::string field;
  std::vector<Offer> options{};

  text::JsonObject to_dict() const;
  bool operator==(const Menu&) const = default;
};

struct AskAbout {
  std::string url;
  std::vector<SettingSection> sections{};
  std::optional<Menu> menu{};
  i18n::Tables i18n{};

  /// `parse_sections`, `read_tables` and `read_menu` read the members back. Nothing is checked here.
  text::JsonObject to_dict() const;
  bool operator==(const AskAbout&) const = default;
};

/// Returns `std::nullopt` for a menu that is malformed or has no usable candidate: a person is waiting, and loses one
/// question rather than the whole screen.
std::optional<Menu> read_menu(const text::Json& raw);

/// These return the form that a manifest has. They leave out a field's `level`, `apply`, `wizard`, `measures` and
/// `remember`.
text::JsonObject dump_section(const SettingSection& section);
text::JsonObject dump_field(const SettingField& field);
text::JsonObject dump_subject(const RuleSubject& subject);

}  // namespace qv_sdk
