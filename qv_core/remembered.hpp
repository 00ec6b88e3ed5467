#pragma once

#include <functional>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "qv_core/settings/values.hpp"
#include "qv_core/storage/database.hpp"
#include "qv_sdk/ask_about.hpp"

/// Remembers what a person chose last, for their next project. All of it is a copy: it never affects a project that
/// exists. The core doesn't interpret the values.
namespace qv_core {

/// Returns the project settings that a plug-in declares today, or `std::nullopt` if it isn't installed.
using Schemas = std::function<std::optional<std::vector<qv_sdk::SettingField>>(std::string_view plugin_id)>;

/// Returns which settings are secret according to such a form.
settings::Secrecy secrecy_of(const std::optional<std::vector<qv_sdk::SettingField>>& form);

/// The last answers to what a plug-in asks about one address, by the sections of its form. They include secrets. The
/// interface is never sent a secret: it only learns that one is stored, and `fill_in` puts it into the project.
class RememberedAnswers {
 public:
  /// `asks_nothing` returns whether a plug-in is installed and has no questions about addresses.
  RememberedAnswers(storage::Database& core_db, qv_sdk::Sealer& sealer,
                    std::function<bool(std::string_view plugin_id)> asks_nothing)
      : db_(core_db), sealer_(sealer), asks_nothing_(std::move(asks_nothing)) {}

  /// Returns the answers from which the next project starts, by section. Leaves out those that are sealed only because
  /// no form has named them: they may come from another address, and would take their questions away from this one.
  std::map<std::string, settings::Values> all_for(std::string_view plugin_id) const;

  /// Returns which answers of a section are secret. Only a worker knows the form, and there is no time to ask it while
  /// a project is created. Another address may have another form. So an answer is open if a form has ever called it
  /// open, or if its last text or object is stored openly, and if no form has ever called it secret.
  settings::Secrecy secrecy_of(std::string_view plugin_id, std::string_view section_id) const {
    return section_of(plugin_id, section_id).secrecy;
  }

  /// Stores the answers, an object for each section. Answers that aren't named stay.
  void remember(std::string_view plugin_id, const qv_sdk::text::JsonObject& sections);

  /// Notes which fields of a form are secret. They stay secret, whatever a later form says. The others are open, and so
  /// is what was picked from its menu.
  void learn(std::string_view plugin_id, const qv_sdk::AskAbout& form);

  /// Returns the answers, completed with the secrets that a form couldn't send back, and without empty sections.
  qv_sdk::text::JsonObject fill_in(std::string_view plugin_id, const qv_sdk::text::JsonObject& sections) const;

 private:
  struct Section {
    qv_sdk::text::JsonObject stored{};
    settings::Secrecy secrecy{};
  };

  Section section_of(std::string_view plugin_id, std::string_view section_id) const;

  storage::Database& db_;
  qv_sdk::Sealer& sealer_;
  std::function<bool(std::string_view)> asks_nothing_;
};

/// The last choices among a plug-in's own project settings. The manifest says which of them may be remembered. Since it
/// can change, this is checked both when they are stored and when they are offered.
class RememberedSettings {
 public:
  explicit RememberedSettings(storage::Database& core_db) : db_(core_db) {}

  /// Stores the choices in `values`. One that equals the default is forgotten instead, and so follows a new default.
  void remember(std::string_view plugin_id, const std::vector<qv_sdk::SettingField>& fields,
                const qv_sdk::text::JsonObject& values);

  qv_sdk::text::JsonObject offered(std::string_view plugin_id, const std::vector<qv_sdk::SettingField>& fields) const;

 private:
  qv_sdk::text::JsonObject stored(std::string_view plugin_id) const;

  storage::Database& db_;
};

/// Returns the host under which a source's site is remembered, or `std::nullopt` if the source names none. Leaves out
/// "www.", which makes no other site to a person.
std::optional<std::string> site_host(std::string_view source);

/// All choices for the last project on a site, defaults included, so that the wizard can repeat them at one press. They
/// are sent to a browser and back, and so never contain a secret.
class DomainMemory {
 public:
  DomainMemory(storage::Database& core_db, const RememberedAnswers& answers, Schemas schemas)
      : db_(core_db), answers_(answers), schemas_(std::move(schemas)) {}

  /// Returns {"plugin_id": ..., "settings": {...}, "section_settings": {...}}, or `std::nullopt` for an unknown host.
  std::optional<qv_sdk::text::JsonObject> for_host(const std::optional<std::string>& host) const;

  /// Replaces what was remembered for the host. Does nothing without a host.
  void remember(const std::optional<std::string>& host, std::string_view plugin_id,
                const qv_sdk::text::JsonObject& settings, const qv_sdk::text::JsonObject& sections);

 private:
  /// Returns the choices without those that `rule` calls secret, in the form of `for_host`.
  qv_sdk::text::JsonObject open_choices(std::string_view plugin_id, const qv_sdk::text::JsonObject& settings,
                                        const qv_sdk::text::JsonObject& sections, settings::Secrecy::Rule rule) const;

  storage::Database& db_;
  const RememberedAnswers& answers_;
  Schemas schemas_;
};

}  // namespace qv_core
