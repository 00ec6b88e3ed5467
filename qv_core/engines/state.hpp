#pragma once

#include <filesystem>
#include <optional>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

#include "qv_sdk/shipped_python.hpp"
#include "qv_sdk/support/ordered_map.hpp"
#include "qv_sdk/text/json.hpp"

/// The recorded state of one plug-in's engines, and the file that keeps it. Packages go by their canonical names.
namespace qv_core::engines {

inline constexpr std::string_view STATE_FILE = "state.json";

/// The copy of a package that workers get.
struct ActiveCopy {
  std::string version;
  std::string folder;                                ///< its name in the plug-in's folder
  std::string sha256;                                ///< of the wheel that it was packed from
  std::string uploaded_at;                           ///< when that wheel was uploaded to the index
  std::string installed_at;                          ///< when this copy was installed
  std::string magic{qv_sdk::shipped_python::MAGIC};  ///< bytecode magic of the interpreter that compiled it
  std::vector<std::string> beside{};                 ///< the packages of which a copy was in use when it was tried out
};

struct PluginState {
  qv_sdk::text::JsonObject floor;         ///< the version of each package that the plug-in shipped when last looked at
  qv_sdk::OrderedMap<ActiveCopy> active;  ///< by package, in the order of their installation
  qv_sdk::text::JsonObject rejected;      ///< by package and version: a Refusal, its time and what was beside it
  std::optional<std::string> checked_at;
  std::string plugin_version;  ///< the plug-in's own when a version was rejected; stored only with those
};

/// Returns the version of a package that workers get, or an empty text for a package that isn't kept up to date.
std::string version_in_use(const PluginState& state, std::string_view package);

/// Returns the versions that workers get of the plug-in's other packages.
qv_sdk::text::JsonObject versions_beside(const PluginState& state, std::string_view package);

/// Returns the versions of a package that aren't to be fetched again. One that didn't get along with another package is
/// worth another try as soon as workers get another version of that package, and one that couldn't be imported as soon
/// as they get a newer version of any. An older one doesn't count: a refusal can take other copies out of use, and
/// their return would bring back the refused version, again and again.
std::vector<std::string> refused_versions(const PluginState& state, std::string_view package);

struct RetiredCopy {
  std::string package;
  std::string version;
  std::string reason;
};

/// Removes the package's copy from `state.active`, if there is one, and with it those that were tried out beside it:
/// they may not get along with the version that the plug-in ships. Returns all that were removed.
std::vector<RetiredCopy> retire(PluginState& state, const std::string& package, std::string reason);

/// The file exists but can't be read. It must never pass for a missing one: the copies that work would be removed.
class UnreadableState : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
};

/// Returns the state in a plug-in's folder, or a default-constructed one if there is no file yet. Throws
/// UnreadableState.
PluginState read_state(const std::filesystem::path& folder);

/// Replaces the whole file, and creates the folder if it is missing. Doesn't wait for the disk. If it throws a
/// std::filesystem::filesystem_error, the file is as it was.
void write_state(const std::filesystem::path& folder, const PluginState& state);

}  // namespace qv_core::engines
