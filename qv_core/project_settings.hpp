#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <utility>

#include "qv_core/remembered.hpp"
#include "qv_core/settings/values.hpp"
#include "qv_core/storage/database.hpp"

namespace qv_core {

/// A project's settings as the disk has them: secrets sealed, and no defaults among them.
struct StoredSettings {
  qv_sdk::text::JsonObject settings{};
  qv_sdk::text::JsonObject sections{};  ///< an object for each
};

/// What a person has set for a plug-in in a project. It is kept for each pair of the two, so a plug-in that is chosen
/// again finds its own. The defaults that a plug-in declares are never stored, and what it can no longer hold is only
/// left out when it is read: both change with the plug-in, and the person's answer outlasts that.
class ProjectSettings {
 public:
  ProjectSettings(storage::Database& core_db, qv_sdk::Sealer& sealer, const RememberedAnswers& answers, Schemas schemas)
      : db_(core_db), sealer_(sealer), answers_(answers), schemas_(std::move(schemas)) {}

  /// For any number of projects, with one look at what each plug-in declares.
  class Reading;

  /// What goes to the disk for a new project.
  StoredSettings sealed(std::string_view plugin_id, const qv_sdk::text::JsonObject& settings,
                        const qv_sdk::text::JsonObject& sections) const;
  /// What lies there.
  StoredSettings stored(std::string_view project_id, std::string_view plugin_id) const;

  /// The answers about the address, by section.
  std::map<std::string, settings::Values> answers(std::string_view project_id, const std::string& plugin_id) const;

  /// With those secrets sealed that were stored before anybody knew that they are some.
  StoredSettings resealed(std::string_view plugin_id, const StoredSettings& stored) const;

  /// Sections that aren't named stay as they are.
  void write(std::string_view project_id, std::string_view plugin_id, const StoredSettings& settings);

  /// Replaces the settings, if there are any, and each section that is named. What a form couldn't send back stays: the
  /// secrets that it lacks, and what its fields can't hold today. A setting that is sent as it was shown isn't changed,
  /// and so never becomes a copy of today's default.
  void replace(std::string_view project_id, std::string_view plugin_id,
               const std::optional<qv_sdk::text::JsonObject>& settings,
               const std::optional<qv_sdk::text::JsonObject>& sections);

 private:
  qv_sdk::text::JsonObject replaced_settings(std::string_view plugin_id, const qv_sdk::text::JsonObject& stored,
                                             const qv_sdk::text::JsonObject& sent) const;

  storage::Database& db_;
  qv_sdk::Sealer& sealer_;
  const RememberedAnswers& answers_;
  Schemas schemas_;
};

class ProjectSettings::Reading {
 public:
  explicit Reading(const ProjectSettings& all) : all_(all) {}

  /// The plug-in's defaults of today, with what is `stored` over them.
  settings::Values settings(const std::string& plugin_id, qv_sdk::text::JsonObject stored);
  settings::Values section(const std::string& plugin_id, const std::string& section_id,
                           qv_sdk::text::JsonObject stored);

 private:
  struct Form {
    std::unordered_map<std::string, qv_sdk::SettingField> fields;
    settings::Secrecy secrecy;
    settings::Values defaults;
  };

  const Form& form_of(const std::string& plugin_id);

  const ProjectSettings& all_;
  std::unordered_map<std::string, Form> forms_;
  std::map<std::pair<std::string, std::string>, settings::Secrecy> sections_;
};

}  // namespace qv_core
