// Disks that few machines have, for tests of the real program: mounting one takes special rights. With this library in
// LD_PRELOAD, a process and its children find one in every folder with one of these names. For that, it looks at the
// paths that the process passes to the C library.
//
// - "ignores-case" ignores the case of names. Like the drivers of some disks, it stores all names in lower case, and
//   without the dots at their ends. Other processes, such as the test, have to use the stored names.
// - "decomposes" stores "ü" as a "u" with dots of their own, as disks of Macs do.
// - "share" is a share whose server may be away: no call with a path in it returns while a file called "away" lies
//   beside it. The test writes the list of mounts in which the process finds it, and names that in MOUNTS.
// - "stick" has a disk mounted in it while its sticky bit is set, as `UsbStick` does.
//
// REMOVAL_TAKES is the time in milliseconds that each removal of a file takes, as on a share far away.

#include <dlfcn.h>
#include <fcntl.h>
#include <linux/stat.h>
#include <sys/syscall.h>

#include <bit>
#include <chrono>
#include <cstdint>
#include <cstdlib>
#include <filesystem>
#include <locale>
#include <regex>
#include <string>
#include <thread>

namespace {

/// An argument or result of any function below. Numbers and pointers are passed in the same registers, so that one type
/// of function fits all.
using Word = std::intptr_t;
using Function = Word (*)(Word, Word, Word, Word, Word, Word, Word);

/// Replaces an argument that is a path by the stored path, which this object owns.
class Stored {
 public:
  Stored(Word& path) : Stored(AT_FDCWD, path) {}
  Stored(Word folder, Word& path, bool is_path = true) {
    if (is_path) {
      const std::string given = std::bit_cast<const char*>(path);
      const std::string above = given.starts_with('/') ? "" : path_of(static_cast<int>(folder)) + '/';
      whole_ = above + given;
      if (const std::size_t disk = whole_.find("/ignores-case/"); disk != std::string::npos) {
        for (std::size_t i = disk; i < whole_.size(); ++i) {
          whole_[i] = std::tolower(whole_[i], std::locale::classic());
        }
        whole_ = std::regex_replace(whole_, std::regex(R"(([^./])\.+(?=/|$))"), "$1");
      }
      if (whole_.find("/decomposes/") != std::string::npos) {
        whole_ = std::regex_replace(whole_, std::regex("\u00fc"), "u\u0308");
      }
      const char* const mounts = getenv("MOUNTS");
      if (whole_ == "/proc/self/mountinfo" && mounts != nullptr) {
        whole_ = mounts;
      }
      if (const std::size_t share = (whole_ + '/').find("/share/"); share != std::string::npos) {
        while (std::filesystem::exists(whole_.substr(0, share) + "/away")) {
          std::this_thread::sleep_for(std::chrono::milliseconds(10));
        }
      }
      path = std::bit_cast<Word>(whole_.c_str() + above.size());
    }
  }

 private:
  static std::string path_of(int folder) {
    std::error_code unknown;
    return std::filesystem::read_symlink(
        folder == AT_FDCWD ? "/proc/self/cwd" : "/proc/self/fd/" + std::to_string(folder), unknown);
  }

  std::string whole_;
};

}  // namespace

/// Takes the place of a function of the C library. The other parameters are its paths, each after the descriptor of the
/// folder that it is relative to, if the function takes one.
#define STORE(name, ...)                                                                                            \
  extern "C" [[gnu::visibility("default")]] Word store_##name(Word, Word, Word, Word, Word, Word, Word) asm(#name); \
  Word store_##name(Word a, Word b, Word c, Word d, Word e, Word f, Word g) {                                       \
    static const auto next = reinterpret_cast<Function>(dlsym(RTLD_NEXT, #name));                                   \
    const Stored paths[] = {__VA_ARGS__};                                                                           \
    return next(a, b, c, d, e, f, g);                                                                               \
  }

/// A path is its second argument, and the result is written to its last.
extern "C" [[gnu::visibility("default")]] Word store_statx(Word, Word, Word, Word, Word) asm("statx");
Word store_statx(Word folder, Word path, Word flags, Word mask, Word answer) {
  static const auto next = reinterpret_cast<Function>(dlsym(RTLD_NEXT, "statx"));
  const Stored stored(folder, path);
  const Word result = next(folder, path, flags, mask, answer, 0, 0);
  const std::filesystem::path asked = std::bit_cast<const char*>(path);
  auto* const found = std::bit_cast<struct statx*>(answer);
  if (result == 0 && asked.filename() == "stick" && (found->stx_mode & S_ISVTX) != 0) {
    found->stx_attributes |= STATX_ATTR_MOUNT_ROOT;
  }
  return result;
}

extern "C" [[gnu::visibility("default")]] Word store_unlinkat(Word, Word, Word) asm("unlinkat");
Word store_unlinkat(Word folder, Word path, Word flags) {
  static const auto next = reinterpret_cast<Function>(dlsym(RTLD_NEXT, "unlinkat"));
  static const char* const time = getenv("REMOVAL_TAKES");
  if (time != nullptr) {
    std::this_thread::sleep_for(std::chrono::milliseconds(std::atoi(time)));
  }
  const Stored stored(folder, path);
  return next(folder, path, flags, 0, 0, 0, 0);
}

STORE(access, {a})
STORE(chdir, {a})
STORE(chmod, {a})
STORE(chown, {a})
STORE(faccessat, {a, b})
STORE(fchmodat, {a, b})
STORE(fopen, {a})
STORE(fopen64, {a})
STORE(fstatat64, {a, b})
STORE(getxattr, {a})
STORE(link, {a}, {b})
STORE(linkat, {a, b}, {c, d})
STORE(listxattr, {a})
STORE(lstat, {a})
STORE(lstat64, {a})
STORE(mkdir, {a})
STORE(mkdirat, {a, b})
STORE(open, {a})
STORE(open64, {a})
STORE(openat, {a, b})
STORE(openat64, {a, b})
STORE(opendir, {a})
STORE(readlink, {a})
STORE(readlinkat, {a, b})
STORE(realpath, {a})
STORE(remove, {a})
STORE(removexattr, {a})
STORE(rename, {a}, {b})
STORE(renameat, {a, b}, {c, d})
STORE(renameat2, {a, b}, {c, d})
STORE(rmdir, {a})
STORE(setxattr, {a})
STORE(stat, {a})
STORE(stat64, {a})
STORE(statvfs, {a})
STORE(statvfs64, {a})
STORE(symlink, {a}, {b})
STORE(symlinkat, {a}, {b, c})
STORE(syscall, {b, c, a == SYS_openat2})
STORE(truncate, {a})
STORE(truncate64, {a})
STORE(unlink, {a})
STORE(utimensat, {a, b})
