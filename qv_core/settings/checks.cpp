/*
 * Judges setting values against the fields that declare them. A new value goes through `validate`,
 * which builds a `Check` for that one call. It branches on the field's type and either returns the
 * value in the form to store or throws. `representable` asks less of a value that is already
 * stored, and leaves out limits and patterns. `with_full_paths` and `is_default` work on values
 * without refusing any.
 */
#include "qv_core/settings/checks.hpp"

#include <fmt/core.h>

#include <algorithm>
#include <cmath>
#include <set>

#include "qv_core/paths.hpp"
#include "qv_core/support/pattern.hpp"
#include "qv_sdk/platform/real_path.hpp"
#include "qv_sdk/text/split.hpp"
#include "qv_sdk/text/trim.hpp"
#include "qv_sdk/text/unicode.hpp"
#include "qv_sdk/text/utf8.hpp"

namespace qv_core::settings {
namespace {

namespace fs = std::filesystem;
namespace text = qv_sdk::text;
using qv_sdk::SettingField;
using qv_sdk::SettingType;
using text::Json;
using text::JsonArray;
using text::JsonObject;

JsonArray values_of(const JsonArray& options) {
  return text::array_of(options, [](const Json& option) { return option["value"]; });
}

/// Returns the option that a form means by a value, or null if there is none. A browser may send "1080" for 1080, and
/// the other way round.
Json matching_option(const JsonArray& options, const Json& value) {
  for (const Json& option : options) {
    if (to_text(option["value"]) == to_text(value)) {
      return option["value"];
    }
  }
  return nullptr;
}

// Stricter than `matching_option`, which compares the values as texts. CHOICE fields use this one
// and MULTI fields the other, both here and in `representable`, so a stored value is judged by the
// same comparison as a new one.
Json equal_option(const JsonArray& options, const Json& value) {
  const auto is_it = [&](const Json& option) { return equal_by_value(option["value"], value); };
  const auto found = std::ranges::find_if(options, is_it);
  return found == options.end() ? Json() : (*found)["value"];
}

// The switches over `SettingType` have no `default`, so that a new type doesn't compile until each of them has it.

bool is_path(SettingType type) {
  switch (type) {
    using enum SettingType;
    case DIR:
    case FILE:
      return true;
    case STRING:
    case TEXT:
    case SECRET:
    case INTEGER:
    case NUMBER:
    case BOOLEAN:
    case CHOICE:
    case MULTI:
    case CONSENT:
    case RULES:
      break;
  }
  return false;
}

/// Returns the components of a folder's path as it is written. A ".." stays, since the links on the way decide where it
/// leads.
std::vector<std::string> steps_of(std::string_view written) {
  std::vector<std::string> steps;
  // On a system with "/" as separator, "/data/./films/" gives "/", "data" and "films". The "." is
  // skipped, and so is the empty last component that a trailing separator leaves, so spellings
  // that differ only in these compare as equal.
  for (const fs::path& step : expand_home(text::to_path(text::trim(written)))) {
    if (!step.empty() && step != ".") {
      steps.push_back(qv_sdk::platform::PATHS_IGNORE_CASE ? text::lower(step.string()) : step.string());
    }
  }
  return steps;
}

/// The check of one new value.
class Check {
 public:
  // Keeps references only, so the field and the value must outlive the object.
  Check(const SettingField& field, const Json& value) : field_(field), value_(value) {}

  Json run() const {
    // Null is refused before the type is looked at, so none of the methods below has to expect it.
    if (value_.is_null()) {
      refuse("a value is required; use reset to restore the default");
    }
    switch (field_.type) {
      using enum SettingType;
      case BOOLEAN:
      case CONSENT:
        return value_.is<bool>() ? value_ : refuse("expected true or false, got {}", shown());
      case INTEGER:
      case NUMBER:
        return number();
      case MULTI:
        return multi();
      case RULES:
        return representable(field_, value_) ? value_ : refuse("expected rules, got {}", shown());
      case CHOICE:
        return choice();
      case DIR:
        return folder();
      case FILE:
        return file();
      case STRING:
      case TEXT:
      case SECRET:
        break;
    }
    return text();
  }

 private:
  // Never returns. The result type is there so that a call can stand as one branch of a
  // conditional expression. The field's id goes in front of the reason, as in "port: must be at
  // least 1, got 0".
  template <class... Values>
  [[noreturn]] Json refuse(fmt::format_string<Values...> reason, Values&&... values) const {
    throw SettingsError(field_.id + ": " + fmt::format(reason, std::forward<Values>(values)...));
  }

  std::string shown() const { return field_.is_secret() ? "***" : repr(value_); }

  Json number() const {
    // A value without a number becomes NAN, so one test refuses it together with infinities. A
    // NUMBER is returned as floating point, even if a whole number came in.
    const double real = value_.number().value_or(NAN);
    if (!std::isfinite(real)) {
      refuse("expected a number, got {}", shown());
    }
    Json normal = real;
    if (field_.type == SettingType::INTEGER) {
      if (std::trunc(real) != real) {
        refuse("expected a whole number, got {}", shown());
      }
      // An INTEGER that didn't come as floating point stays as it is. 5.0 becomes the integer 5.
      // From 2^63 on the cast would overflow, so 1e20 is written out in digits and kept as a big
      // integer.
      normal = !value_.is<double>()      ? value_
               : std::abs(real) < 0x1p63 ? Json(static_cast<std::int64_t>(real))
                                         : text::BigInteger{fmt::format("{:.0f}", real)};
    }
    // Without a minimum, the number is compared with itself and passes. The maximum below works
    // the same way. Both limits are themselves allowed.
    if (real < field_.min.number().value_or(real)) {
      refuse("must be at least {}, got {}", repr(field_.min), repr(normal));
    }
    if (real > field_.max.number().value_or(real)) {
      refuse("must be at most {}, got {}", repr(field_.max), repr(normal));
    }
    return normal;
  }

