#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <utility>

#include "qv_core/catalog/index.hpp"

namespace qv_core::catalog {

/// The folder "catalog" of an installation. It holds the index that was accepted last and a folder for each plug-in,
/// with its entries of the index and its installed recipes. Plug-ins may read theirs at any moment. So every file is
/// replaced whole, and a recipe's folder is swapped in one step, where the disk can do that.
///
/// Keeps nothing in memory but the path, and reads the disk at every call. The caller sees to it that only one call at
/// a time changes anything. Throws a std::filesystem::filesystem_error for what can't be read or written.
class CatalogStore {
 public:
  /// The id of a plug-in and the number of an entry.
  using Key = std::pair<std::string, std::string>;

  /// What is known of the last accepted index.
  struct State {
    std::int64_t number = 0;  ///< 0 before there was an index
    std::optional<std::string> etag{};
    std::optional<std::string> checked_at{};
  };

  explicit CatalogStore(std::filesystem::path root) : root_(std::move(root)) {}

  /// Returns a default-constructed state if there is none, or if it can't be parsed.
  State state() const;
  void write_state(const State& state) const;

  /// Returns the envelope of the last accepted index, byte for byte, or `std::nullopt` before there was one.
  std::optional<std::string> accepted() const;

  /// Stores an index, and its entries for each plug-in. The state is written last: if this is interrupted, the next
  /// check does it all again.
  void accept(std::string_view envelope, const Index& index, std::optional<std::string> etag,
              std::optional<std::string> checked_at) const;

  /// Returns `std::nullopt` if the recipe isn't installed, or not completely.
  std::optional<std::int64_t> installed_version(const Key& key) const;

  /// Returns the keys of all recipes that have a folder, even an incomplete one.
  std::set<Key> folders() const;

  /// Creates a folder for the files of a recipe, outside of the plug-ins' folders, and returns its path.
  std::filesystem::path staging(std::string_view entry) const;

  /// Moves a folder that `staging` has created to the entry's place. Afterwards, `assembled` may hold the version that
  /// was installed before.
  void put(const Entry& entry, const std::filesystem::path& assembled) const;

  /// Removes a folder that `staging` has created, if it still exists. What can't be removed stays until the next start.
  void remove_staging(const std::filesystem::path& folder) const;

  void remove(const Key& key) const;

  /// Cleans up after an earlier launch that was killed.
  void settle() const;

 private:
  std::filesystem::path entry_dir(const Key& key) const { return root_ / key.first / key.second; }
  std::filesystem::path unused_staging_path(std::string_view name) const;
  void swap_in(const std::filesystem::path& assembled, const Key& key) const;
  std::error_code move_and_remove(const std::filesystem::path& folder) const;
  void restore(const std::filesystem::path& backup) const;

  std::filesystem::path root_;
};

}  // namespace qv_core::catalog
