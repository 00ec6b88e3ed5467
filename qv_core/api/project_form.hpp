#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <map>
#include <string>
#include <vector>

#include "qv_core/paths.hpp"
#include "qv_core/plugins/registry.hpp"
#include "qv_core/projects.hpp"
#include "qv_core/run/status.hpp"
#include "qv_core/support/loop.hpp"

namespace qv_core::api {

class CoreServices;

/// Writes projects as JSON, in the one form that all responses share.
///
/// Construct it on the loop's thread, where it copies what it needs of the services. From then on it is thread-safe.
/// Its functions block on the disk, and a response may list thousands of projects, so call them in the pool.
class ProjectForm {
 public:
  ProjectForm(const CoreServices& services, std::string locale);

  /// `run` is the project's run to include, or null.
  qv_sdk::text::JsonObject brief(const Project& project, const run::RunStatus* run = nullptr) const;

  /// Like `brief`, with the settings form of the project's plug-in, if that is installed.
  qv_sdk::text::JsonObject with_schema(const Project& project, const run::RunStatus* run = nullptr) const;

  /// Returns whether a person would be surprised by files in the project's folder. Projects without folders of their
  /// own share the downloads folder, where others are to be expected. So are those that the project itself has fetched.
  bool expects_empty_folder(const Project& project) const;

  /// Returns how many files the project has begun to download, with any plug-in.
  std::int64_t downloaded_files(const Project& project) const;

 private:
  const qv_sdk::Manifest* manifest_of(const std::optional<std::string>& plugin_id) const;

  CorePaths paths_;
  std::filesystem::path downloads_;
  std::vector<plugins::InstalledPlugin> installed_;
  std::map<std::string, std::int64_t, std::less<>> queued_positions_;
  std::string locale_;
};

/// Returns what `ProjectForm::with_schema` has written, with warnings for a person who is about to start the project.
awaitable<qv_sdk::text::JsonObject> with_warnings(CoreServices& core, ProjectForm form, Project project,
                                                  qv_sdk::text::JsonObject project_json);

}  // namespace qv_core::api
