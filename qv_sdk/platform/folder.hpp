#pragma once

#include <filesystem>
#include <functional>

#include "qv_sdk/platform/descriptor.hpp"
#include "qv_sdk/platform/file.hpp"

namespace qv_sdk::platform {

/// An open folder, for making, moving and removing the files in it. A path is checked before it is used, and in a
/// folder that others may write to, somebody can put a link in its way in between. So no link is followed here, neither
/// on the way to the folder nor at the end of a name: such a path fails, and nothing outside is touched.
///
/// While a folder is open, its disk can't be ejected: let go of it as soon as the step is done.
///
/// Names are those of entries, without a "/". Every call may wait for the disk, and every failure is a
/// std::filesystem::filesystem_error.
class Folder {
 public:
  /// `path` must be absolute and free of links, as `real_path` returns it.
  explicit Folder(const std::filesystem::path& path);

  /// The folder that a file lies in.
  static Folder of(const std::filesystem::path& file) { return Folder(file.parent_path()); }

  /// Opens a folder below `root` and makes what is missing on the way there. A new folder is a name in the one above
  /// it, which is to be flushed like any other. `root` itself must exist: a disk that was unplugged must not be made
  /// anew in the folder it was seen in.
  static Folder make(const std::filesystem::path& root, const std::filesystem::path& path);

  const std::filesystem::path& path() const { return path_; }

  /// Opens a file. Fails for a link.
  File open(const std::filesystem::path& name, File::Use use) const;

  /// Removes a file, or a link and not what it leads to. A name that nothing has is no error, a folder's is.
  void remove(const std::filesystem::path& name) const;

  /// Removes a folder that holds nothing, and returns whether it did.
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

  /// Waits until the disk has all names that were given and taken here. Does nothing if the disk can't tell, or if the
  /// folder may not be read.
  void flush() const;

 private:
  Folder(std::filesystem::path path, Descriptor place) : path_(std::move(path)), place_(std::move(place)) {}

  Folder enter(const std::filesystem::path& name) const;
  [[noreturn]] void fail(const char* what, const std::filesystem::path& name) const;

  std::filesystem::path path_;
  Descriptor place_;
};

/// Removes a file by its real path, as `Folder::remove` does.
void remove_at(const std::filesystem::path& file);

}  // namespace qv_sdk::platform
