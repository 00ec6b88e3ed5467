#pragma once

#include <chrono>
#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

#include "qv_sdk/platform/descriptor.hpp"

namespace qv_sdk::platform {

/// An open file, which no child process inherits. Every call may wait for the disk, and every failure is a
/// std::filesystem::filesystem_error.
class File {
 public:
  enum class Use {
    READ,       ///< doesn't wait for the other end when the name is a pipe's
    APPEND,     ///< makes the file when it is missing
    CONTINUE,   ///< appends too, but fails when the file is missing
    OVERWRITE,  ///< the same, and drops what it holds
    CREATE,     ///< fails when anything has the name already
  };

  struct Status {
    bool is_regular = false;
    std::uint64_t size = 0;
    std::chrono::sys_time<std::chrono::nanoseconds> modified{};

    bool operator==(const Status&) const = default;
  };

  File(const std::filesystem::path& path, Use use);

  Status status() const;

  /// Fewer bytes than `most` come only at the file's end.
  std::string read(std::uint64_t offset, std::size_t most) const;

  void write(std::string_view bytes);

  /// Drops all but the first `size` bytes.
  void cut_to(std::uint64_t size);

  /// Waits until what was written is on the disk.
  void flush();

  /// The system's, for the rest of this folder.
  int number() const { return descriptor_.number(); }

 private:
  friend class Folder;  // which opens files by their names in there
  File(int folder, const std::filesystem::path& name, std::filesystem::path path, Use use, int more_flags);
  [[noreturn]] void fail(const char* what) const;

  std::filesystem::path path_;
  Descriptor descriptor_;
};

/// What has the name, or nothing when that is free. A link is itself here, and no regular file.
std::optional<File::Status> status_of(const std::filesystem::path& path);

/// All of a small file.
std::string read_file(const std::filesystem::path& path);

/// Gives each of the two files the other's name in one step. Answers whether it did: some disks can't.
bool exchange(const std::filesystem::path& one, const std::filesystem::path& other);

/// Removes a file, or a link and not what it leads to. A name that nothing has is no error, but a folder's is, whereas
/// `std::filesystem::remove` would take an empty one for a file.
void remove_file(const std::filesystem::path& file);

/// Why no file can be made in a folder, or no error. Whether there is room is another question.
std::error_code why_unwritable(const std::filesystem::path& folder);

/// Whether a write has failed for want of room: on the disk, or in what this person may have of it.
bool is_want_of_room(const std::error_code& error);

}  // namespace qv_sdk::platform
