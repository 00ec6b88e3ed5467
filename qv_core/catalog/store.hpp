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

/// The folder "catalog" of an installation: the index that was taken last, and in a folder for each plug-in, which that
/// may read at any moment, its entries of the index and the recipes that are installed. So every file is replaced
/// whole, and a recipe's folder is swapped in one step.
///
/// It keeps nothing but its place, and every call reads the disk again. Only one at a time may change anything. What
/// can't be read or written is a std::filesystem::filesystem_error.
class CatalogStore {
 public:
  /// A plug-in's id, and the number of an entry.
  using Key = std::pair<std::string, std::string>;

  /// What is known of the last index.
  struct State {
    std::int64_t number = 0;  ///< 0 before there was any
    std::optional<std::string> etag{};
    std::optional<std::string> checked_at{};
  };

  explicit CatalogStore(std::filesystem::path root) : root_(std::move(root)) {}

  /// A state that doesn't read is a fresh one.
  State state() const;
  void write_state(const State& state) const;

  /// The envelope of the last index, as it came.
  std::optional<std::string> accepted() const;

  /// Takes an index. If this breaks off, the state is still the old one, and the next check does it all again.
  void accept(std::string_view envelope, const Index& index, std::optional<std::string> etag,
              std::optional<std::string> checked_at) const;

  /// Nothing for what isn't installed, or never became whole.
  std::optional<std::int64_t> installed_version(const Key& key) const;

  /// All recipes that there are, whole or not.
  std::set<Key> folders() const;

  /// A new folder for the files of a recipe.
  std::filesystem::path staging(std::string_view entry) const;

  /// Puts such a folder in the place of what is installed of this entry. That may be in the folder afterwards.
  void put(const Entry& entry, const std::filesystem::path& assembled) const;

  /// Removes it, if it is still there.
  void drop(const std::filesystem::path& folder) const;

  void remove(const Key& key) const;

  /// Tidies up after an earlier launch that was killed.
  void settle() const;

 private:
  std::filesystem::path entry_dir(const Key& key) const { return root_ / key.first / key.second; }
  std::filesystem::path staged(std::string_view name) const;
  std::error_code discard(const std::filesystem::path& folder) const;
  void put_back(const std::filesystem::path& aside) const;

  std::filesystem::path root_;
};

}  // namespace qv_core::catalog
