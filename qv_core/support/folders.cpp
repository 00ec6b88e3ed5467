/*
 * Answers questions about folders, and makes new ones, on top of std::filesystem, whose throwing
 * overloads carry a failed query to the caller.
 */
#include "qv_core/support/folders.hpp"

#include <algorithm>

#include "qv_sdk/platform/folder.hpp"
#include "qv_sdk/platform/real_path.hpp"
#include "qv_sdk/text/unicode.hpp"

namespace qv_core {

namespace fs = std::filesystem;

// `symlink_status` looks at the link itself; following it would make the name of a dangling link
// seem free.
bool is_taken(const fs::path& path) { return fs::exists(fs::symlink_status(path)); }

std::vector<fs::path> entries_of(const fs::path& folder) {
  if (!fs::is_directory(folder)) {
    return {};
  }
  std::vector<fs::path> entries(fs::directory_iterator(folder), {});
  // A directory iterator promises no order.
  std::ranges::sort(entries, {}, [](const fs::path& entry) {
    return qv_sdk::platform::PATHS_IGNORE_CASE ? qv_sdk::text::lower(entry.string()) : entry.string();
  });
  return entries;
}

void create_folder(const fs::path& folder) {
  // For a folder that exists already, `create_directory` returns false without an error, so
  // `file_exists` fills in.
  if (std::error_code error; !fs::create_directory(folder, error)) {
    throw fs::filesystem_error("cannot create", folder, error ? error : std::make_error_code(std::errc::file_exists));
  }
  qv_sdk::platform::flush_name(folder);
}

}  // namespace qv_core
