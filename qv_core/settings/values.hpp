#pragma once

#include <set>
#include <span>
#include <string>
#include <string_view>

#include "qv_sdk/manifest/schema.hpp"
#include "qv_sdk/sealing.hpp"
#include "qv_sdk/text/json.hpp"

/// The values of settings, wherever the core stores them. Secrets are sealed on the disk. They are sent to the plug-in
/// that needs them, and nowhere else: the interface only learns that one is stored.
namespace qv_core::settings {

using Keys = std::set<std::string, std::less<>>;

/// Returns whether a value is sealed as long as no form has named it. Only a text can be entered into a secret field.
/// An object is the answer to a field of rules, or belongs to no field and may contain anything.
bool may_be_secret(const qv_sdk::text::Json& value);

/// Returns the names of the members, for many searches: a JsonObject is searched linearly. They end with `values`.
std::set<std::string_view> names_in(const qv_sdk::text::JsonObject& values [[clang::lifetimebound]]);

/// The values of settings with the secrets apart, so that no response shows one by accident.
struct Values {
  qv_sdk::text::JsonObject open{};
  qv_sdk::text::JsonObject secret{};

  /// Returns both in one object, as a worker gets them.
  qv_sdk::text::JsonObject combined() const;

  /// Adds the other values, which replace those of the same keys.
  void update(Values others);

  /// Moves the `sent` values from the secret to the open ones, except those with a key in `secret_keys`. Returns
  /// whether there were any.
  bool reveal(const qv_sdk::text::JsonObject& sent, const Keys& secret_keys);
};

/// Which settings are secret, according to their form. What is sealed stays secret until a form calls it open. While a
/// form isn't wholly known, a new text that isn't on it is sealed, because it may be a password.
struct Secrecy {
  using Rule = bool (Secrecy::*)(std::string_view key, const qv_sdk::text::Json& value) const;

  Keys secret{};
  Keys open{};
  bool is_complete = true;  ///< false if the plug-in is gone, or if its form may differ for each address

  bool is_secret(std::string_view key, const qv_sdk::text::Json& stored) const;

  /// Returns whether a new value, which isn't sealed yet, has to be.
  bool must_be_sealed(std::string_view key, const qv_sdk::text::Json& value) const;
};
Secrecy secrecy_of(std::span<const qv_sdk::SettingField> fields);

/// Returns the defaults of those fields that have one.
qv_sdk::text::JsonObject defaults_of(std::span<const qv_sdk::SettingField> fields);

/// Returns stored settings for use. Leaves out a secret that can't be opened.
Values unsealed(qv_sdk::text::JsonObject stored, const Secrecy& secrecy, qv_sdk::Sealer& sealer);

/// Returns new values in the form in which they are stored, with the secrets sealed. Throws SealingFailed.
qv_sdk::text::JsonObject sealed(const qv_sdk::text::JsonObject& sent, const Secrecy& secrecy, qv_sdk::Sealer& sealer);

/// Returns stored settings as today's form wants them stored. Secrets are sealed: they may have been stored before
/// anybody knew that they are secret. Open values are plain, so that they outlast the key. Never throws SealingFailed:
/// without the key, a value stays as it is.
qv_sdk::text::JsonObject resealed(const qv_sdk::text::JsonObject& stored, const Secrecy& secrecy,
                                  qv_sdk::Sealer& sealer);

/// Returns those of the sent values that differ from what the form has shown. A form is sent back whole, and a value
/// that nobody has touched is no change.
qv_sdk::text::JsonObject changed_values(qv_sdk::text::JsonObject sent, const qv_sdk::text::JsonObject& shown);

/// Returns the settings to store in place of all that is `stored`. A secret that is missing from `sent` stays: the
/// interface was never sent it, and so can't send it back. A secret in `sent` replaces the stored one, even if it is
/// empty. Throws SealingFailed.
qv_sdk::text::JsonObject replace_values(const qv_sdk::text::JsonObject& stored, const qv_sdk::text::JsonObject& sent,
                                        Secrecy secrecy, qv_sdk::Sealer& sealer);

}  // namespace qv_core::settings