  Json multi() const {
    const auto* const elements = value_.get_if<JsonArray>();
    if (elements == nullptr) {
      refuse("expected a list of values, got {}", shown());
    }
    JsonArray chosen;
    JsonArray unknown;
    // All elements are looked at before anything is refused, so the message can name every unknown
    // one. The nulls that these leave in `chosen` don't get out, since a single unknown element
    // refuses the list.
    for (const Json& element : *elements) {
      Json option = matching_option(field_.options, element);
      if (option.is_null()) {
        unknown.emplace_back(to_text(element));
      }
      chosen.push_back(std::move(option));
    }
    if (!unknown.empty()) {
      refuse("{} is not among {}", repr(unknown), repr(values_of(field_.options)));
    }
    std::set<std::string> texts;
    // The options are compared, not what was sent. With 1080 on offer, the list "1080", 1080 has
    // become 1080 twice by now and is refused. An empty list passes.
    if (!std::ranges::all_of(chosen, [&](const Json& one) { return texts.insert(to_text(one)).second; })) {
      refuse("the same value appears twice in {}", repr(chosen));
    }
    return chosen;
  }

  Json choice() const {
    Json option = equal_option(field_.options, value_);
    if (option.is_null()) {
      // Called only for its refusal: a value that isn't text is told so, and a text that isn't
      // offered gets the list of options instead.
      expect_text();
      refuse("must be one of {}, got {}", repr(values_of(field_.options)), shown());
    }
    return option;
  }

  Json folder() const {
    const std::string& written = expect_text();
    // A blank text skips the test for a full path, but `text` still holds it against the field's
    // pattern.
    if (!text::is_blank(written) && !picked_path(written)) {
      refuse("a folder has to be a full path, got {}", shown());
    }
    return text();
  }

  Json file() const {
    const std::string& written = expect_text();
    if (text::is_blank(written)) {
      return text();
    }
    const auto path = picked_path(written);
    std::error_code unreachable;
    // With the error code, a path that can't be examined counts as no file instead of throwing a
    // filesystem error. The value is returned as it was typed, not as the path that was tested.
    return path && fs::is_regular_file(*path, unreachable) ? value_ : refuse("there is no file at {}", shown());
  }

  Json text() const {
    const std::string& written = expect_text();
    if (field_.pattern && !matches(written)) {
      refuse("{} does not match {}", shown(), *field_.pattern);
    }
    return value_;
  }

  const std::string& expect_text() const {
    const auto* const written = value_.get_if<std::string>();
    if (written == nullptr) {
      refuse("expected text, got {}", shown());
    }
    return *written;
  }

  bool matches(const std::string& written) const {
    try {
      return matches_whole(*field_.pattern, written);
    } catch (const PatternError& error) {
      // If the pattern itself can't be applied, the value is refused with the reason, so callers
      // of `validate` meet a SettingsError here too.
      refuse("cannot be checked against {}: {}", *field_.pattern, error.what());
    }
  }

  const SettingField& field_;
  const Json& value_;
};

}  // namespace

Json validate(const SettingField& field, const Json& value) { return Check(field, value).run(); }

JsonObject with_full_paths(JsonObject values, std::span<const SettingField> fields) {
  for (const SettingField& field : fields) {
    const auto* const written = is_path(field.type) ? values[field.id].get_if<std::string>() : nullptr;
    if (written != nullptr && !text::is_blank(*written)) {
      // A path that can't be made full stays as it is, and so do blank texts and values that
      // aren't text.
      if (const auto path = picked_path(*written)) {
        values.set(field.id, path->string());
      }
    }
  }
  return values;
}

bool representable(const SettingField& field, const Json& value) {
  switch (field.type) {
    using enum SettingType;
    case BOOLEAN:
    case CONSENT:
      return value.is<bool>();
    case INTEGER:
    case NUMBER:
      return value.number().has_value();
    case MULTI:
      // The type has to be tested first, since the elements are read as an array after it. An
      // empty list is representable.
      return value.is<JsonArray>() && std::ranges::all_of(value.as<JsonArray>(), [&](const Json& element) {
               return !matching_option(field.options, element).is_null();
             });
    case RULES:
      return value.is<JsonArray>() || value.is<JsonObject>();
    case CHOICE:
      return !equal_option(field.options, value).is_null();
    case STRING:
    case TEXT:
    case SECRET:
    case DIR:
    case FILE:
      break;
  }
  return value.is<std::string>();
}

bool is_default(const SettingField& field, const Json& value) {
  const auto* const written = value.get_if<std::string>();
  const auto* const default_text = field.default_value.get_if<std::string>();
  // Folders are compared by their components, so a trailing separator doesn't turn the default
  // into a value of its own. The comparison is by text alone and follows no links.
  if (field.type == SettingType::DIR && written != nullptr && default_text != nullptr && !text::is_blank(*written)) {
    return steps_of(*written) == steps_of(*default_text);
  }
  // A field whose default is null has no value that counts as the default.
  return !field.default_value.is_null() && equal_by_value(value, field.default_value);
}

}  // namespace qv_core::settings
