/*
 * Turns system calls on files into exceptions that carry `errno` and the path. The public
 * constructor hands over to the private one with AT_FDCWD as the folder, so files opened by path
 * and files opened in a `Folder` take the same way. Reading, writing, truncating and flushing then
 * work on the descriptor, and `path_` serves for messages. The free functions work on names
 * instead, and `examine` tells a missing name from a failure for two of them.
 */
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>

#include "qv_sdk/platform/file.hpp"

namespace qv_sdk::platform {

namespace fs = std::filesystem;

namespace {

/// A time that 64 bits of nanoseconds don't hold becomes the nearest second that they do: they end in 2262.
FileTime read_time(const timespec& time) {
  using namespace std::chrono;
  // The second less leaves room for the nanoseconds added below: the maximum is 9,223,372,036.85
  // s, so LAST is 9,223,372,035 and even 999,999,999 ns more still fit.
  constexpr seconds LAST = floor<seconds>(nanoseconds::max()) - seconds(1);
  return FileTime(std::clamp(seconds(time.tv_sec), -LAST, LAST) + nanoseconds(time.tv_nsec));
}

File::Status read_status(const struct stat& found) {
  return {S_ISREG(found.st_mode), static_cast<std::uint64_t>(found.st_size), read_time(found.st_mtim)};
}

// Takes `errno` before anything else can change it, so nothing that may set it can come between
// the failed call and this one.
[[noreturn]] void fail_with(const char* what, const fs::path& path) {
  const std::error_code error(errno, std::generic_category());
  throw fs::filesystem_error(what, path, error);
}

/// Returns `std::nullopt` if nothing has the name.
std::optional<struct stat> examine(const fs::path& path) {
  struct stat found{};
  if (lstat(path.c_str(), &found) == 0) {
    return found;
  }
  // ENOTDIR means that a part of the path above is no folder, so nothing can have the name either.
  if (errno != ENOENT && errno != ENOTDIR) {
    fail_with("cannot examine", path);
  }
  return std::nullopt;
}

int flags_for(File::Use use) {
  switch (use) {
    case File::Use::READ:
      return O_RDONLY | O_NONBLOCK;
    case File::Use::APPEND:
      return O_WRONLY | O_CREAT | O_APPEND;
    case File::Use::CONTINUE:
      return O_WRONLY | O_APPEND;
    case File::Use::CREATE:
      // O_EXCL makes the check and the creation one step, and refuses even a link whose target is
      // missing.
      return O_WRONLY | O_CREAT | O_EXCL;
  }
  return O_RDONLY;
}

}  // namespace

File::File(const fs::path& path, Use use) : File(AT_FDCWD, path, path, use, 0) {}

File::File(int folder, const fs::path& name, fs::path path, Use use, int more_flags) : path_(std::move(path)) {
  // O_CLOEXEC is set while opening, since a program started by another thread could inherit the
  // file before a later call sets it. O_NOCTTY keeps a terminal from becoming the one that
  // controls this process.
  const int flags = flags_for(use) | more_flags | O_CLOEXEC | O_NOCTTY;
  descriptor_ = Descriptor(openat(folder, name.c_str(), flags, DEFFILEMODE));
  // In a process that was started without a standard stream, the file would otherwise pass for that stream.
  if (descriptor_ && descriptor_.number() <= STDERR_FILENO) {
    // Picks the lowest free number from 3 on. If that fails, the check below reports it.
    descriptor_ = Descriptor(fcntl(descriptor_.number(), F_DUPFD_CLOEXEC, STDERR_FILENO + 1));
  }
  if (!descriptor_) {
    fail("cannot open");
  }
}

File::Status File::status() const {
  struct stat found{};
  if (fstat(descriptor_.number(), &found) != 0) {
    fail("cannot examine");
  }
  return read_status(found);
}

// Leaves the file's position alone, as pread takes its own offset. For 10 bytes at offset 95 of a
// 100-byte file, the first round brings 5, the next gets 0 at offset 100, and the text is cut to
// 5.
std::string File::read(std::uint64_t offset, std::size_t size) const {
  std::string bytes(size, '\0');
  std::size_t filled = 0;
  while (filled < size) {
    const ssize_t count =
        pread(descriptor_.number(), bytes.data() + filled, size - filled, static_cast<off_t>(offset + filled));
    if (count == 0) {
      break;
    }
    if (count > 0) {
      filled += static_cast<std::size_t>(count);
    } else if (errno != EINTR) {
      fail("cannot read");
    }
  }
  bytes.resize(filled);
  return bytes;
}

void File::write(std::string_view bytes) {
  while (!bytes.empty()) {
    // The system may take just a part, so the rest is offered again. After a failure, the part
    // already taken stays in the file.
    if (const ssize_t count = ::write(descriptor_.number(), bytes.data(), bytes.size()); count >= 0) {
      bytes.remove_prefix(static_cast<std::size_t>(count));
    } else if (errno != EINTR) {
      fail("cannot write");
    }
  }
}

// Tries to seek to `size`, which writes nothing but fails beyond the file system's limit. Other
// errors don't count as a refusal. The old position is restored, since a file opened with CREATE
// is written there.
bool File::can_grow_to(std::uint64_t size) const {
  const off_t here = lseek(descriptor_.number(), 0, SEEK_CUR);
  const bool is_refused =
      lseek(descriptor_.number(), static_cast<off_t>(size), SEEK_SET) < 0 && (errno == EINVAL || errno == EFBIG);
  lseek(descriptor_.number(), here, SEEK_SET);
  return !is_refused;
}

void File::truncate(std::uint64_t size) {
  while (ftruncate(descriptor_.number(), static_cast<off_t>(size)) != 0) {
    if (errno != EINTR) {
      fail("cannot shorten");
    }
  }
}

void File::flush() {
  while (fdatasync(descriptor_.number()) != 0) {
    if (errno != EINTR) {
      fail("cannot flush");
    }
  }
}

void File::fail(const char* what) const { fail_with(what, path_); }

std::optional<File::Status> status_of(const fs::path& path) {
  const auto found = examine(path);
  return found ? std::optional(read_status(*found)) : std::nullopt;
}

std::optional<FileTime> changed_at(const fs::path& path) {
  const auto found = examine(path);
  // Programs can set the time of writing back, but a rename or such a change moves the other time
  // forward, so the later one counts.
  return found ? std::optional(std::max(read_time(found->st_mtim), read_time(found->st_ctim))) : std::nullopt;
}

std::string read_file(const fs::path& path) {
  const File file(path, File::Use::READ);
  // The size is asked once, before reading: what is appended in between is left out, and a file
  // that reports 0, as many in /proc do, gives "".
  return file.read(0, file.status().size);
}

bool exchange(const fs::path& one, const fs::path& other) {
  return renameat2(AT_FDCWD, one.c_str(), AT_FDCWD, other.c_str(), RENAME_EXCHANGE) == 0;
}

void remove_file(const fs::path& file) {
  if (unlink(file.c_str()) != 0 && errno != ENOENT && errno != ENOTDIR) {
    fail_with("cannot remove", file);
  }
}

std::error_code why_unwritable(const fs::path& folder) {
  // With the "." a plain file fails with ENOTDIR, instead of passing for a writable folder.
  // Creating a name needs both permissions, to write and to search.
  const fs::path inside = folder / ".";  // which only a folder has
  return access(inside.c_str(), W_OK | X_OK) == 0 ? std::error_code() : std::error_code(errno, std::generic_category());
}

bool is_disk_full(const std::error_code& error) {
  // `std::errc` has no value for an exceeded quota, so that is compared as a code, which matches
  // just the generic category that `fail_with` uses.
  return error == std::errc::no_space_on_device || error == std::error_code(EDQUOT, std::generic_category());
}

}  // namespace qv_sdk::platform
