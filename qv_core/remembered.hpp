#pragma once

#include <functional>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "qv_core/settings/values.hpp"
#include "qv_core/storage/database.hpp"

/// What a person chose last, from which their next project starts. All of it is a copy: it never reaches back into a
/// project that exists, and the core reads none of the values.
namespace qv_core {

/// A plug-in's project settings as it declares them today. Nothing for one that isn't installed.
using Schemas = std::function<std::optional<std::vector<qv_sdk::SettingField>>(std::string_view plugin_id)>;

/// What such a form, or its absence, says of secrets.
settings::Secrecy secrecy_of(const std::optional<std::vector<qv_sdk::SettingField>>& form);

/// The last answers to what a plug-in asks about one address, by the sections of its form. Secrets are among them, and
/// stay inside: a form only learns that one is held, and `fill_in` puts it into the project.
class RememberedAnswers {
 public:
  RememberedAnswers(storage::Database& core_db, qv_sdk::Sealer& sealer) : db_(core_db), sealer_(sealer) {}

  std::map<std::string, settings::Values> all_for(std::string_view plugin_id) const;

  /// What the section's forms have ever said: only the worker knows the form, and there is no time to ask it while a
  /// project is created. Until one was seen, every answer counts as a secret.
  settings::Secrecy secrecy_of(std::string_view plugin_id, std::string_view section_id) const;

  /// Takes in the answers, an object for each section. Whatever isn't named stays.
  void remember(std::string_view plugin_id, const qv_sdk::text::JsonObject& sections);

  /// Takes in which fields of a form are secrets. They stay that, whatever a later form says.
  void learn(std::string_view plugin_id, const std::vector<qv_sdk::SettingSection>& form);

  /// The answers with those secrets that a form couldn't send back, and without sections that are empty.
  qv_sdk::text::JsonObject fill_in(std::string_view plugin_id, const qv_sdk::text::JsonObject& sections) const;

 private:
  struct Section {
    qv_sdk::text::JsonObject stored{};
    settings::Secrecy secrecy{.has_form = false};
  };

  std::map<std::string, Section> sections_of(std::string_view plugin_id) const;
  void store(std::string_view plugin_id, std::string_view id, const Section& section);

  storage::Database& db_;
  qv_sdk::Sealer& sealer_;
};

/// The last choices among a plug-in's own project settings. A manifest can change, so it is asked twice which of them
/// may be remembered: when they are taken in, and when they are offered.
class RememberedSettings {
 public:
  explicit RememberedSettings(storage::Database& core_db) : db_(core_db) {}

  /// A choice that equals the default counts as none, and so follows a new default.
  void remember(std::string_view plugin_id, const std::vector<qv_sdk::SettingField>& fields,
                const qv_sdk::text::JsonObject& values);

  qv_sdk::text::JsonObject offered(std::string_view plugin_id, const std::vector<qv_sdk::SettingField>& fields) const;

 private:
  qv_sdk::text::JsonObject stored(std::string_view plugin_id) const;

  storage::Database& db_;
};

/// The host under which a source's site is remembered, if it names one. To a person, "www." is no other site.
std::optional<std::string> site_host(std::string_view source);

/// The whole last order for a site, defaults included, for the wizard to repeat at one press. It travels to a browser
/// and back, and so never holds a secret.
class DomainMemory {
 public:
  DomainMemory(storage::Database& core_db, const RememberedAnswers& answers, Schemas schemas)
      : db_(core_db), answers_(answers), schemas_(std::move(schemas)) {}

  /// {"plugin_id": ..., "settings": {...}, "section_settings": {...}}
  std::optional<qv_sdk::text::JsonObject> for_host(const std::optional<std::string>& host) const;

  /// Replaces what was remembered. An address without a host is no site to come back to.
  void remember(const std::optional<std::string>& host, std::string_view plugin_id,
                const qv_sdk::text::JsonObject& settings, const qv_sdk::text::JsonObject& sections);

 private:
  qv_sdk::text::JsonObject settings_without_secrets(std::string_view plugin_id,
                                                    const qv_sdk::text::JsonObject& settings) const;
  qv_sdk::text::JsonObject sections_without_secrets(std::string_view plugin_id,
                                                    const qv_sdk::text::JsonObject& sections) const;

  storage::Database& db_;
  const RememberedAnswers& answers_;
  Schemas schemas_;
};

}  // namespace qv_core
