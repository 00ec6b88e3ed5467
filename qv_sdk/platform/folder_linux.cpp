/*
 * Works on the entries of a folder relative to its open descriptor, so that a path isn't walked
 * anew for each step and can't lead elsewhere meanwhile. The constructor and `make` reach a folder
 * one name at a time through `enter` where they must, and `open` passes the descriptor on to
 * `File`. `move` tries three ways in turn, from a single step to an empty placeholder, and relies
 * on `errno` to choose the next.
 */
#include <fcntl.h>
#include <linux/openat2.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>

#include "qv_sdk/platform/folder.hpp"
#include "qv_sdk/platform/real_path.hpp"

namespace qv_sdk::platform {

namespace fs = std::filesystem;

namespace {

/// Opens a folder with O_PATH, since one needn't be readable to create files in it.
Descriptor open_folder(int above, const char* name) {
  // O_NOFOLLOW guards the last name alone, so `name` should be a single entry. Together with
  // O_DIRECTORY it makes a link fail.
  return Descriptor(openat(above, name, O_PATH | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
}

}  // namespace

/// Needs a single system call where the kernel has openat2. Without it, opens every folder on the way.
Folder::Folder(const fs::path& path) : path_(path) {
  // RESOLVE_NO_SYMLINKS refuses a link in every part of the path, not just the last.
  open_how how{.flags = O_PATH | O_DIRECTORY | O_CLOEXEC, .mode = 0, .resolve = RESOLVE_NO_SYMLINKS};
  descriptor_ = Descriptor(static_cast<int>(syscall(SYS_openat2, AT_FDCWD, path.c_str(), &how, sizeof how)));
  if (!descriptor_) {
    *this = Folder("/", open_folder(AT_FDCWD, "/"));
    // Also runs when openat2 failed for another reason, such as a missing folder; then `enter`
    // throws and names the part. For "/a/b" it opens "/", "a" and "b" in turn.
    for (const fs::path& name : path.relative_path()) {
      *this = enter(name);
    }
  }
}

Folder Folder::make(const fs::path& root, const fs::path& path) {
  // For the root "/a", "/a/b/c" gives "b/c", "/a" gives "." and "/x" gives "../x".
  const fs::path below = path.lexically_relative(root);
  if (*below.begin() == "..") {
    return Folder(path);  // which may exist, but isn't ours to create
  }
  Folder folder(root);
  for (const fs::path& name : below) {
    // EEXIST is fine, even if somebody else has just created the folder: `enter` still fails if
    // the name is a file's or a link's.
    if (name != "." && mkdirat(folder.descriptor_.number(), name.c_str(), ACCESSPERMS) != 0 && errno != EEXIST) {
      folder.fail("cannot create the folder", name);
    }
    folder = folder.enter(name);
  }
  return folder;
}

Folder Folder::enter(const fs::path& name) const {
  Descriptor descriptor = open_folder(descriptor_.number(), name.c_str());
  if (!descriptor) {
    fail("cannot open the folder", name);
  }
  return {path_ / name, std::move(descriptor)};
}

File Folder::open(const fs::path& name, File::Use use) const {
  return {descriptor_.number(), name, path_ / name, use, O_NOFOLLOW};
}

void Folder::remove(const fs::path& name) const {
  if (unlinkat(descriptor_.number(), name.c_str(), 0) != 0 && errno != ENOENT) {
    fail("cannot remove", name);
  }
}

bool Folder::remove_empty_folder(const fs::path& name) const {
  return unlinkat(descriptor_.number(), name.c_str(), AT_REMOVEDIR) == 0;
}

void Folder::replace(const fs::path& name, const Folder& to, const fs::path& target) const {
  if (renameat(descriptor_.number(), name.c_str(), to.descriptor_.number(), target.c_str()) != 0) {
    to.fail("cannot create", target);
  }
}

bool Folder::move(const fs::path& name, const Folder& to, const fs::path& target,
                  const std::function<void()>& before) const {
  const int here = descriptor_.number();
  const int there = to.descriptor_.number();
  if (renameat2(here, name.c_str(), there, target.c_str(), RENAME_NOREPLACE) == 0) {
    return true;
  }
  // After EEXIST no link is tried, so that `errno` reaches the next check unchanged. Otherwise
  // that check sees the error of linkat, which may find the name taken by now.
  if (errno != EEXIST && linkat(here, name.c_str(), there, target.c_str(), 0) == 0) {
    remove(name);
    return true;
  }
  if (errno == EEXIST) {
    return false;
  }
  if (before) {
    before();
  }
  try {
    // The file is closed at once, as just its name is needed. Whoever took the name since the
    // attempts above keeps it, and the result is false.
    to.open(target, File::Use::CREATE);
  } catch (const fs::filesystem_error& error) {
    if (error.code() == std::errc::file_exists) {
      return false;
    }
    throw;
  }
  try {
    // Some clouds' folders upload files in the background, and the empty one could arrive last. Reading it waits for
    // that.
    to.open(target, File::Use::READ).read(0, 1);
    replace(name, to, target);
  } catch (const fs::filesystem_error&) {
    // Takes the placeholder away again. A failure here is ignored, so that the caller gets the
    // first error.
    unlinkat(there, target.c_str(), 0);
    throw;
  }
  return true;
}

void Folder::flush() const {
  // A descriptor opened with O_PATH can't be flushed, so the folder is opened again for reading.
  // If that isn't permitted, the loop doesn't run.
  const Descriptor readable(openat(descriptor_.number(), ".", O_RDONLY | O_DIRECTORY | O_CLOEXEC));
  while (readable && fsync(readable.number()) != 0) {
    if (errno == EIO || errno == EROFS || errno == ENOSPC || errno == EDQUOT) {
      fail("cannot flush", "");
    }
    if (errno != EINTR) {
      return;  // this disk can't flush a folder
    }
  }
}

void Folder::fail(const char* what, const fs::path& name) const {
  const std::error_code error(errno, std::generic_category());
  throw fs::filesystem_error(what, name.empty() ? path_ : path_ / name, error);
}

void remove_at(const fs::path& file) { Folder::of(file).remove(file.filename()); }

// The path is resolved first, because `Folder` refuses links.
void flush_name(const fs::path& path) { Folder::of(real_path(path)).flush(); }

}  // namespace qv_sdk::platform
