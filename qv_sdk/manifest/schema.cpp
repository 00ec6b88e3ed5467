/*
 * Parses one basket of a manifest's settings into sections and fields, and refuses it at the first
 * fault. parse_sections creates a BasketReader, which expands the JSON, reads the sections with
 * their fields in order, and then checks the conditions between fields. Free functions parse
 * single members of a field; some need others parsed before them, so the order inside the reader
 * matters. The reader collects ids as it goes, which makes it good for a single basket.
 */
#include "qv_sdk/manifest/schema.hpp"

#include <fmt/ranges.h>

#include <cmath>
#include <set>

#include "qv_sdk/manifest/reading.hpp"
#include "qv_sdk/metrics.hpp"
#include "qv_sdk/sections.hpp"
#include "qv_sdk/text/quote.hpp"

namespace qv_sdk {
namespace {

using namespace reading;
using text::quote;
using text::text_of;

bool picks_from_options(SettingType type) { return type == SettingType::CHOICE || type == SettingType::MULTI; }

// True for a member that is null, unlike a test of value[name] for null. A value that isn't an
// object has no members, so it gives false.
bool has_member(const Json& value, std::string_view name) {
  return value.is<JsonObject>() && value.as<JsonObject>().contains(name);
}

/// Refuses a missing label: a form would show a person the key under which the value is stored.
std::string label(const Json& entry, const Location& owner) {
  return required_text(entry["label"], owner, " needs a non-empty label");
}

/// Returns the bound, or `std::nullopt` if it isn't a finite number: no browser could read another.
std::optional<double> optional_number(const Json& value) {
  const auto number = value.number();
  return number && std::isfinite(*number) ? number : std::nullopt;
}

SettingType setting_type(const Json& value, const Location& field) {
  const auto type = enumerator<SettingType>(value);
  if (!type) {
    field.refuse(" has unknown type {}", repr(value));
  }
  return *type;
}

// A value that isn't a list reads as an empty one. That is a fault for a type that picks from
// options; other types keep their list without a check of its entries. `setting` must have its id
// and type already.
JsonArray options(const Json& value, const SettingField& setting, const Location& field, const Location& file) {
  JsonArray options_list = value.is<JsonArray>() ? value.as<JsonArray>() : JsonArray();
  if (picks_from_options(setting.type)) {
    if (options_list.empty()) {
      field.refuse(" of type {} needs options", text_of(setting.type));
    }
    if (!std::ranges::all_of(options_list, [](const Json& option) { return has_member(option, "value"); })) {
      file.refuse("options of {} must be objects with a 'value'", quote(setting.id));
    }
  }
  return options_list;
}

std::optional<std::string> link(const Json& value, const Location& field) {
  auto address = text_or_none(value);
  // Null means no link, but a number is refused: text_or_none gives std::nullopt for it, and so
  // the address test fails. The text isn't trimmed, and the scheme must be in lower case.
  if (!value.is_null() && !(address && (address->starts_with("http://") || address->starts_with("https://")))) {
    field.refuse(" has a link that is not an http address");
  }
  return address;
}

std::optional<std::string> measures(const Json& value, SettingType type, const Location& field) {
  if (value.is_null()) {
    return std::nullopt;
  }
  auto metric = text_or_none(value);
  if (!metric || !unit_of(*metric)) {
    std::set<std::string_view> names;
    std::ranges::transform(METRICS, std::inserter(names, names.end()), &Metric::name);
    field.refuse(" measures {}, which is not a metric; expected one of {}", repr(value),
                 fmt::to_string(fmt::join(names, ", ")));
  }
  if (std::ranges::count(MEASURABLE, type) == 0) {
    field.refuse(" is of type {} and cannot measure anything", text_of(type));
  }
  return metric;
}

bool remember(const Json& entry, Basket basket, const Location& field) {
  // Tests for the key, not its value: a global setting may not even say false, and a null in a
  // project setting is refused by `boolean`.
  if (!has_member(entry, "remember")) {
    return true;
  }
  if (basket == Basket::GLOBAL) {
    field.refuse(": remember belongs to project settings");
  }
  return boolean(entry["remember"], ": remember", field);
}

std::optional<VisibleWhen> visible_when(const Json& value, std::string_view id, const Location& field) {
  if (value.is_null()) {
    return std::nullopt;
  }
  // Null is a valid value for "equals", so the key's presence is what counts. Whether the named
  // field exists is left to check_conditions.
  if (!has_member(value, "field") || !has_member(value, "equals")) {
    field.refuse(R"(: visible_when must be {{"field": <id>, "equals": <value>}})");
  }
  std::string field_id = required_text(value["field"], field, ": visible_when.field must be an id");
  if (field_id == id) {
    field.refuse(": visible_when points at itself");
  }
  return VisibleWhen{std::move(field_id), value["equals"]};
}

std::optional<WizardTick> wizard_tick(const Json& raw, const SettingField& setting, Basket basket,
                                      const Location& field) {
  if (raw.is_null()) {
    return std::nullopt;
  }
  if (basket == Basket::GLOBAL) {
    field.refuse(" cannot ask for the wizard");
  }
  const Location tick = field.at(": wizard");
  if (!raw.is<JsonObject>()) {
    tick.refuse(" must be an object");
  }
  if (!has_member(raw, "means")) {
    tick.refuse(" needs a 'means'");
  }
  const Json& means = raw["means"];
  const auto is_meant = [&](const Json& option) { return equal_by_value(option["value"], means); };
  // Needs the options parsed first. With options valued "a" and "b", a tick that means "c" is
  // refused; a type that doesn't pick from options takes any value.
  if (picks_from_options(setting.type) && std::ranges::none_of(setting.options, is_meant)) {
    tick.refuse(" means {}, which is not one of its options", repr(means));
  }
  return WizardTick{label(raw, tick), text_or_none(raw["help"]), means};
}

/// Parses one basket. No two of its sections may have the same id, and no two of its fields.
class BasketReader {
 public:
  BasketReader(Where where, Basket basket) : file_(where), basket_(basket) {}

