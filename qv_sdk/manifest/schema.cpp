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

bool has_member(const Json& value, std::string_view name) {
  return value.is<JsonObject>() && value.as<JsonObject>().contains(name);
}

/// Refuses a missing label: a form would show a person the key under which the value is stored.
std::string label(const Json& entry, const Location& owner) {
  return trimmed(entry["label"], owner, " needs a non-empty label");
}

/// Returns the bound, or `std::nullopt` if it isn't a finite number: no browser could read another.
std::optional<double> optional_number(const Json& value) {
  const auto number = value.number();
  return number && std::isfinite(*number) ? number : std::nullopt;
}

SettingType setting_type(const Json& value, const Location& field) {
  const auto type = word<SettingType>(value);
  if (!type) {
    field.refuse(" has unknown type {}", repr(value));
  }
  return *type;
}

JsonArray options(const Json& value, const SettingField& read, const Location& field, const Location& file) {
  JsonArray listed = value.is<JsonArray>() ? value.as<JsonArray>() : JsonArray();
  if (picks_from_options(read.type)) {
    if (listed.empty()) {
      field.refuse(" of type {} needs options", text_of(read.type));
    }
    if (!std::ranges::all_of(listed, [](const Json& option) { return has_member(option, "value"); })) {
      file.refuse("options of {} must be objects with a 'value'", quote(read.id));
    }
  }
  return listed;
}

std::optional<std::string> link(const Json& value, const Location& field) {
  auto address = as_written(value);
  if (!value.is_null() && !(address && (address->starts_with("http://") || address->starts_with("https://")))) {
    field.refuse(" has a link that is not an http address");
  }
  return address;
}

std::optional<std::string> measures(const Json& value, SettingType type, const Location& field) {
  if (value.is_null()) {
    return std::nullopt;
  }
  auto metric = as_written(value);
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
  if (!has_member(value, "field") || !has_member(value, "equals")) {
    field.refuse(R"(: visible_when must be {{"field": <id>, "equals": <value>}})");
  }
  std::string named = trimmed(value["field"], field, ": visible_when.field must be an id");
  if (named == id) {
    field.refuse(": visible_when points at itself");
  }
  return VisibleWhen{std::move(named), value["equals"]};
}

std::optional<WizardTick> wizard_tick(const Json& raw, const SettingField& read, Basket basket, const Location& field) {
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
  if (picks_from_options(read.type) && std::ranges::none_of(read.options, is_meant)) {
    tick.refuse(" means {}, which is not one of its options", repr(means));
  }
  return WizardTick{label(raw, tick), as_written(raw["help"]), means};
}

/// Parses one basket. No two of its sections may have the same id, and no two of its fields.
class BasketReader {
 public:
  BasketReader(Where where, Basket basket) : file_(where), basket_(basket) {}

  std::vector<SettingSection> read(Json value) {
    auto all = entries(expanded(std::move(value)), text_of(basket_), file_,
                       [this](const Json& entry, const Location& /*file*/) { return section(entry); });
    check_conditions(all);
    return all;
  }

 private:
  Location place_of(std::string_view kind, std::string_view id) const {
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
    SettingSection read{.id = trimmed(entry["id"], file_, "{} section needs a non-empty id", text_of(basket_))};
    const Location place = place_of("section", read.id);
    if (!section_ids_.insert(read.id).second) {
      place.refuse(" declared twice");
    }
    read.label = label(entry, place);
    read.help = as_written(entry["help"]);
    read.wizard = boolean(member_or(entry, "wizard", false), ": wizard", place);
    if (read.wizard && basket_ != Basket::PROJECT) {
      place.refuse(" cannot ask for the wizard");
    }
    if (!is_filled_list(entry["fields"])) {
      place.refuse(" needs a non-empty fields list");
    }
    read.fields.reserve(entry["fields"].as<JsonArray>().size());
    for (const Json& member : entry["fields"].as<JsonArray>()) {
      if (!member.is<JsonObject>()) {
        file_.refuse("each field of {} section {} must be an object", text_of(basket_), quote(read.id));
      }
      read.fields.push_back(field(member, place));
    }
    return read;
  }

  /// The order of these checks decides which of several faults an author is told about.
  SettingField field(const Json& entry, const Location& section) {
    SettingField read{.id = trimmed(entry["id"], section, " has a field with no id")};
    const Location place = place_of("field", read.id);
    if (!field_ids_.insert(read.id).second) {
      place.refuse(" declared twice");
    }
    read.type = setting_type(entry["type"], place);
    read.options = options(entry["options"], read, place, file_);
    if (read.type == SettingType::RULES) {
      read.subjects = subjects(entry["subjects"], place);
      if (read.subjects.empty()) {
        place.refuse(" of type rules needs subjects");
      }
      read.modes = modes(entry["modes"], place);
    }
    read.link = link(entry["link"], place);
    read.measures = measures(entry["measures"], read.type, place);
    read.remember = remember(entry, basket_, place);
    read.default_value = entry["default"];
    read.label = label(entry, place);
    read.help = as_written(entry["help"]);
    read.computed = flag(entry["computed"], ": computed", place);
    read.deny_label = as_written(entry["deny_label"]);
    read.allow_label = as_written(entry["allow_label"]);
    read.min = optional_number(entry["min"]);
    read.max = optional_number(entry["max"]);
    read.pattern = as_written(entry["pattern"]);
    read.required = flag(entry["required"], ": required", place);
    read.visible_when = visible_when(entry["visible_when"], read.id, place);
    if (basket_ == Basket::GLOBAL) {  // no default: it might show an internal setting, or hide a needed one
      read.level = required_word<SettingLevel>(entry["level"], place.at(" must declare level as"));
      read.apply = required_word<SettingApply>(entry["apply"], place.at(" must declare apply as"));
    }
    read.wizard = wizard_tick(entry["wizard"], read, basket_, place);
    return read;
  }

  /// Must come last, since a condition may name a later field. One that names no field would silently hide its own.
  void check_conditions(const std::vector<SettingSection>& all) const {
    for (const SettingSection& section : all) {
      for (const SettingField& field : section.fields) {
        if (field.visible_when && !field_ids_.contains(field.visible_when->field)) {
          place_of("field", field.id)
              .refuse(": visible_when names {}, which no field declares", quote(field.visible_when->field));
        }
      }
    }
  }

  Location file_;
  Basket basket_;
  std::set<std::string> section_ids_;
  std::set<std::string> field_ids_;
};

}  // namespace

std::vector<SettingSection> parse_sections(Json value, Where where, Basket basket) {
  return BasketReader(where, basket).read(std::move(value));
}

std::vector<SettingField> flat(std::span<const SettingSection> sections) {
  std::vector<SettingField> fields;
  for (const SettingSection& section : sections) {
    fields.insert(fields.end(), section.fields.begin(), section.fields.end());
  }
  return fields;
}

}  // namespace qv_sdk
