#pragma once

#include <filesystem>
#include <optional>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

/// Lets a person pick a folder in the interface, since a page in a browser can't open the system's own dialog. Only
/// folders are listed, never files. `listing` and `create` block on the disk, so call them in its threads.
namespace qv_core::api::browse {

/// Thrown by all functions with a `path`. `what()` names the path or the name that was refused.
class BrowseError : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
};

struct Entry {
  std::string name;
  std::string path;
};

struct Listing {
  std::string resolved;
  std::optional<std::string> parent;  ///< `std::nullopt` at a root
  std::vector<Entry> children;        ///< sorted by name, ignoring case
};

/// Returns the path that a person has typed, with "~" expanded. Doesn't ask the disk.
std::filesystem::path typed_path(std::string_view path);

/// Returns the folders from which browsing starts.
std::vector<Entry> roots();

/// Returns the folders in `path`. Leaves out those that can't be examined: a drive without a medium is ordinary, and
/// mustn't cost the whole listing.
Listing listing(std::string_view path);

/// Creates the folder `name` in `path` and returns its path. Throws if it exists already, or if `path` doesn't.
std::string create(std::string_view path, std::string_view name);

}  // namespace qv_core::api::browse
