/*
 * Turns what a person typed into a canonical folder, then lists its subfolders or creates one in
 * it. Both `listing` and `create` resolve the path first, so the paths they return are absolute
 * and free of links in the part that was typed. Failures of the file system while resolving,
 * reading or creating become a `BrowseError`.
 */
#include "qv_core/api/browse.hpp"

#include <fmt/core.h>

#include <filesystem>
#include <map>

#include "qv_core/paths.hpp"
#include "qv_core/support/folders.hpp"
#include "qv_sdk/platform/disks.hpp"
#include "qv_sdk/text/quote.hpp"
#include "qv_sdk/text/split.hpp"
#include "qv_sdk/text/trim.hpp"
#include "qv_sdk/text/unicode.hpp"
#include "qv_sdk/text/utf8.hpp"

namespace qv_core::api::browse {
namespace {

namespace fs = std::filesystem;
namespace text = qv_sdk::text;
using qv_sdk::platform::Mounts;

fs::path canonical_path(std::string_view path) {
  std::error_code error;
  fs::path resolved = fs::canonical(typed_path(path), error);
  if (error) {
    throw BrowseError(fmt::format("cannot open {}", path));
  }
  return resolved;
}

/// Takes a link to another disk for a folder: nobody knows when that disk would respond.
bool is_folder(const fs::directory_entry& child, const Mounts& mounts) {
  std::error_code unknown;
  // The disk of a link is checked before `is_directory`, which would follow the link and might
  // hang. Errors count as "no", which leaves the child out.
  return (child.is_symlink(unknown) && mounts.path_on_other_disk(child)) || child.is_directory(unknown);
}

std::vector<Entry> folders_in(const fs::path& folder) {
  const Mounts mounts;
  // A map with unique keys would lose a folder where both "Music" and "music" exist.
  std::multimap<std::string, Entry> by_folded_name;  // names that fold alike stay in the system's order
  try {
    for (const fs::directory_entry& child : fs::directory_iterator(folder)) {
      if (is_folder(child, mounts)) {
        const std::string name = child.path().filename().string();
        by_folded_name.emplace(text::casefold(name), Entry{name, child.path().string()});
      }
    }
  } catch (const fs::filesystem_error&) {
    throw BrowseError("cannot read " + folder.string());
  }
  std::vector<Entry> sorted;
  sorted.reserve(by_folded_name.size());
  for (auto& [folded, entry] : by_folded_name) {
    sorted.push_back(std::move(entry));
  }
  return sorted;
}

}  // namespace

fs::path typed_path(std::string_view path) {
  // The system's calls end a path at a NUL, so they would open another path than the one given.
  if (text::has_nul(path)) {
    throw BrowseError("cannot open " + text::quote(path));
  }
  return expand_home(text::to_path(path));
}

std::vector<Entry> roots() { return {{"/", "/"}}; }

Listing listing(std::string_view path) {
  const fs::path folder = canonical_path(path);
  if (std::error_code unknown; !fs::is_directory(folder, unknown)) {
    throw BrowseError(fmt::format("not a directory: {}", path));
  }
  // The parent of "/" is "/" itself, which is how a root is recognised. For "/home/a" it is
  // "/home".
  const fs::path parent = folder.parent_path();
  return {folder.string(), parent == folder ? std::nullopt : std::optional(parent.string()), folders_in(folder)};
}

std::string create(std::string_view path, std::string_view name) {
  // A separator would make the name a path of several parts, and a blank one would be trimmed to
  // nothing and mean `path` itself.
  if (text::is_blank(name) || name.find_first_of("/\\") != std::string_view::npos || text::has_nul(name)) {
    throw BrowseError("not a folder name: " + text::quote(name));
  }
  // The existing folder is resolved without the new name, because `canonical` fails for what
  // doesn't exist yet. " New " becomes "New".
  const fs::path folder = canonical_path(path) / text::to_path(text::trim(name));
  try {
    create_folder(folder);
  } catch (const fs::filesystem_error& error) {
    throw BrowseError(fmt::format("cannot create {}: {}", folder.string(), error.code().message()));
  }
  return folder.string();
}

}  // namespace qv_core::api::browse
