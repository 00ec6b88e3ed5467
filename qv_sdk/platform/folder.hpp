#pragma once

#include <filesystem>
#include <functional>

#include "qv_sdk/platform/descriptor.hpp"
#include "qv_sdk/platform/file.hpp"

namespace qv_sdk::platform {

/// An open folder, for creating, moving and removing the files in it. Never follows a link, neither on the way to the
/// folder nor at the end of a name: opening either through a link throws, and nothing outside is touched. That matters
/// because a path is checked before it is used, and somebody else who may write to the folder could put a link in its
/// way in between.
///
/// While a folder is open, its disk can't be ejected, so destroy the object as soon as the step is done.
///
/// Names are those of entries, without a "/". Every call may block on the disk, and throws
/// std::filesystem::filesystem_error if it fails.
class Folder {
 public:
  /// `path` must be absolute and free of links, as `real_path` returns it.
  explicit Folder(const std::filesystem::path& path);

  /// Opens the folder that a file lies in.
  static Folder of(const std::filesystem::path& file) { return Folder(file.parent_path()); }

  /// Opens a folder below `root`, and creates the missing ones on the way there. To make a new folder survive a power
  /// cut, the caller must flush the one above it. `root` itself is never created: if its disk was unplugged, the files
  /// would otherwise go to another disk.
  static Folder make(const std::filesystem::path& root, const std::filesystem::path& path);

  const std::filesystem::path& path() const { return path_; }

  /// Opens a file. Throws for a link.
  File open(const std::filesystem::path& name, File::Use use) const;

  /// Removes a file, or a link but not its target. Does nothing if nothing has the name, and throws for a folder.
  void remove(const std::filesystem::path& name) const;

  /// Removes an empty folder. Returns false if that fails, as for one that isn't empty.
  bool remove_empty_folder(const std::filesystem::path& name) const;

  /// Moves a file to `target`, and replaces what has that name.
  void replace(const std::filesystem::path& name, const Folder& to, const std::filesystem::path& target) const;

  /// Moves a file to `target`, unless that name is taken. Returns whether it did.
  ///
  /// Not every disk can do that in one step. On some, a file has both names for an instant. On others, such as exFAT
  /// and the folders of many clouds, an empty file takes the name first and is then replaced. A kill in between leaves
  /// the second name, or the empty file: `before` is called right before that is made, for a caller that keeps a
  /// record.
  bool move(const std::filesystem::path& name, const Folder& to, const std::filesystem::path& target,
            const std::function<void()>& before = {}) const;

  /// Blocks until all names that were added or removed here are on the disk. Does nothing if the disk doesn't support
  /// that, or if the folder may not be read.
  void flush() const;

 private:
  Folder(std::filesystem::path path, Descriptor descriptor)
      : path_(std::move(path)), descriptor_(std::move(descriptor)) {}

  Folder enter(const std::filesystem::path& name) const;
  [[noreturn]] void fail(const char* what, const std::filesystem::path& name) const;

  std::filesystem::path path_;
  Descriptor descriptor_;
};

/// Removes a file by its real path, as `Folder::remove` does.
void remove_at(const std::filesystem::path& file);

/// Blocks until the name of a file or folder is on the disk, as `Folder::flush` does. The path may contain links.
void flush_name(const std::filesystem::path& path);

}  // namespace qv_sdk::platform
