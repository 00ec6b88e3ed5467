/*
 * Predicts whether a plug-in's worker could import a top-level module, without running Python. The
 * name is checked first, then compared with the built-in modules, and then looked for in each
 * entry of a search path made for the plug-in's manifest. Folders and archives follow different
 * rules, so each has its own test. Only names are looked at, never the content of a module.
 */
#include "qv_core/plugins/importable.hpp"

#include <algorithm>

#include "qv_core/frozen.hpp"
#include "qv_sdk/engine.hpp"
#include "qv_sdk/platform/real_path.hpp"
#include "qv_sdk/shipped_python.hpp"
#include "qv_sdk/support/archive.hpp"
#include "qv_sdk/support/logger.hpp"
#include "qv_sdk/text/split.hpp"

namespace qv_core::plugins {
namespace {

namespace fs = std::filesystem;
namespace shipped_python = qv_sdk::shipped_python;

constexpr qv_sdk::Logger LOG("qv_core.plugins.importable");

/// Any folder is a package, with an "__init__.py" or without.
bool folder_has_module(const std::string& name, const fs::path& folder) {
  std::error_code unknown;
  // The suffix is appended to the whole path without a separator: "libs" / "yaml" += ".py" gives
  // "libs/yaml.py".
  const auto is_module = [&](std::string_view suffix) { return fs::is_regular_file(folder / name += suffix, unknown); };
  return fs::is_directory(folder / name, unknown) || std::ranges::any_of(shipped_python::MODULE_SUFFIXES, is_module);
}

/// Native code can't be imported from an archive.
bool archive_has_module(const std::string& name, const fs::path& path) {
  try {
    const qv_sdk::Archive archive(path);
    // The last ending, "/", matches an archive's own entry for a folder, and so a package without
    // an "__init__".
    return std::ranges::any_of(std::array{"/__init__.pyc", "/__init__.py", ".pyc", ".py", "/"},
                               [&](const char* ending) { return archive.contains(name + ending); });
  } catch (const std::runtime_error& error) {  // a worker passes over it too
    LOG.warning("no module can be imported from {}: {}", path.string(), error.what());
    return false;
  }
}

std::vector<fs::path> search_path_for(const qv_sdk::Manifest& manifest) {
  std::vector<fs::path> search_path = shipped_search_path();
  // Links are resolved first, as Python does for a script: the modules beside the link's target
  // count, not those beside the link.
  search_path.push_back(qv_sdk::platform::real_path(manifest.entry_path()).parent_path());
  std::ranges::move(qv_sdk::mounted_entries(manifest.directory / LIBS_DIR), std::back_inserter(search_path));
  search_path.push_back(dist_dir() / STDLIB_ZIP);
  return search_path;
}

}  // namespace

bool is_importable(std::string_view name, const qv_sdk::Manifest& manifest) {
  // Such names would lead the lookup astray: "yaml.py" is no top-level name, "../x" leaves the
  // folder, and a NUL would cut the path short.
  if (name.empty() || name.find_first_of("./\\") != std::string_view::npos || qv_sdk::text::has_nul(name)) {
    return false;
  }
  const auto has_module = [name = std::string(name)](const fs::path& entry) {
    std::error_code unknown;
    // Whatever isn't a folder is tried as an archive.
    return fs::is_directory(entry, unknown) ? folder_has_module(name, entry) : archive_has_module(name, entry);
  };
  // Built-in modules come first, as they need no search path; for them it isn't even put together.
  return std::ranges::count(shipped_python::BUILT_IN_MODULES, name) > 0 ||
         std::ranges::any_of(search_path_for(manifest), has_module);
}

}  // namespace qv_core::plugins
