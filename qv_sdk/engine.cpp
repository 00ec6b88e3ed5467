/*
 * Builds a worker's list of import places from an environment variable and the folder `libs`. Each
 * path in the variable is swapped for its unpacked folder if there is one, and a path with neither
 * is logged and left out. `libs` and its archives come last, so a named copy goes before a shipped
 * one.
 */
#include "qv_sdk/engine.hpp"

#include <algorithm>

#include "qv_sdk/platform/environment.hpp"
#include "qv_sdk/platform/real_path.hpp"
#include "qv_sdk/support/logger.hpp"
#include "qv_sdk/text/split.hpp"
#include "qv_sdk/text/unicode.hpp"

namespace qv_sdk {
namespace {

namespace fs = std::filesystem;

constexpr Logger LOG("qv_sdk.engine");

std::vector<fs::path> archives_in(const fs::path& folder) {
  std::vector<fs::path> archives;
  std::error_code error;
  // `increment` reports through `error` and then makes the iterator equal to the end, so a failure
  // stops the loop and keeps what was found. A range-based loop would throw instead.
  for (fs::directory_iterator entry(folder, error); entry != fs::directory_iterator(); entry.increment(error)) {
    const std::string name = entry->path().filename().string();
    if ((platform::PATHS_IGNORE_CASE ? text::lower(name) : name).ends_with(".zip")) {
      archives.push_back(entry->path());
    }
  }
  if (error) {
    LOG.warning("the archives in {} can't be listed: {}", folder.string(), error.message());
  }
  // Directories are listed in no fixed order.
  std::ranges::sort(archives);
  return archives;
}

}  // namespace

std::vector<fs::path> engine_paths() {
  const std::string value = platform::environment_value(ENGINE_PATHS_ENV);
  auto parts = text::split(value, ENGINE_PATHS_SEPARATOR);
  // Empty parts, as in "a.zip;;b.zip", would become empty paths.
  std::erase(parts, "");
  return {parts.begin(), parts.end()};
}

std::vector<fs::path> mounted_entries(const fs::path& libs) {
  std::vector<fs::path> entries;
  std::error_code unknown;
  for (const fs::path& copy : engine_paths()) {
    const fs::path folder = fs::path(copy).replace_extension();
    // "x/core.zip" gives "x/core". A path without an extension stays equal to `copy`, and so isn't
    // taken for its own unpacked folder.
    if (folder != copy && fs::is_directory(folder, unknown)) {
      entries.push_back(folder);
    } else if (fs::is_regular_file(copy, unknown)) {  // a release that didn't unpack them has installed it
      entries.push_back(copy);
    } else {
      LOG.warning("{} names {}, which is not there; the shipped engine runs", ENGINE_PATHS_ENV, copy.string());
    }
  }
  if (fs::is_directory(libs, unknown)) {
    entries.push_back(libs);
    std::ranges::move(archives_in(libs), std::back_inserter(entries));
  }
  return entries;
}

}  // namespace qv_sdk
