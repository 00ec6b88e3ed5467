#pragma once

#include <chrono>
#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

#include "qv_sdk/platform/descriptor.hpp"

namespace qv_sdk::platform {

/// A moment by the clock of a disk, which may be another machine's.
using FileTime = std::chrono::sys_time<std::chrono::nanoseconds>;

/// An open file. Programs that this process starts don't inherit it. Every call may block on the disk, and throws
/// std::filesystem::filesystem_error if it fails.
class File {
 public:
  enum class Use {
    READ,      ///< doesn't wait for the other end when the name is a pipe's
    APPEND,    ///< creates the file if it is missing
    CONTINUE,  ///< appends, too, but fails if the file is missing
    CREATE,    ///< fails if anything has the name already
  };

  struct Status {
    bool is_regular = false;
    std::uint64_t size = 0;
    FileTime modified{};

    bool operator==(const Status&) const = default;
  };

  File(const std::filesystem::path& path, Use use);

  Status status() const;

  /// Returns fewer than `size` bytes only at the end of the file.
  std::string read(std::uint64_t offset, std::size_t size) const;

  void write(std::string_view bytes);

  /// Returns whether the file system takes a file of this size. Some end at 4 GB. Doesn't check the free disk space.
  bool can_grow_to(std::uint64_t size) const;

  /// Drops all but the first `size` bytes.
  void truncate(std::uint64_t size);

  /// Blocks until all that was written is on the disk.
  void flush();

  /// The file descriptor, for other code in this folder.
  int number() const { return descriptor_.number(); }

 private:
  friend class Folder;  // which opens files by their names in there
  File(int folder, const std::filesystem::path& name, std::filesystem::path path, Use use, int more_flags);
  [[noreturn]] void fail(const char* what) const;

  std::filesystem::path path_;
  Descriptor descriptor_;
};

/// Returns the status of what has the name, or `std::nullopt` if nothing has. Doesn't follow a link, which is no
/// regular file.
std::optional<File::Status> status_of(const std::filesystem::path& path);

/// Returns when a file was last written, or got its name, its owner or the like. Returns `std::nullopt` if nothing has
/// the name.
std::optional<FileTime> changed_at(const std::filesystem::path& path);

/// Returns the content of a small file.
std::string read_file(const std::filesystem::path& path);

/// Gives each of the two files the other's name, in one step. Returns false if that fails: some disks can't do it.
bool exchange(const std::filesystem::path& one, const std::filesystem::path& other);

/// Removes a file, or a link but not its target. Does nothing if nothing has the name. Throws for a folder, whereas
/// `std::filesystem::remove` would remove an empty one.
void remove_file(const std::filesystem::path& file);

/// Returns why no file can be created in a folder, or no error if one can. Doesn't check the free disk space.
std::error_code why_unwritable(const std::filesystem::path& folder);

/// Returns whether a write has failed because the disk is full, or the person's quota on it.
bool is_disk_full(const std::error_code& error);

}  // namespace qv_sdk::platform
