#pragma once

#include <array>
#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "qv_core/platform/environment.hpp"
#include "qv_sdk/text/json.hpp"

/// The paths of one installation. No function here creates a folder, except `home_dir`.
namespace qv_core {

inline constexpr std::string_view PRODUCT_NAME = "Quivane";

inline constexpr const char* PROJECTS_DIR_ENV = "QV_PROJECTS_DIR";
inline constexpr const char* DOWNLOADS_DIR_ENV = "QV_DOWNLOADS_DIR";
inline constexpr const char* PLUGINS_DIR_ENV = "QV_PLUGINS_DIR";
inline constexpr const char* PORTABLE_ROOT_ENV = "QV_PORTABLE_ROOT";

inline constexpr std::string_view PORTABLE_DOWNLOADS = "downloads";
inline constexpr std::string_view CATALOG_DIR = "catalog";
inline constexpr std::string_view CATALOG_SNAPSHOT_DIR = "catalog-snapshot";

/// Folders that the caller has chosen. Each takes precedence over its variable in the environment.
struct ChosenFolders {
  std::optional<std::filesystem::path> projects_dir{};
  std::optional<std::filesystem::path> downloads_dir{};
  std::optional<std::filesystem::path> plugins_dir{};
  std::optional<std::filesystem::path> portable_root{};
};

/// The folders of one installation, worked out once at the start. Ids are appended unchecked: the caller must make sure
/// that an id from outside is the name of one folder.
struct CorePaths {
  std::filesystem::path install_dir;
  std::filesystem::path projects_dir;
  std::filesystem::path downloads_dir;  ///< not always the one in force: see `downloads_root`
  std::filesystem::path plugins_dir;
  std::optional<std::filesystem::path> portable_root;  ///< what moves as a whole, in a portable installation
  bool downloads_overridden = false;                   ///< `downloads_dir` was chosen by the caller or the environment

  static CorePaths resolve(const std::filesystem::path& install_dir, const ChosenFolders& chosen = {},
                           const std::function<std::string(const char*)>& environment = platform::environment_value);

  /// Never inside `plugins_dir`, where an update that replaces a plug-in would remove its data too.
  std::filesystem::path plugin_data_dir() const { return install_dir / "plugin-data"; }
  std::filesystem::path home_dir(std::string_view plugin_id) const;

  std::filesystem::path catalog_root() const { return install_dir / CATALOG_DIR; }
  std::filesystem::path catalog_snapshot() const { return plugins_dir.parent_path() / CATALOG_SNAPSHOT_DIR; }
  std::filesystem::path catalog_dir(std::string_view plugin_id) const;

  std::filesystem::path project_dir(std::string_view project_id) const { return projects_dir / project_id; }
};

/// Returns the path with a leading "~" replaced by the person's home folder.
std::filesystem::path expand_home(const std::filesystem::path& path);

/// Returns the folder or file that a person has typed, with "~" expanded. Returns `std::nullopt` unless it is a full
/// path: a relative one would depend on where the core happens to be started.
std::optional<std::filesystem::path> picked_path(std::string_view typed);

/// Returns the system's folder for the person's downloads, or "Downloads" in the home folder if the system names none.
std::filesystem::path system_downloads();

enum class ReadOnlyReason { ENVIRONMENT, PORTABLE };
constexpr auto texts_of(ReadOnlyReason) { return std::to_array<std::string_view>({"environment", "portable"}); }

struct DownloadsRoot {
  std::filesystem::path in_force;
  std::optional<ReadOnlyReason> read_only;  ///< why a person may not move it
};

/// Returns the downloads folder in force. `setting` is the person's stored choice. A folder that the caller or the
/// environment has chosen overrides it, which is how a container mounts its volume. A portable installation ignores it,
/// since it names one computer's disk. Never touches the disk: the folder may be on a share that is switched off.
DownloadsRoot downloads_root(const CorePaths& paths, const qv_sdk::text::Json& setting);

/// Returns the text by which a path is stored, with its links resolved. A path in `root` is stored relative to it, with
/// "/", and any other as an absolute path. Blocks on the disk, which `load_path` doesn't.
std::string store_path(const std::filesystem::path& path, const std::optional<std::filesystem::path>& root);
std::filesystem::path load_path(std::string_view stored, const std::filesystem::path& root);

/// Returns the path from a folder to something in it, with "/" between the steps. It is empty for the folder itself.
std::string relative_path(const std::filesystem::path& folder, const std::filesystem::path& path);

}  // namespace qv_core
