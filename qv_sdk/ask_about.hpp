#pragma once

#include <optional>
#include <string>
#include <vector>

#include "qv_sdk/i18n.hpp"
#include "qv_sdk/manifest/schema.hpp"

/// What a plug-in wants to ask a person about one address, and how that travels to the core. Captions stay keys on the
/// way: a person may change their language after the question, which isn't asked again.
namespace qv_sdk {

struct Offer {
  std::string id;  ///< what the menu's field is set to when this one is picked
  std::string label{};
  std::string help{};

  text::JsonObject to_dict() const;
  bool operator==(const Offer&) const = default;
};

/// Candidates to pick from before there is a form, and the field that takes the pick as it would any other answer.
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

  /// Its members are read back by `parse_sections`, `read_tables` and `read_menu`. Nothing is checked here.
  text::JsonObject to_dict() const;
  bool operator==(const AskAbout&) const = default;
};

/// Nothing for a menu that is malformed or has no usable candidate: a person is waiting, and that costs them one
/// question rather than the screen.
std::optional<Menu> read_menu(const text::Json& raw);

/// As a manifest has them. A field's `level`, `apply`, `wizard`, `measures` and `remember` don't travel.
text::JsonObject dump_section(const SettingSection& section);
text::JsonObject dump_field(const SettingField& field);
text::JsonObject dump_subject(const RuleSubject& subject);

}  // namespace qv_sdk
