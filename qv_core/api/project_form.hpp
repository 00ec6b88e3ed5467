#pragma once

#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

#include "qv_core/paths.hpp"
#include "qv_core/plugins/registry.hpp"
#include "qv_core/projects.hpp"

namespace qv_core::api {

class CoreServices;

/// Writes projects in the one form that every answer has them in. It takes what it needs of the services when it is
/// made, and from then on any thread may use it: an answer about thousands of projects isn't for the loop.
class ProjectForm {
 public:
  ProjectForm(const CoreServices& services, std::string locale);

  qv_sdk::text::JsonObject brief(const Project& project) const;

  /// With the settings form of the project's plug-in, if that is installed.
  qv_sdk::text::JsonObject with_schema(const Project& project) const;

  /// With what a person should know before they start it, too. Waits for the disk.
  qv_sdk::text::JsonObject with_warnings(const Project& project) const;

 private:
  const qv_sdk::Manifest* manifest_of(const Project& project) const;
  std::vector<std::string_view> warnings(const Project& project) const;

  CorePaths paths_;
  std::filesystem::path downloads_;
  std::vector<plugins::InstalledPlugin> installed_;
  std::string locale_;
};

}  // namespace qv_core::api
