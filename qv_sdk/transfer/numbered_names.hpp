#pragma once

#include <cstddef>
#include <cstdint>
#include <filesystem>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "qv_sdk/paths.hpp"

/// How the files of a pump are called on the disk, and how their names are read again. Nearly every disk takes 255
/// bytes for a name, so longer ones are cut.
namespace qv_sdk::transfer {

/// Returns the path with each name cut to that length. The file keeps its extension.
std::string cut_to_fit(std::string_view path);

/// Returns "album/photo.jpg" for 1, and "album/photo (2).jpg" for 2.
std::string numbered(std::string_view path, std::int64_t number);

/// Returns the path of the partial file that belongs to that of a file.
std::string part_of(std::string_view path);

/// Does the same, but returns a name that nobody else chooses.
std::string unique_part_of(std::string_view path);

/// Tells which numbers of a name are in a folder. There may be gaps of any length: a person has removed some, and
/// others have failed or were of another type.
class NumberedNames {
 public:
  /// Reads the folder, if it exists. Blocks on the disk.
  NumberedNames(const std::filesystem::path& folder, const NameRules& rules);

  /// Returns the numbers, sorted, and 1 for the name itself. Long names are cut to make room for a number, so some of
  /// the files may belong to another name with the same beginning.
  std::vector<std::int64_t> numbers_of(std::string_view planned, const NameRules& rules) const;

 private:
  std::vector<std::pair<std::size_t, std::int64_t>> numbers_;  ///< sorted, by hashes of the names without them
};

}  // namespace qv_sdk::transfer
