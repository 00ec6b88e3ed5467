#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "qv_core/paths.hpp"
#include "qv_core/plugins/registry.hpp"
#include "qv_core/projects.hpp"
#include "qv_core/run/status.hpp"

namespace qv_core::api {

class CoreServices;

/// Writes projects in the one form that every answer has them in. It takes what it needs of the services when it is
/// made, and from then on any thread may use it: an answer about thousands of projects isn't for the loop.
class ProjectForm {
 public:
  ProjectForm(const CoreServices& services, std::string locale);

  /// `run` is the one to show with it, or null.
  qv_sdk::text::JsonObject brief(const Project& project, const run::RunStatus* run = nullptr) const;

  /// With the settings form of the project's plug-in, if that is installed.
  qv_sdk::text::JsonObject with_schema(const Project& project, const run::RunStatus* run = nullptr) const;

  /// With what a person should know before they start it, too. This and the next wait for the disk.
  qv_sdk::text::JsonObject with_warnings(const Project& project, const run::RunStatus* run = nullptr) const;

  /// How many files it has begun to download, under whichever plug-in.
  std::int64_t downloaded_files(const Project& project) const;

 private:
  const qv_sdk::Manifest* manifest_of(const std::optional<std::string>& plugin_id) const;
  std::vector<std::string_view> warnings(const Project& project) const;

  CorePaths paths_;
  std::filesystem::path downloads_;
  std::vector<plugins::InstalledPlugin> installed_;
  std::map<std::string, std::int64_t, std::less<>> queued_positions_;
  std::string locale_;
};

}  // namespace qv_core::api
