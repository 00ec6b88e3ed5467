#include "qv_core/run/destination.hpp"

#include <fmt/core.h>

#include "qv_core/run/status.hpp"
#include "qv_sdk/paths.hpp"

namespace qv_core::run {

namespace fs = std::filesystem;

bool destination_is_stranded(const fs::path& destination, const CorePaths& paths) {
  return !fs::exists(destination) && !fs::exists(destination.parent_path()) &&
         !qv_sdk::is_within(paths.install_dir, destination) && !qv_sdk::is_within(paths.downloads_dir, destination);
}

bool make_destination(const fs::path& destination, const CorePaths& paths) {
  if (fs::is_directory(destination)) {
    return false;
  }
  if (destination_is_stranded(destination, paths)) {
    throw RunError(fmt::format("the folder holding {} is not there either", destination.string()),
                   "run.destination_unreachable", {{"path", destination.string()}});
  }
  fs::create_directories(destination);
  return true;
}

}  // namespace qv_core::run
