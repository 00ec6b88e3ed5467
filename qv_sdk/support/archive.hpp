#pragma once

#include <cstdint>
#include <filesystem>
#include <map>
#include <ranges>
#include <string>
#include <string_view>

namespace qv_sdk {

/// A zip archive that is read entry by entry. Its list of entries is read once; the entries themselves are read from
/// the file anew each time, so threads may share an archive.
class Archive {
 public:
  /// An archive that isn't there has no entries. Throws std::runtime_error for a file that is no zip archive.
  explicit Archive(std::filesystem::path path);

  /// The names of all entries, sorted by their bytes. A folder's ends with a slash, if it has an entry at all.
  auto names() const { return std::views::keys(entries_); }

  bool contains(std::string_view name) const { return entries_.contains(name); }

  /// Throws std::runtime_error when the file has been changed or damaged since its list was read.
  std::string read(std::string_view name) const;

 private:
  struct Entry {
    std::uint16_t method;
    std::uint32_t checksum;
    std::uint32_t packed_size;
    std::uint32_t size;
    std::uint32_t offset;
  };

  std::filesystem::path path_;
  std::map<std::string, Entry, std::less<>> entries_;
};

}  // namespace qv_sdk