  std::vector<SettingSection> read(Json value) {
    auto sections = entries(expanded(std::move(value)), text_of(basket_), file_,
                            [this](const Json& entry, const Location& /*file*/) { return section(entry); });
    check_conditions(sections);
    return sections;
  }

 private:
  // Names no section, since a field's id is unique in its whole basket.
  Location location_of(std::string_view kind, std::string_view id) const {
    return file_.at("{} {} {}", text_of(basket_), kind, quote(id));
  }

  Json expanded(Json value) const {
    try {
      return sections::expanded(std::move(value));
    } catch (const sections::UnknownSection& unknown) {
      file_.refuse("{} {}", text_of(basket_), unknown.what());
    }
  }

  SettingSection section(const Json& entry) {
    SettingSection result{.id = required_text(entry["id"], file_, "{} section needs a non-empty id", text_of(basket_))};
    const Location location = location_of("section", result.id);
    if (!section_ids_.insert(result.id).second) {
      location.refuse(" declared twice");
    }
    result.label = label(entry, location);
    result.help = text_or_none(entry["help"]);
    // member_or lets null through to `boolean`, which refuses it; a missing member is false. In a
    // section this is a plain boolean, but in a field it is an object.
    result.wizard = boolean(member_or(entry, "wizard", false), ": wizard", location);
    if (result.wizard && basket_ != Basket::PROJECT) {
      location.refuse(" cannot ask for the wizard");
    }
    if (!is_non_empty_list(entry["fields"])) {
      location.refuse(" needs a non-empty fields list");
    }
    result.fields.reserve(entry["fields"].as<JsonArray>().size());
    for (const Json& member : entry["fields"].as<JsonArray>()) {
      if (!member.is<JsonObject>()) {
        file_.refuse("each field of {} section {} must be an object", text_of(basket_), quote(result.id));
      }
      result.fields.push_back(field(member, location));
    }
    return result;
  }

