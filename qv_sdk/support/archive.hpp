#pragma once

#include <cstdint>
#include <filesystem>
#include <map>
#include <ranges>
#include <string>
#include <string_view>

namespace qv_sdk {

/// A zip archive that is read entry by entry. Its directory is read once, and each entry anew from the file on every
/// call. Thread-safe.
class Archive {
 public:
  /// If there is no such file, the archive has no entries. Throws std::runtime_error if the file is no zip archive.
  explicit Archive(std::filesystem::path path);

  /// Returns the names of all entries, sorted by their bytes. A folder's ends with a slash, if it has an entry at all.
  auto names() const { return std::views::keys(entries_); }

  bool contains(std::string_view name) const { return entries_.contains(name); }

  /// Returns an entry's content. Throws std::out_of_range if there is no such entry, and std::runtime_error if the file
  /// has been changed or damaged since its directory was read.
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
