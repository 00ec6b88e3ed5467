#include "qv_sdk/transfer/contents.hpp"

#include <algorithm>
#include <functional>
#include <string>

#include "qv_sdk/platform/folder.hpp"

namespace qv_sdk::transfer {
namespace {

namespace fs = std::filesystem;
using platform::File;

File open(const fs::path& file) { return platform::Folder::of(file).open(file.filename(), File::Use::READ); }

}  // namespace

std::size_t hash_of_beginning(std::string_view bytes) {
  return std::hash<std::string_view>()(bytes.substr(0, BEGINNING));
}

std::optional<std::size_t> hash_of_beginning_of(const fs::path& file) {
  try {
    return hash_of_beginning(open(file).read(0, BEGINNING));
  } catch (const fs::filesystem_error&) {
    return std::nullopt;
  }
}

bool agree(const fs::path& one, const fs::path& other) {
  constexpr std::size_t AT_ONCE = 256 << 10;
  try {
    const File first = open(one);
    const File second = open(other);
    for (std::uint64_t offset = 0;; offset += AT_ONCE) {
      const std::string ours = first.read(offset, AT_ONCE);
      const std::string theirs = second.read(offset, AT_ONCE);
      const std::size_t common = std::min(ours.size(), theirs.size());
      if (std::string_view(ours).substr(0, common) != std::string_view(theirs).substr(0, common)) {
        return false;
      }
      if (common < AT_ONCE) {
        return true;
      }
    }
  } catch (const fs::filesystem_error&) {
    return false;
  }
}

}  // namespace qv_sdk::transfer
