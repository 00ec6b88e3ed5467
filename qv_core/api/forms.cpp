/*
 * Turns settings sections and menus of offers into JSON, and translates their captions on the way.
 * A section goes down through its fields to their options, rule subjects and wizard ticks, and
 * each level builds its own object. Text passes through `resolved`, which may find nothing, or
 * through `caption`, which then shows the id instead. The translations and the stored secrets are
 * handed down by reference, and nothing is kept between calls.
 */
#include "qv_core/api/forms.hpp"

#include "qv_sdk/metrics.hpp"

namespace qv_core::api {
namespace {

using qv_sdk::text::array_of;
using qv_sdk::text::Json;
using qv_sdk::text::JsonObject;

// There are three outcomes: no key gives no text, a key without tables comes back unchanged, and a
// key with tables gives what the lookup finds for the locale. In the second case the view still
// points at the caller's characters, so they must outlive the result.
std::optional<std::string_view> resolved(std::optional<std::string_view> key, const Translations& words) {
  return key && words.tables != nullptr ? resolve(*words.tables, *key, words.locale) : key;
}

// The id stands in when there is no key, no translation or an empty one, so a control doesn't end
// up without a name. A field with the id "quality" and no label is captioned "quality". The result
// may be a view of `id`, which must therefore outlive it.
std::string_view caption(std::optional<std::string_view> key, std::string_view id, const Translations& words) {
  const std::string_view found = resolved(key, words).value_or("");
  return found.empty() ? id : found;
}

/// An option is the author's own object, so its other members are sent unchanged.
Json resolved_option(Json option, const Translations& words) {
  // `option` is a copy, so the author's object in the schema stays as it was. A label that is
  // missing or isn't text is left alone.
  if (const auto* const key = option["label"].get_if<std::string>()) {
    if (const auto label = resolved(*key, words)) {
      // A text was found under "label", so the option is an object and this pointer isn't null.
      option.get_if<JsonObject>()->set("label", *label);
    }
  }
  return option;
}

Json resolved_options(const auto& options, const Translations& words) {
  return array_of(options, [&](const Json& option) { return resolved_option(option, words); });
}

// The parts bring their own labels, but an operator has none in the schema, so its label is looked
// up under a key made from its code. The subject's options are treated like those of a field.
JsonObject resolved_subject(const qv_sdk::RuleSubject& subject, const Translations& words) {
  const auto part_dict = [&](const qv_sdk::RulePart& part) {
    return JsonObject{{"id", part.id}, {"label", caption(part.label, part.id, words)}, {"named", part.named}};
  };
  const auto op_dict = [&](qv_sdk::RuleOp op) {
    // The code is used three times: as the id, as the end of the key, and as the caption if that
    // key has no translation. A code "is" would be looked up as "rule.op.is".
    const std::string code(qv_sdk::text::text_of(op));
    return JsonObject{{"id", code}, {"label", caption("rule.op." + code, code, words)}};
  };
  return {
      {"id", subject.id},
      {"label", caption(subject.label, subject.id, words)},
      {"value", subject.value},
      {"parts", array_of(subject.parts, part_dict)},
      {"ops", array_of(subject.ops, op_dict)},
      {"options", resolved_options(subject.options, words)},
  };
}

// Gives null for a field without a wizard entry, so the member "wizard" is present in either case.
Json tick_dict(const qv_sdk::SettingField& field, const Translations& words) {
  if (!field.wizard) {
    return nullptr;
  }
  // These names are bound by position, not by name. If the members of the wizard entry were
  // reordered, label and help could be swapped without an error from the compiler.
  const auto& [label, help, means] = *field.wizard;
  // The tick has no id of its own, so its label falls back to the id of the field. A missing help
  // text stays null, because nothing needs to be shown for it.
  return JsonObject{{"label", caption(label, field.id, words)}, {"help", resolved(help, words)}, {"means", means}};
}

// Builds the same members for every type of field, with null or an empty list where one doesn't
// apply. The exception is "filled", which is added only for a secret that is stored. `secrets` is
// looked up by field id, so its keys must be the ids of the fields.
JsonObject field_dict(const qv_sdk::SettingField& field, const Translations& words, const JsonObject& secrets) {
  JsonObject form{
      {"id", field.id},
      {"type", field.type},
      // The default of a secret field may be what the person has just typed.
      {"default", field.is_secret() ? Json() : field.default_value},
      {"label", caption(field.label, field.id, words)},
      {"help", resolved(field.help, words)},
      {"options", resolved_options(field.options, words)},
      {"computed", field.computed},
      {"subjects", array_of(field.subjects, [&](const auto& subject) { return resolved_subject(subject, words); })},
      {"modes", array_of(field.modes)},
      {"deny_label", resolved(field.deny_label, words)},
      {"allow_label", resolved(field.allow_label, words)},
      {"min", field.min.number()},
      {"max", field.max.number()},
      {"pattern", field.pattern},
      {"required", field.required},
      {"link", field.link},
      {"level", field.level},
      {"apply", field.apply},
      {"secret", field.is_secret()},
      {"visible_when", field.visible_when ? field.visible_when->to_dict() : Json()},
      {"wizard", tick_dict(field, words)},
      {"measures", field.measures},
      {"unit", field.measures ? qv_sdk::unit_of(*field.measures) : std::nullopt},
  };
  // The stored value is only tested here and never copied into the form. Checking `is_secret`
  // first means that an ordinary field whose id happens to be in `secrets` isn't marked.
  if (field.is_secret() && is_true(secrets[field.id])) {
    form.set("filled", true);
  }
  return form;
}

}  // namespace

// The section's own label becomes null without a translation, whereas its fields fall back to
// their ids. Only the fields need `secrets`, which is passed through to them.
JsonObject section_dict(const qv_sdk::SettingSection& section, const Translations& words, const JsonObject& secrets) {
  return {
      {"id", section.id},
      {"label", resolved(section.label, words)},
      {"help", resolved(section.help, words)},
      {"wizard", section.wizard},
      {"fields", array_of(section.fields, [&](const auto& field) { return field_dict(field, words, secrets); })},
  };
}

// "section" and "field" say which control the offers belong to. An offer without a translated
// label gets null here, not its id, so the receiver must be ready for that.
JsonObject menu_dict(const qv_sdk::Menu& menu, const Translations& words) {
  const auto candidate_dict = [&](const qv_sdk::Offer& offer) {
    return JsonObject{{"id", offer.id}, {"label", resolved(offer.label, words)}, {"help", resolved(offer.help, words)}};
  };
  return {{"section", menu.section}, {"field", menu.field}, {"options", array_of(menu.options, candidate_dict)}};
}

}  // namespace qv_core::api
