#pragma once

#include <cstddef>
#include <cstdint>
#include <filesystem>
#include <string_view>
#include <utility>
#include <vector>

#include "qv_sdk/paths.hpp"

namespace qv_sdk::transfer {

/// Returns where the extension of a file's name begins, or the end of the name if it has none. Anything long after a
/// dot is a part of the name, as in "Mr. Smith goes on a long journey".
std::size_t extension_begin(std::string_view name);

/// Tells which numbers of a name are in a folder, as in "photo (2).jpg". There may be gaps of any length: a person has
/// removed some, and others have failed or were of another type.
class NumberedNames {
 public:
  /// Reads the folder, if it exists. Blocks on the disk.
  NumberedNames(const std::filesystem::path& folder, const NameRules& rules);

  /// Returns the numbers, sorted, and 1 for the name itself. Long names are cut to make room for a number, so some of
  /// the files may belong to another name with the same beginning.
  std::vector<std::int64_t> numbers_of(std::string_view name, const NameRules& rules) const;

 private:
  std::vector<std::pair<std::size_t, std::int64_t>> numbers_;  ///< sorted, by hashes of the names without them
};

}  // namespace qv_sdk::transfer
