/*
 * Reads files to compare what is in them, either by a hash of the beginning or block by block. A
 * filesystem error becomes an empty result or false, so callers can't tell a missing file from an
 * unreadable one.
 */
#include "qv_sdk/transfer/contents.hpp"

#include <algorithm>
#include <functional>

#include "qv_sdk/platform/folder.hpp"

namespace qv_sdk::transfer {
namespace {

namespace fs = std::filesystem;
using platform::File;

File open(const fs::path& file) { return platform::Folder::of(file).open(file.filename(), File::Use::READ); }

}  // namespace

std::optional<std::string> bytes_of(const fs::path& file, std::uint64_t begin, std::size_t most) {
  try {
    return open(file).read(begin, most);
  } catch (const fs::filesystem_error&) {
    return std::nullopt;
  }
}

// The standard promises equal values of `std::hash` only within one run of a program, so don't
// store them.
std::size_t hash_of_beginning(std::string_view bytes) {
  return std::hash<std::string_view>()(bytes.substr(0, BEGINNING));
}

std::optional<std::size_t> hash_of_beginning_of(const fs::path& file) {
  const auto bytes = bytes_of(file, 0, BEGINNING);
  return bytes ? std::optional(hash_of_beginning(*bytes)) : std::nullopt;
}

// Compares only as far as the shorter file goes: 300 KiB agree with 600 KiB that begin alike, in a
// round of 256 KiB and one of 44. An empty file agrees with any readable one.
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
