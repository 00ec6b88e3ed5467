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

/// A project's settings as they are stored: secrets are sealed, and defaults aren't filled in.
struct StoredSettings {
  qv_sdk::text::JsonObject settings{};
  qv_sdk::text::JsonObject sections{};  ///< an object for each section
};

/// What a person has set for a plug-in in a project. It is stored for each pair of the two, so a plug-in that is chosen
/// again finds its own settings. The plug-in's defaults are filled in only when settings are read. A value that its
/// fields can't hold any more is left out then, but stays stored: the plug-in may change again, and the person's answer
/// outlasts that.
class ProjectSettings {
 public:
  ProjectSettings(storage::Database& core_db, qv_sdk::Sealer& sealer, const RememberedAnswers& answers, Schemas schemas)
      : db_(core_db), sealer_(sealer), answers_(answers), schemas_(std::move(schemas)) {}

  /// Reads the settings of any number of projects, and looks only once at what each plug-in declares.
  class Reader;

  /// Returns a new project's settings in the form in which they are stored.
  StoredSettings sealed(std::string_view plugin_id, const qv_sdk::text::JsonObject& settings,
                        const qv_sdk::text::JsonObject& sections) const;
  /// Returns what is stored for a project and a plug-in, in the form that `resealed` gives it.
  StoredSettings stored(std::string_view project_id, std::string_view plugin_id) const;

  /// Returns the answers about the address, by section.
  std::map<std::string, settings::Values> answers(std::string_view project_id, const std::string& plugin_id) const;

  /// Returns stored settings with their secrets sealed, even those that were stored before anybody knew that they are
  /// secret.
  StoredSettings resealed(std::string_view plugin_id, const StoredSettings& stored) const;

  /// Stores the settings. Sections that aren't named stay as they are.
  void write(std::string_view project_id, std::string_view plugin_id, const StoredSettings& settings);

  /// Replaces the settings, if they are given, and each section that is named. What a form couldn't send back stays:
  /// the secrets that it lacks, and what its fields can't hold today. A setting that is sent back as it was shown stays
  /// unchanged, so that today's default is never stored as the person's choice.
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

class ProjectSettings::Reader {
 public:
  explicit Reader(const ProjectSettings& project_settings) : project_settings_(project_settings) {}

  /// Returns the `stored` settings, with today's defaults of the plug-in where nothing is stored.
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

  const ProjectSettings& project_settings_;
  std::unordered_map<std::string, Form> forms_;
  std::map<std::pair<std::string, std::string>, settings::Secrecy> sections_;
};

}  // namespace qv_core
