#pragma once

#include <optional>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

/// Picking a folder without a dialog of the system's, which an interface in a browser can't open. Files are not even
/// named. `listing` and `create` wait for the disk, so they are for the pool.
namespace qv_core::api::browse {

/// The message says which path or name it is about.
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
  std::optional<std::string> parent;  ///< none at a root
  std::vector<Entry> children;        ///< by their names, without regard to case
};

/// Where a person starts.
std::vector<Entry> roots();

/// A child that can't be examined is left out: a drive without a medium is ordinary, and spoils no listing.
Listing listing(std::string_view path);

/// Makes exactly one new folder in one that exists, and answers with its path.
std::string create(std::string_view path, std::string_view name);

}  // namespace qv_core::api::browse
