/*
 * Compares what the disk holds under a file's final and partial names with the size and time in
 * its trace, to tell a whole file from one that is only begun. Both names are resolved inside the
 * root before either is examined. Repairs come before the verdict, since an interrupted naming can
 * leave both names in use. They also update the statuses already read, so the checks that follow
 * need no second look at the disk.
 */
#include "qv_sdk/transfer/leftovers.hpp"

#include <utility>

#include "qv_sdk/paths.hpp"
#include "qv_sdk/platform/folder.hpp"
#include "qv_sdk/work.hpp"

namespace qv_sdk::transfer {
namespace {

namespace fs = std::filesystem;
using platform::File;

/// Some disks keep times to two seconds, and only once the file is no longer in memory.
bool is_same(FileTime written, FileTime found) {
  // A time without a fraction of a second counts as coarse: 10:00:03.4 matches a found 10:00:02.0,
  // but not a found 10:00:02.1.
  const bool is_coarse = std::chrono::floor<std::chrono::seconds>(found) == found;
  return written == found || (is_coarse && std::chrono::abs(written - found) <= std::chrono::seconds(2));
}

bool is_all_of(const Trace& trace, const std::optional<File::Status>& file) {
  // An unknown size becomes -1, which no file has, so such a trace matches nothing.
  return file && file->is_regular && std::cmp_equal(trace.size.value_or(-1), file->size) && trace.written &&
         is_same(*trace.written, file->modified);
}

}  // namespace

fs::path real_path_of(const fs::path& root, const std::string& name) {
  try {
    return resolve_for_write(root, name);
  } catch (const PathEscapeError&) {
    throw work::PermanentError("download.path_refused", {{"path", name}});
  }
}

bool FilesOnDisk::is_whole(const Trace& trace) const {
  // If both match, the partial file still awaits its name, and `begun` reports it instead.
  return is_all_of(trace, existing) && !is_all_of(trace, partial);
}

std::optional<std::int64_t> FilesOnDisk::begun(const Trace& trace) const {
  const bool is_there = partial && (!trace.written || is_all_of(trace, partial));
  return is_there ? std::optional(static_cast<std::int64_t>(partial->size)) : std::nullopt;
}

FilesOnDisk find(const fs::path& root, const std::string& name, const std::string& part) {
  FilesOnDisk found{.target = real_path_of(root, name), .part = real_path_of(root, part)};
  found.existing = platform::status_of(found.target);
  found.partial = platform::status_of(found.part);
  return found;
}

FilesOnDisk find_repaired(const fs::path& root, const Trace& trace) {
  FilesOnDisk found = find(root, trace.name, trace.part);
  // An empty file stays if the trace's size is 0 and no partial file is left, since it is then the
  // finished file. An unknown size counts as not 0.
  const bool is_placeholder =
      trace.holds_name && found.has_file() && found.existing->size == 0 && (found.partial || trace.size != 0);
  if (is_placeholder) {
    platform::remove_at(found.target);
    found.existing.reset();
  } else if (found.partial && found.has_file() && fs::equivalent(found.part, found.target)) {
    // Both names lead to one file here, so its bytes stay under `target`.
    platform::remove_at(found.part);
    found.partial.reset();
  }
  return found;
}

std::optional<std::string> leftover_of(const fs::path& root, const Trace& trace) {
  const FilesOnDisk found = find_repaired(root, trace);
  if (found.is_whole(trace)) {
    return trace.replaces ? std::nullopt : std::optional(trace.name);
  }
  return found.begun(trace) ? std::optional(trace.part) : std::nullopt;
}

}  // namespace qv_sdk::transfer
