/*
 * Works out the folders of an installation from the caller's choice, then the environment, then a
 * default. `resolved` expands "~" and follows links, so that paths from different sources can be
 * compared. `store_path` and `load_path` are a pair: the second turns the text that the first
 * returns back into a path.
 */
#include "qv_core/paths.hpp"

#include "qv_core/platform/environment.hpp"
#include "qv_core/support/path_text.hpp"
#include "qv_sdk/paths.hpp"
#include "qv_sdk/platform/person.hpp"
#include "qv_sdk/platform/private_files.hpp"
#include "qv_sdk/platform/real_path.hpp"
#include "qv_sdk/text/split.hpp"
#include "qv_sdk/text/trim.hpp"
#include "qv_sdk/text/utf8.hpp"

namespace qv_core {
namespace {

namespace fs = std::filesystem;
namespace text = qv_sdk::text;

fs::path resolved(const fs::path& folder) { return qv_sdk::platform::real_path(expand_home(folder)); }

fs::path default_downloads(const std::optional<fs::path>& portable_root) {
  return portable_root ? *portable_root / PORTABLE_DOWNLOADS : system_downloads() / PRODUCT_NAME;
}

}  // namespace

CorePaths CorePaths::resolve(const fs::path& install_dir, const ChosenFolders& chosen,
                             const std::function<std::string(const char*)>& environment) {
  const auto chosen_folder = [&](const std::optional<fs::path>& argument,
                                 const char* variable) -> std::optional<fs::path> {
    if (argument) {
      return resolved(*argument);
    }
    // An empty variable counts as one that isn't set, so the default applies.
    const std::string value = environment(variable);
    return value.empty() ? std::nullopt : std::optional(resolved(value));
  };
  const fs::path install = resolved(install_dir);
  const auto portable_root = chosen_folder(chosen.portable_root, PORTABLE_ROOT_ENV);
  // Kept optional, since `downloads_overridden` must tell a chosen folder from a default one, even
  // if both are the same path.
  const auto downloads = chosen_folder(chosen.downloads_dir, DOWNLOADS_DIR_ENV);
  return {
      .install_dir = install,
      .projects_dir = chosen_folder(chosen.projects_dir, PROJECTS_DIR_ENV).value_or(install / "projects"),
      .downloads_dir = downloads ? *downloads : default_downloads(portable_root),
      .plugins_dir = chosen_folder(chosen.plugins_dir, PLUGINS_DIR_ENV).value_or(install / "plugins"),
      .portable_root = portable_root,
      .downloads_overridden = downloads.has_value(),
  };
}

fs::path CorePaths::home_dir(std::string_view plugin_id) const {
  const fs::path folder = plugin_data_dir() / plugin_id;
  qv_sdk::platform::create_private_folder(folder);
  // A file may have this name already. Without the check, its path would be returned as a folder.
  if (!fs::is_directory(folder)) {
    throw fs::filesystem_error("cannot create", folder, std::make_error_code(std::errc::file_exists));
  }
  return resolved(folder);
}

fs::path CorePaths::catalog_dir(std::string_view plugin_id) const { return resolved(catalog_root() / plugin_id); }

fs::path expand_home(const fs::path& path) {
  // Only a first step of exactly "~" counts: "~other/x" stays as it is.
  if (path.empty() || *path.begin() != "~") {
    return path;
  }
  // The rest keeps its "/", so "~/music" gives "/home/x" + "/music". With `/=`, the absolute
  // "/music" would replace the home folder.
  return qv_sdk::platform::home_folder() += path.string().substr(1);
}

std::optional<fs::path> picked_path(std::string_view typed) {
  if (text::has_nul(typed)) {
    return std::nullopt;
  }
  try {
    const fs::path path = expand_home(text::to_path(text::trim(typed)));
    return path.is_absolute() ? std::optional<fs::path>(normalised(path.string())) : std::nullopt;
  } catch (const std::runtime_error&) {  // this account has no home folder for the "~"
    return std::nullopt;
  }
}

fs::path system_downloads() {
  const auto known = platform::known_downloads();
  return known ? *known : qv_sdk::platform::home_folder() / "Downloads";
}

DownloadsRoot downloads_root(const CorePaths& paths, const text::Json& setting) {
  if (paths.downloads_overridden) {
    return {paths.downloads_dir, ReadOnlyReason::ENVIRONMENT};
  }
  // Asked second, so a portable installation whose downloads folder was also chosen reports
  // ENVIRONMENT.
  if (paths.portable_root) {
    return {paths.downloads_dir, ReadOnlyReason::PORTABLE};
  }
  // A setting that isn't text, and a text that `picked_path` refuses, both leave the default in
  // force.
  const auto* const typed = setting.get_if<std::string>();
  const auto picked = typed == nullptr ? std::nullopt : picked_path(*typed);
  return {picked.value_or(paths.downloads_dir), std::nullopt};
}

std::string store_path(const fs::path& path, const std::optional<fs::path>& root) {
  // Both sides are resolved, or a link in one of them could hide that the path is inside the root.
  const fs::path real_path = resolved(path);
  const fs::path real_root = root ? resolved(*root) : fs::path();
  if (!root || !qv_sdk::is_within(real_root, real_path)) {
    return real_path.string();
  }
  // With the root "/data", "/data/a/b.wav" becomes "a/b.wav", and "/data" itself becomes ".".
  const std::string relative = relative_path(real_root, real_path);
  return relative.empty() ? "." : relative;
}

fs::path load_path(std::string_view stored, const fs::path& root) {
  const fs::path path = text::to_path(stored);
  return path.is_absolute() ? path : fs::path(normalised((root / path).string()));
}

/// Counts the steps of `folder` and doesn't compare them, since the two paths may differ in the case of their letters.
std::string relative_path(const fs::path& folder, const fs::path& path) {
  // `path` must be in `folder`, as `store_path` checks, or the iterator could pass the end.
  // "/data" has two steps, "/" and "data", so "/data/a/b" starts at "a".
  fs::path relative;
  for (auto step = std::next(path.begin(), std::distance(folder.begin(), folder.end())); step != path.end(); ++step) {
    relative /= *step;
  }
  return relative.generic_string();
}

}  // namespace qv_core
