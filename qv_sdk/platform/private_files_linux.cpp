/*
 * Creates files and folders for their owner alone, and gives a file the owner, group and rights of
 * a model. Creation doesn't rely on a test beforehand: the kernel decides who comes first, and
 * "exists" is told apart from real failures by errno.
 */
#include <fcntl.h>
#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <array>
#include <cerrno>

#include "qv_sdk/platform/private_files.hpp"

namespace qv_sdk::platform {
namespace {

namespace fs = std::filesystem;

// Call it straight after the failed system call, since it reads errno, which another call may
// overwrite.
void throw_unless_it_exists(const fs::path& path) {
  if (const std::error_code error(errno, std::generic_category()); error != std::errc::file_exists) {
    throw fs::filesystem_error("cannot create", path, error);
  }
}

}  // namespace

bool create_private_file(const fs::path& file) {
  const int descriptor = open(file.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, S_IRUSR | S_IWUSR);
  if (descriptor < 0) {
    throw_unless_it_exists(file);
    return false;
  }
  close(descriptor);
  return true;
}

void copy_owner_and_permissions(const fs::path& file, const fs::path& model) {
  constexpr auto UNCHANGED = static_cast<gid_t>(-1);
  struct stat shared{};
  if (stat(model.c_str(), &shared) != 0 ||
      (shared.st_uid != geteuid() && chown(file.c_str(), shared.st_uid, UNCHANGED) != 0)) {
    throw fs::filesystem_error("cannot share", file, std::error_code(errno, std::generic_category()));
  }
  // The group is changed apart from the owner, since its failure is tolerated: the file then
  // merely gets no rights for a group.
  bool is_same_group = chown(file.c_str(), UNCHANGED, shared.st_gid) == 0;

  // With an access list, the group's bits say what those on the list may do at most. A new file may inherit one from
  // its folder.
  constexpr const char* LIST = "system.posix_acl_access";
  std::array<char, 4096> list{};
  if (const ssize_t size = getxattr(model.c_str(), LIST, list.data(), list.size()); size >= 0) {
    is_same_group = is_same_group && setxattr(file.c_str(), LIST, list.data(), static_cast<std::size_t>(size), 0) == 0;
  } else {
    // ENODATA means that the model has no list, ENOTSUP that its file system keeps none. After
    // another error, such as ERANGE for a list over 4096 bytes, the model's list is unknown, so
    // the group gets nothing.
    is_same_group = is_same_group && (errno == ENODATA || errno == ENOTSUP);
    removexattr(file.c_str(), LIST);
  }
  // Set last, since chown may clear the set-user-ID and set-group-ID bits. If the group couldn't
  // be matched, 0664 becomes 0604.
  const auto rights = static_cast<fs::perms>(shared.st_mode) & fs::perms::mask;
  fs::permissions(file, is_same_group ? rights : rights & ~fs::perms::group_all);
}

void create_private_folder(const fs::path& folder) {
  if (fs::is_directory(folder)) {
    return;
  }
  const fs::path full_path = fs::absolute(folder);
  // Makes the parents first. "/a/b/" has no file name, so its first parent is "/a/b" and only the
  // second is "/a".
  create_private_folder((full_path.has_filename() ? full_path : full_path.parent_path()).parent_path());
  if (mkdir(full_path.c_str(), S_IRWXU) != 0) {
    // Another process may have made the folder since the test above, which is as good.
    throw_unless_it_exists(folder);
  }
}

}  // namespace qv_sdk::platform
