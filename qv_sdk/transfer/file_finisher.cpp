#include "qv_sdk/transfer/file_finisher.hpp"

#include <algorithm>
#include <exception>
#include <functional>
#include <list>
#include <map>
#include <set>
#include <utility>

#include "qv_sdk/platform/disks.hpp"
#include "qv_sdk/platform/folder.hpp"
#include "qv_sdk/text/utf8.hpp"

namespace qv_sdk::transfer {
namespace {

namespace fs = std::filesystem;
using platform::File;
using platform::Folder;

constexpr std::chrono::milliseconds MOMENT(1);

/// Flushes all folders with one wait for the disk. Returns false if that isn't possible.
bool flush_together(const std::set<fs::path>& folders) {
  std::list<File> opened;
  std::vector<const File*> pointers;
  try {
    for (const fs::path& folder : folders) {
      pointers.push_back(&opened.emplace_back(Folder(folder).open(".", File::Use::READ)));
    }
  } catch (const fs::filesystem_error&) {
    return false;
  }
  return std::ranges::all_of(platform::flush_together(pointers), std::identity());
}

/// Flushes the folders, and returns the failures by folder.
std::map<fs::path, std::exception_ptr> flush(const std::set<fs::path>& folders) {
  std::map<fs::path, std::exception_ptr> failures;
  if (!flush_together(folders)) {
    for (const fs::path& folder : folders) {
      try {
        Folder(folder).flush();
      } catch (const fs::filesystem_error&) {
        failures.emplace(folder, std::current_exception());
      }
    }
  }
  return failures;
}

}  // namespace

struct FileFinisher::UnfinishedFile {
  std::shared_ptr<PartFile> file;
  std::string bytes;
  std::string name;
  PathText target;
  bool replaces = false;
  bool is_in_place = false;
  std::exception_ptr failure{};
  bool is_over = false;
  loop::Condition over{};

  /// Does a step, unless an earlier one has failed. Keeps what it throws, so that the other files go on.
  void attempt(const auto& step) {
    try {
      if (!failure) {
        step();
      }
    } catch (...) {
      failure = std::current_exception();
    }
  }

  /// Returns the folders that may have a new name in them: the file's own, and those above it up to the destination,
  /// since any of them may have been created for it. Those above the target of a link existed before.
  std::set<fs::path> changed_folders() const {
    if (!is_in_place) {
      return {};
    }
    fs::path folder = fs::path(target).parent_path();
    std::set<fs::path> changed{folder};
    for (fs::path made = text::to_path(name).lexically_normal().parent_path();
         !made.empty() && made.filename() == folder.filename(); made = made.parent_path()) {
      folder = folder.parent_path();
      changed.insert(folder);
    }
    return changed;
  }
};

awaitable<bool> FileFinisher::finish(std::shared_ptr<PartFile> file, std::string bytes, const Place& place) {
  const bool is_large = file->begun().has_value();  // it may take seconds, and no other has to wait for that
  const auto unfinished = std::make_shared<UnfinishedFile>(std::move(file), std::move(bytes), place.trace.name,
                                                           place.target, place.trace.replaces);
  if (is_large) {
    const CountingGate::Permit permit = co_await large_files_limit_.acquire();
    co_await pool_.run([unfinished] { finish_all({unfinished}); });
  } else {
    co_await finish_in_group(unfinished);
  }
  if (unfinished->failure) {
    std::rethrow_exception(unfinished->failure);
  }
  co_return unfinished->is_in_place;
}

awaitable<void> FileFinisher::finish_in_group(std::shared_ptr<UnfinishedFile> file) {
  next_group_.push_back(file);
  if (!std::exchange(is_gathering_, true)) {
    co_await loop::sleep(MOMENT);
    const CountingGate::Permit permit = co_await groups_limit_.acquire();
    is_gathering_ = false;
    const auto group = std::exchange(next_group_, {});
    co_await pool_.run([group] { finish_all(group); });
    for (const auto& each : group) {
      each->is_over = true;
      each->over.notify();
    }
  }
  co_await file->over.wait([&] { return file->is_over; });
}

/// Does each step for all files before the next step: the first file that waits for the disk then waits for all.
void FileFinisher::finish_all(const std::vector<std::shared_ptr<UnfinishedFile>>& files) {
  for (const auto& each : files) {
    each->attempt([&] { each->file->record_begin(); });
  }
  std::vector<PartFile*> written;
  for (const auto& each : files) {
    each->attempt([&] {
      if (!each->file->begun()) {
        each->file->write(std::exchange(each->bytes, {}));
        written.push_back(each->file.get());
      }
    });
  }
  PartFile::finish_together(written);
  for (const auto& each : files) {
    each->attempt([&] { each->file->finish(std::exchange(each->bytes, {})); });
  }
  record_finished(files);
  for (const auto& each : files) {
    each->attempt([&] { each->is_in_place = each->file->put_in_place(each->name, each->target, each->replaces); });
  }
  flush_names(files);
}

void FileFinisher::record_finished(const std::vector<std::shared_ptr<UnfinishedFile>>& files) {
  std::vector<PartFile*> finished;
  for (const auto& each : files) {
    if (!each->failure) {
      finished.push_back(each->file.get());
    }
  }
  try {
    PartFile::record_together(finished);
  } catch (const fs::filesystem_error&) {  // each file tries by itself, and fails  NOLINT(bugprone-empty-catch)
  }
}

/// Flushes each folder once. If that fails, so does every file in it: a power cut could take the names back.
void FileFinisher::flush_names(const std::vector<std::shared_ptr<UnfinishedFile>>& files) {
  std::set<fs::path> folders;
  for (const auto& each : files) {
    folders.merge(each->changed_folders());
  }
  for (const auto& [folder, failure] : flush(folders)) {
    for (const auto& each : files) {
      if (each->changed_folders().contains(folder)) {
        each->failure = failure;
      }
    }
  }
}

}  // namespace qv_sdk::transfer
