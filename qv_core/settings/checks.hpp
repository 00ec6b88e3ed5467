#pragma once

#include <stdexcept>

#include "qv_sdk/manifest/schema.hpp"

/// Whether a value fits the field that declares it.
namespace qv_core::settings {

/// A value that doesn't fit, or a setting that nobody has declared, in words for the interface. It never quotes a
/// secret.
class SettingsError : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
};

/// The check on the way in, of all that a person can get wrong. Answers with the value to store; throws SettingsError.
/// It looks whether a file is there, and so may wait for the disk.
qv_sdk::text::Json validate(const qv_sdk::SettingField& field, const qv_sdk::text::Json& value);

/// The check on the way out, of what was accepted once: whether the field, as it is declared today, can hold it at all.
/// A number above a new limit is still a number; a choice that is no longer offered can't be shown.
bool representable(const qv_sdk::SettingField& field, const qv_sdk::text::Json& value);

/// Whether it is the declared default, which is never stored.
bool is_default(const qv_sdk::SettingField& field, const qv_sdk::text::Json& value);

}  // namespace qv_core::settings
