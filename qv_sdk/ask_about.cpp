/*
 * Turns a plug-in's question about an address into JSON, and reads its menu back.
 * `AskAbout::to_dict` works downwards: sections dump their fields, fields their subjects, and
 * subjects their parts. These four levels leave out empty members through `without_empty`, while
 * offers and menus are written with all their members.
 */
#include "qv_sdk/ask_about.hpp"

namespace qv_sdk {
namespace {

using text::array_of;
using text::Json;
using text::JsonArray;
using text::JsonMember;
using text::JsonObject;

/// Leaves out members that say nothing. The reader takes a missing member for null, and a shorter frame is easier to
/// read in a log.
JsonObject without_empty(std::vector<JsonMember> members) {
  std::erase_if(members, [](const JsonMember& member) {
    // Only null and the empty array count as empty, so false, 0 and "" are still sent. "default"
    // stays in any case: a field with a null default and null options keeps "default" and loses
    // "options".
    return member.name != "default" && (member.value.is_null() || member.value == JsonArray());
  });
  return JsonObject(std::move(members));
}

JsonObject dump_part(const RulePart& part) {
  return without_empty({{"id", part.id}, {"label", part.label}, {"named", part.named}});
}

}  // namespace

JsonObject Offer::to_dict() const { return {{"id", id}, {"label", label}, {"help", help}}; }

JsonObject Menu::to_dict() const {
  return {{"section", section}, {"field", field}, {"options", array_of(options, &Offer::to_dict)}};
}

JsonObject AskAbout::to_dict() const {
  JsonObject form{{"url", url}, {"settings_schema", array_of(sections, dump_section)}, {"i18n", i18n.to_dict()}};
  // Without a menu the member is missing altogether. `read_menu` returns `std::nullopt` for null,
  // so the reader comes to the same result.
  if (menu) {
    form.set("menu", menu->to_dict());
  }
  return form;
}

std::optional<Menu> read_menu(const Json& raw) {
  Menu menu{text_or_empty(raw["section"]), text_or_empty(raw["field"])};
  // If "options" is no array, the list stays empty and the check at the end rejects the menu.
  if (const auto* const candidates = raw["options"].get_if<JsonArray>()) {
    for (const Json& offer : *candidates) {
      // A candidate needs an id, since picking it makes that the answer. One without is skipped
      // alone: of three candidates with one faulty, two remain. A missing label or help does no
      // harm.
      if (is_true(offer["id"])) {
        menu.options.push_back({to_text(offer["id"]), text_or_empty(offer["label"]), text_or_empty(offer["help"])});
      }
    }
  }
  if (menu.section.empty() || menu.field.empty() || menu.options.empty()) {
    return std::nullopt;
  }
  return menu;
}

JsonObject dump_section(const SettingSection& section) {
  return without_empty({
      {"id", section.id},
      {"label", section.label},
      {"help", section.help},
      {"wizard", section.wizard},
      {"fields", array_of(section.fields, dump_field)},
  });
}

// The members are listed by hand, so a new one in `SettingField` isn't sent until it is added
// here. An absent `visible_when` becomes null, which `without_empty` then removes.
JsonObject dump_field(const SettingField& field) {
  return without_empty({
      {"id", field.id},
      {"type", field.type},
      {"default", field.default_value},
      {"label", field.label},
      {"help", field.help},
      {"options", field.options},
      {"computed", field.computed},
      {"subjects", array_of(field.subjects, dump_subject)},
      {"modes", array_of(field.modes)},
      {"deny_label", field.deny_label},
      {"allow_label", field.allow_label},
      {"min", field.min},
      {"max", field.max},
      {"pattern", field.pattern},
      {"required", field.required},
      {"link", field.link},
      {"visible_when", field.visible_when ? field.visible_when->to_dict() : Json()},
  });
}

// Subjects and their parts take the same way as fields, so a subject without operators has no
// "ops" member at all.
JsonObject dump_subject(const RuleSubject& subject) {
  return without_empty({
      {"id", subject.id},
      {"label", subject.label},
      {"value", subject.value},
      {"parts", array_of(subject.parts, dump_part)},
      {"ops", array_of(subject.ops)},
      {"options", array_of(subject.options)},
  });
}

}  // namespace qv_sdk
