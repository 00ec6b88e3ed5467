/*
 * Parses the vocabulary of a "rules" field: what its rules may be about, and which modes its list
 * may have. Subjects are read one by one against a shared set of ids, and each brings its own
 * operators and, where given, parts and options. The location passed in stands for the field, so
 * messages here begin with a colon or a blank and read on from it.
 */
#include "qv_sdk/manifest/rules.hpp"

#include <fmt/ranges.h>

#include <set>

#include "qv_sdk/manifest/reading.hpp"
#include "qv_sdk/text/quote.hpp"

namespace qv_sdk::reading {
namespace {

using text::quote;

/// Returns the members of an enumeration with these texts. Refuses unknown ones, and names all of them, so that an
/// author can fix them at once.
template <text::Enumeration E>
std::vector<E> enumerators(const JsonArray& list, const Location& location) {
  std::vector<E> known;
  std::vector<std::string> unknown;
  for (const Json& entry : list) {
    if (const auto member = enumerator<E>(entry)) {
      known.push_back(*member);
    } else {
      unknown.push_back(to_text(entry));
    }
  }
  // Comes after the loop, to collect all unknown texts: "eq", "near" and "like" give " near, like"
  // after the words in `location`.
  if (!unknown.empty()) {
    location.refuse(" {}", fmt::to_string(fmt::join(unknown, ", ")));
  }
  return known;
}

std::vector<RulePart> parts(const Json& raw, const std::string& subject, const Location& field) {
  if (raw.is_null()) {
    return {};
  }
  if (!raw.is<JsonArray>()) {
    field.refuse(": parts of {} must be a list", quote(subject));
  }
  std::vector<RulePart> result;
  for (const Json& entry : raw.as<JsonArray>()) {
    result.push_back({.id = required_text(entry["id"], field, ": a part of {} with no id", quote(subject)),
                      .label = text_or_none(entry["label"]),
                      .named = is_true(entry["named"])});
  }
  return result;
}

RuleSubject subject(const Json& entry, const Location& field, std::set<std::string>& seen) {
  if (!entry.is<JsonObject>()) {
    field.refuse(": each subject must be an object");
  }
  const std::string id = required_text(entry["id"], field, ": a subject with no id");
  const Location location = field.at(": subject {}", quote(id));
  // The id was trimmed, so "host" and " host " count as the same subject.
  if (!seen.insert(id).second) {
    location.refuse(" declared twice");
  }
  // A missing kind means text, but an explicit null is refused below, as it names no kind.
  const Json kind = member_or(entry, "value", RuleValue::TEXT);
  const auto value = enumerator<RuleValue>(kind);
  if (!value) {
    location.refuse(" has unknown value kind {}", repr(kind));
  }
  if (!is_non_empty_list(entry["ops"])) {
    location.refuse(" offers no operators");
  }
  auto ops = enumerators<RuleOp>(entry["ops"].as<JsonArray>(), location.at(" names operators nothing can draw:"));
  // Other kinds may leave the options out, since their values aren't picked from a list.
  if (value == RuleValue::CHOICE && !is_non_empty_list(entry["options"])) {
    location.refuse(" picks from a list and offers none");
  }
  return {.id = id,
          .label = text_or_none(entry["label"]),
          .value = *value,
          .parts = parts(entry["parts"], id, field),
          .ops = std::move(ops),
          .options = objects_in(entry["options"])};
}

}  // namespace

std::vector<RuleSubject> subjects(const Json& raw, const Location& field) {
  // Null gives an empty result while an empty list is refused, so a caller gets no subjects only
  // if the member was missing or null.
  if (raw.is_null()) {
    return {};
  }
  if (!is_non_empty_list(raw)) {
    field.refuse(": subjects must be a non-empty list");
  }
  std::vector<RuleSubject> result;
  // Lives for one call, so two fields may use the same subject id.
  std::set<std::string> seen;
  for (const Json& entry : raw.as<JsonArray>()) {
    result.push_back(subject(entry, field, seen));
  }
  return result;
}

std::vector<RuleMode> modes(const Json& raw, const Location& field) {
  if (raw.is_null()) {
    return {RuleMode::ALL_BUT_LISTED, RuleMode::ONLY_LISTED};
  }
  if (!is_non_empty_list(raw)) {
    field.refuse(": modes must be a non-empty list");
  }
  return enumerators<RuleMode>(raw.as<JsonArray>(), field.at(": unknown modes"));
}

}  // namespace qv_sdk::reading
