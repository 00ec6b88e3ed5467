#include <fcntl.h>
#include <linux/magic.h>
#include <sys/stat.h>
#include <sys/statfs.h>
#include <unistd.h>

#include <cstdint>
#include <fstream>
#include <map>
#include <string>

#include "qv_sdk/platform/disks.hpp"

namespace qv_sdk::platform {
namespace {

constexpr std::size_t MANY = 8;
constexpr std::uint64_t MOST_UNWRITTEN = 64 << 10;  ///< KB

/// Returns whether syncfs can be relied on for the disk of this file. On these file systems, it returns only once the
/// disk has emptied its own cache. It fails for lost data since Linux 5.8.
bool is_reliable(int file) {
  struct statfs found{};
  return fstatfs(file, &found) == 0 &&
         (found.f_type == EXT4_SUPER_MAGIC || found.f_type == XFS_SUPER_MAGIC || found.f_type == BTRFS_SUPER_MAGIC);
}

/// Returns whether little waits to be written on all disks together: the system doesn't tell how much it is for one.
bool is_little_unwritten() {
  std::ifstream figures("/proc/meminfo");
  for (std::string word; figures >> word;) {
    if (std::uint64_t kilobytes = 0; word == "Dirty:" && figures >> kilobytes) {
      return kilobytes < MOST_UNWRITTEN;
    }
  }
  return false;
}

/// Flushes the whole disk of a file. Returns false unless all is on the disk.
///
/// A file system that has given up, as it does when it can't write its journal, may let syncfs succeed without having
/// done anything. fdatasync fails then, and has nothing left to do otherwise. It gets a descriptor of its own, since
/// each descriptor is told of a lost write only once, and a later flush of `file` must still fail for it.
bool flush_disk(int file) {
  if (!is_reliable(file) || !is_little_unwritten() || syncfs(file) != 0) {
    return false;
  }
  const Descriptor another(open(("/proc/self/fd/" + std::to_string(file)).c_str(), O_RDONLY | O_CLOEXEC));
  return another && fdatasync(another.number()) == 0;
}

}  // namespace

std::vector<bool> flush_together(std::span<const File* const> files) {
  std::map<dev_t, std::vector<std::size_t>> disks;
  for (std::size_t i = 0; i < files.size(); ++i) {
    if (struct stat found{}; fstat(files[i]->number(), &found) == 0) {
      disks[found.st_dev].push_back(i);
    }
  }
  std::vector<bool> is_flushed(files.size());
  for (const auto& [disk, places] : disks) {
    if (places.size() >= MANY && flush_disk(files[places.front()]->number())) {
      for (const std::size_t place : places) {
        is_flushed[place] = true;
      }
    }
  }
  return is_flushed;
}

std::filesystem::path mount_of(std::filesystem::path folder) {
  struct stat here{};
  if (stat(folder.c_str(), &here) != 0) {
    return {};
  }
  struct stat above{};
  while (folder.has_relative_path() && stat(folder.parent_path().c_str(), &above) == 0 && above.st_dev == here.st_dev) {
    folder = folder.parent_path();
  }
  return folder;
}

}  // namespace qv_sdk::platform
