#pragma once

#include <boost/algorithm/string/replace.hpp>
#include <regex>
#include <string>

#include "qv_sdk/support/files.hpp"
#include "tests/build_paths.hpp"
#include "tests/temporary_folder.hpp"

/// Returns the text of PLUGINS.md.
inline std::string plugin_guide() {
  return qv_sdk::read_file(std::filesystem::path(TESTS_DIR).parent_path() / "PLUGINS.md");
}

/// Installs the guide's plug-ins below `home`, each exactly as it stands there. Those without a manifest get a copy of
/// the first one's.
inline void install_guide_plugins(const TemporaryFolder& home) {
  namespace fs = std::filesystem;
  const std::string guide = plugin_guide();
  const std::regex example("`([a-z-]+/[a-z_.]+)`\n\n```[a-z]+\n([^`]+)```");
  for (std::sregex_iterator each(guide.begin(), guide.end(), example); each != std::sregex_iterator(); ++each) {
    home.write("install/plugins/" + (*each)[1].str(), (*each)[2]);
  }
  const fs::path plugins = home.path() / "install/plugins";
  const std::string usual = qv_sdk::read_file(plugins / "albums/plugin.json");
  for (const fs::directory_entry& each : fs::directory_iterator(plugins)) {
    if (!exists(each.path() / "plugin.json")) {
      const std::string id = each.path().filename();
      home.write("install/plugins/" + id + "/plugin.json", boost::replace_first_copy(usual, "albums", id));
    }
  }
}
