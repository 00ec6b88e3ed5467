// A disk that fails in places, for tests of the real program. With this library in LD_PRELOAD, a process and its
// children find such a disk wherever the test has set a special bit among a file's or folder's permissions. Other
// processes, such as the test, aren't affected.

#undef _FORTIFY_SOURCE  // which defines some of these functions in the headers

#include <dlfcn.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <unistd.h>

#include <cerrno>
#include <cstdarg>
#include <filesystem>

namespace {

constexpr mode_t DEAD = S_ISUID;  ///< a file or folder to which nobody gets, or in which nothing can be created
constexpr mode_t WORN = S_ISGID;  ///< a file that can't be read, or a folder of a disk with little free space

constexpr off_t MAX_FILE_SIZE = 4 << 20;  ///< of a file that is written, as 4 GB are on many USB sticks

constexpr fsblkcnt_t FREE = (16 << 20) + 1'500'000;

bool is(mode_t mark, int folder, const char* name) {
  struct stat found{};
  return fstatat(folder, name, &found, AT_SYMLINK_NOFOLLOW | AT_EMPTY_PATH) == 0 && (found.st_mode & mark) != 0;
}

template <class Result>
Result fail(int error) {
  errno = error;
  return static_cast<Result>(-1);
}

}  // namespace

/// Calls the function of the C library whose place the caller takes.
#define NEXT(name, ...) reinterpret_cast<decltype(&(name))>(dlsym(RTLD_NEXT, #name))(__VA_ARGS__)

#pragma GCC visibility push(default)
extern "C" {

int lstat(const char* path, struct stat* found) noexcept {
  const std::filesystem::path folder = std::filesystem::path(path).parent_path();
  return is(DEAD, AT_FDCWD, path) || is(DEAD, AT_FDCWD, folder.c_str()) ? fail<int>(EIO) : NEXT(lstat, path, found);
}

int openat(int folder, const char* name, int flags, ...) {
  va_list more;
  va_start(more, flags);
  const mode_t mode = (flags & O_CREAT) != 0 ? va_arg(more, mode_t) : 0;
  va_end(more);
  const bool is_refused = is(DEAD, folder, name) || ((flags & O_CREAT) != 0 && is(DEAD, folder, ""));
  return is_refused ? fail<int>(EIO) : NEXT(openat, folder, name, flags, mode);
}

ssize_t pread(int file, void* bytes, size_t size, off_t offset) {
  return is(WORN, file, "") ? fail<ssize_t>(EIO) : NEXT(pread, file, bytes, size, offset);
}

off_t lseek(int file, off_t offset, int from) noexcept {
  const bool is_written = (fcntl(file, F_GETFL) & O_ACCMODE) == O_WRONLY;
  return is_written && offset > MAX_FILE_SIZE ? fail<off_t>(EINVAL) : NEXT(lseek, file, offset, from);
}

int statvfs(const char* path, struct statvfs* found) noexcept {
  const int result = NEXT(statvfs, path, found);
  if (is(WORN, AT_FDCWD, path)) {
    found->f_frsize = 1;
    found->f_bavail = FREE;
  }
  return result;
}

}  // extern "C"
#pragma GCC visibility pop
