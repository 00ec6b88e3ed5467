#include <fcntl.h>
#include <linux/magic.h>
#include <sys/stat.h>
#include <sys/statfs.h>
#include <unistd.h>

#include <cstdint>
#include <fstream>
#include <map>
#include <string>
#include <string_view>

#include "qv_sdk/platform/checked.hpp"
#include "qv_sdk/platform/disks.hpp"
#include "qv_sdk/platform/real_path.hpp"
#include "qv_sdk/text/digits.hpp"
#include "qv_sdk/text/split.hpp"

namespace qv_sdk::platform {
namespace {

constexpr std::size_t MIN_FILES = 8;
constexpr std::uint64_t MAX_UNWRITTEN = 64 << 10;  ///< KB

/// Returns whether syncfs can be relied on for the disk of this file. On these file systems, it returns only once the
/// disk has emptied its own cache. It fails for lost data since Linux 5.8.
bool is_reliable(int file) {
  struct statfs found{};
  return fstatfs(file, &found) == 0 &&
         (found.f_type == EXT4_SUPER_MAGIC || found.f_type == XFS_SUPER_MAGIC || found.f_type == BTRFS_SUPER_MAGIC);
}

/// Returns whether little waits to be written on all disks together: the system doesn't tell how much it is for one.
bool is_little_unwritten() {
  std::ifstream meminfo("/proc/meminfo");
  for (std::string word; meminfo >> word;) {
    if (std::uint64_t kilobytes = 0; word == "Dirty:" && meminfo >> kilobytes) {
      return kilobytes < MAX_UNWRITTEN;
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

/// The system writes a blank in its list of mounts as "\040", and other special characters likewise.
std::string unescaped(std::string_view word) {
  std::string text;
  while (!word.empty()) {
    const bool is_escaped = word.front() == '\\' && word.size() > 3;
    text += is_escaped ? static_cast<char>((word[1] - '0') * 64 + (word[2] - '0') * 8 + word[3] - '0') : word.front();
    word.remove_prefix(is_escaped ? 4 : 1);
  }
  return text;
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
  for (const auto& [disk, indices] : disks) {
    if (indices.size() >= MIN_FILES && flush_disk(files[indices.front()]->number())) {
      for (const std::size_t index : indices) {
        is_flushed[index] = true;
      }
    }
  }
  return is_flushed;
}

void flush_disk_of(const std::filesystem::path& folder) {
  const Descriptor descriptor(checked(open(folder.c_str(), O_RDONLY | O_CLOEXEC), "open"));
  checked(syncfs(descriptor.number()), "syncfs");
}

/// Takes what is known without asking the disk, since its server may be away.
bool is_mounted(const std::filesystem::path& folder) {
  struct statx found{};
  return statx(AT_FDCWD, folder.c_str(), AT_STATX_DONT_SYNC, 0, &found) == 0 &&
         (found.stx_attributes & STATX_ATTR_MOUNT_ROOT) != 0;
}

std::filesystem::path mount_of(const std::filesystem::path& path) {
  std::filesystem::path folder = real_path(path);
  while (folder.has_relative_path() && !is_mounted(folder)) {
    folder = folder.parent_path();
  }
  return folder.has_relative_path() ? folder : std::filesystem::path();
}

void ensure_mounted(const std::filesystem::path& mount) {
  if (!mount.empty() && !is_mounted(mount)) {
    throw std::filesystem::filesystem_error("its disk is gone", mount, make_error_code(std::errc::no_such_device));
  }
}

/// If several disks are mounted in one folder, the last line has the one that can be seen.
Mounts::Mounts() : ids_{{"/", 0}} {
  std::ifstream list("/proc/self/mountinfo");
  for (std::string line; std::getline(list, line);) {
    std::string_view words = line;  // the id, three that don't matter here, and the folder
    const std::string id(text::consume_until(words, " "));
    for (int i = 0; i < 3; ++i) {
      text::consume_until(words, " ");
    }
    ids_.insert_or_assign(unescaped(text::consume_until(words, " ")), text::whole_number(id).value_or(0));
  }
}

Mounts::Mount Mounts::find_mount(const std::filesystem::path& path) const {
  for (std::filesystem::path folder = path;; folder = folder.parent_path()) {
    if (const auto found = ids_.find(folder.native()); found != ids_.end()) {
      return {found->second, found->first};
    }
    if (!folder.has_relative_path()) {
      return {ids_.at("/"), "/"};
    }
  }
}

std::optional<std::filesystem::path> Mounts::path_on_other_disk(const std::filesystem::path& path) const {
  constexpr int MAX_LINKS = 40;  // as the system has it
  return path_on_other_disk(find_mount(path), path, MAX_LINKS);
}

std::optional<std::filesystem::path> Mounts::path_on_other_disk(const Mount& disk, const std::filesystem::path& path,
                                                                int links) const {
  if (find_mount(path).id != disk.id) {
    return path;
  }
  std::filesystem::path here = disk.folder;
  for (auto step = std::next(path.begin(), std::distance(here.begin(), here.end())); step != path.end(); ++step) {
    if (*step == ".") {
      continue;
    }
    const bool is_up = *step == "..";
    std::filesystem::path next = is_up ? here.parent_path() : here / *step;
    const bool is_off = is_up ? find_mount(next).id != disk.id : ids_.contains(next.native());
    std::error_code is_none;
    const std::filesystem::path target =
        is_off || is_up ? std::filesystem::path() : std::filesystem::read_symlink(next, is_none);
    if (is_off || !target.empty()) {
      std::filesystem::path way = is_off ? next : here / target;
      while (++step != path.end()) {
        way /= *step;
      }
      return links > 0 ? path_on_other_disk(disk, way, links - 1) : std::nullopt;
    }
    here = std::move(next);
  }
  return std::nullopt;
}

}  // namespace qv_sdk::platform
