#pragma once

#include <set>
#include <span>
#include <string>
#include <string_view>

#include "qv_sdk/manifest/schema.hpp"
#include "qv_sdk/sealing.hpp"
#include "qv_sdk/text/json.hpp"

/// Filled-in settings, wherever the core keeps them. The values of secret fields are sealed on the disk, go to the
/// plug-in that needs them, and are never sent anywhere else: a form only learns that one is held.
namespace qv_core::settings {

using Keys = std::set<std::string, std::less<>>;

/// Settings with their secrets apart, so that no answer shows one by accident.
struct Values {
  qv_sdk::text::JsonObject open{};
  qv_sdk::text::JsonObject secret{};

  /// What a worker is told.
  qv_sdk::text::JsonObject whole() const;

  /// Lays others over these.
  void update(Values others);
};

/// Which settings are secrets, as their form says. Of a setting that isn't on the form, a sealed value is one. While
/// nobody knows the form, because none was seen yet, its plug-in is gone or its record is damaged, everything is.
struct Secrecy {
  Keys secret{};
  Keys open{};
  bool has_form = true;

  bool covers(std::string_view key, const qv_sdk::text::Json& stored) const;
};
Secrecy secrecy_of(std::span<const qv_sdk::SettingField> fields);

/// The defaults of those fields that have one.
qv_sdk::text::JsonObject defaults_of(std::span<const qv_sdk::SettingField> fields);

/// What the disk has, to be used. A secret that can't be opened isn't there.
Values opened(qv_sdk::text::JsonObject stored, const Secrecy& secrecy, qv_sdk::Sealer& sealer);

/// What goes to the disk for values that somebody has sent.
qv_sdk::text::JsonObject sealed(const qv_sdk::text::JsonObject& sent, const Secrecy& secrecy, qv_sdk::Sealer& sealer);

/// What the disk has, as the form of today wants it there: secrets sealed, which may have been stored before anybody
/// knew that they are some, and open values plain, so that they outlast the key.
qv_sdk::text::JsonObject resealed(const qv_sdk::text::JsonObject& stored, const Secrecy& secrecy,
                                  qv_sdk::Sealer& sealer);

/// Those of the values that were sent which differ from what the form has shown. A form comes back whole, and what
/// nobody has touched is no change.
qv_sdk::text::JsonObject touched(qv_sdk::text::JsonObject sent, const qv_sdk::text::JsonObject& shown);

/// What goes to the disk in the place of all that is `stored`. The secrets that are missing from `sent` stay: a form
/// was never given those, and can't send them back. A secret that is sent, be it empty, is meant.
qv_sdk::text::JsonObject replaced(const qv_sdk::text::JsonObject& stored, const qv_sdk::text::JsonObject& sent,
                                  Secrecy secrecy, qv_sdk::Sealer& sealer);

}  // namespace qv_core::settings
