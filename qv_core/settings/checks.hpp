#pragma once

#include <span>
#include <stdexcept>

#include "qv_sdk/manifest/schema.hpp"

/// Checks whether a value fits the field that declares it.
namespace qv_core::settings {

/// Thrown for a value that doesn't fit its field, and for a setting that nobody has declared. `what()` is for the
/// interface, and never quotes a secret.
class SettingsError : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
};

/// Checks a new value for all that a person can get wrong. Returns the value to store, and throws SettingsError if it
/// is refused. Blocks on the disk when it looks whether a file exists.
qv_sdk::text::Json validate(const qv_sdk::SettingField& field, const qv_sdk::text::Json& value);

/// Returns the values in the form for whoever uses them: each folder or file as the full path by which `validate` has
/// judged it. What is stored, and shown to the person, stays as it was typed.
qv_sdk::text::JsonObject with_full_paths(qv_sdk::text::JsonObject values, std::span<const qv_sdk::SettingField> fields);

/// Checks a stored value, which was accepted once. Returns whether the field can still hold it, as it is declared
/// today. A number above a new limit is still a number, but a choice that is no longer offered can't be shown.
bool representable(const qv_sdk::SettingField& field, const qv_sdk::text::Json& value);

/// Returns whether the value is the declared default, which is never stored.
bool is_default(const qv_sdk::SettingField& field, const qv_sdk::text::Json& value);

}  // namespace qv_core::settings