  /// The order of these checks decides which of several faults an author is told about.
  SettingField field(const Json& entry, const Location& section) {
    SettingField result{.id = required_text(entry["id"], section, " has a field with no id")};
    const Location location = location_of("field", result.id);
    // The set spans all sections of the basket, so a field "path" in two sections is refused on
    // its second appearance.
    if (!field_ids_.insert(result.id).second) {
      location.refuse(" declared twice");
    }
    // The type must come before options, measures and wizard_tick, which choose their checks by
    // it.
    result.type = setting_type(entry["type"], location);
    result.options = options(entry["options"], result, location, file_);
    if (result.type == SettingType::RULES) {
      result.subjects = subjects(entry["subjects"], location);
      // Reached when the member is missing or null, as `subjects` refuses an empty list itself.
      // Other types leave `subjects` and `modes` unread.
      if (result.subjects.empty()) {
        location.refuse(" of type rules needs subjects");
      }
      result.modes = modes(entry["modes"], location);
    }
    result.link = link(entry["link"], location);
    result.measures = measures(entry["measures"], result.type, location);
    result.remember = remember(entry, basket_, location);
    result.default_value = entry["default"];
    result.label = label(entry, location);
    result.help = text_or_none(entry["help"]);
    result.computed = flag(entry["computed"], ": computed", location);
    result.deny_label = text_or_none(entry["deny_label"]);
    result.allow_label = text_or_none(entry["allow_label"]);
    result.min = optional_number(entry["min"]);
    result.max = optional_number(entry["max"]);
    result.pattern = text_or_none(entry["pattern"]);
    result.required = flag(entry["required"], ": required", location);
    result.visible_when = visible_when(entry["visible_when"], result.id, location);
    if (basket_ == Basket::GLOBAL) {  // no default: it might show an internal setting, or hide a needed one
      // required_enumerator goes on from these words with " one of" and the allowed texts, so they
      // end without a blank.
      result.level = required_enumerator<SettingLevel>(entry["level"], location.at(" must declare level as"));
      result.apply = required_enumerator<SettingApply>(entry["apply"], location.at(" must declare apply as"));
    }
    result.wizard = wizard_tick(entry["wizard"], result, basket_, location);
    return result;
  }

  /// Must come last, since a condition may name a later field. One that names no field would silently hide its own.
  void check_conditions(const std::vector<SettingSection>& sections) const {
    for (const SettingSection& section : sections) {
      for (const SettingField& field : section.fields) {
        // field_ids_ holds the whole basket by now, so a condition may point to another section,
        // but not to the other basket.
        if (field.visible_when && !field_ids_.contains(field.visible_when->field)) {
          location_of("field", field.id)
              .refuse(": visible_when names {}, which no field declares", quote(field.visible_when->field));
        }
      }
    }
  }

  Location file_;
  Basket basket_;
  // Filled while reading and never cleared: a second `read` would refuse the same ids as repeated.
  std::set<std::string> section_ids_;
  std::set<std::string> field_ids_;
};

}  // namespace

std::vector<SettingSection> parse_sections(Json value, Where where, Basket basket) {
  // A new reader for each call lets the project and global baskets use the same ids.
  return BasketReader(where, basket).read(std::move(value));
}

// Copies the fields, in the order of their sections: sections with 2 and 3 fields give 5. The
// result doesn't depend on the source's lifetime.
std::vector<SettingField> fields_of(std::span<const SettingSection> sections) {
  std::vector<SettingField> fields;
  for (const SettingSection& section : sections) {
    fields.insert(fields.end(), section.fields.begin(), section.fields.end());
  }
  return fields;
}

}  // namespace qv_sdk
