#pragma once

#include <cstddef>
#include <cstdint>
#include <deque>
#include <functional>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "qv_core/cleanup.hpp"
#include "qv_core/run/file_list.hpp"
#include "qv_core/run/manager.hpp"
#include "qv_core/run/owners.hpp"
#include "qv_core/run/removal.hpp"
#include "qv_core/storage/reserved_space.hpp"

namespace qv_core {
class DiskThreads;
}

namespace qv_core::run {

inline constexpr std::size_t GONE_KEYS_CAP = 100;  ///< in one event; after a larger change, clients ask anew

using Keys = std::shared_ptr<const std::vector<std::string>>;  ///< shared, since there may be a hundred thousand

/// Changes a project's files as a person asks: on the disk first, then in the project's records and in what is counted
/// of it. Then it tells all interfaces. A project without records has no files, which is an error for `rename` alone.
/// All functions throw UnknownProject if the project is gone by the time that its folder is locked.
class FileChanges {
 public:
  struct Services {
    CorePaths paths;
    loop::ThreadPool& pool;
    DiskThreads& disks;
    ProjectRepository& projects;
    FileReservations& reservations;
    RunManager& runs;
    Broadcaster& events;
    storage::ReservedSpace reserved_space;
    thumbs::ThumbQueue& thumbs;
    thumbs::Covers& covers;
  };

  explicit FileChanges(Services services) : services_(std::move(services)) {}

  /// Marks these files, or all files if `keys` is null. Returns how many files those are. Marking a million takes
  /// seconds: what is marked by its key meanwhile keeps that later mark.
  awaitable<std::int64_t> mark(std::string project_id, Keys keys, Marks marks);

  struct DiscardResult {
    std::int64_t items = 0;
    cleanup::Removal removal{};
  };

  /// Throws files away for good: no later run fetches them again, even if the disk doesn't give them up, or if they
  /// stay because another project has them, too. Throws FileError if nobody knows that. Their thumbnails go too, and a
  /// cover that was made of one. So do their partial files, unless a run is working on the project. On a full disk,
  /// files go only if that can be put on record.
  awaitable<DiscardResult> discard(std::string project_id, Keys keys);

  /// Gives a file another name in its folder. Returns its new path from the destination. Throws FileError if the file
  /// isn't there, if another file has that name, or if another project has the file, too: it would lose it.
  awaitable<std::string> rename(std::string project_id, std::string key, std::string name);

  /// Held by the one task that may move or delete files of a project and its neighbours: between reading a path and
  /// deleting what lies there, another file could come to lie there. `project` is as it was when the folder was locked.
  struct ProjectLock {
    std::unique_ptr<Owners> owners;
    FileReservations::FolderLock folder_lock;
    Project project;
  };

  /// Throws DiskTimeout if the destination's disk doesn't answer.
  awaitable<ProjectLock> lock_project(std::string project_id);

  // For deletions. The caller keeps the project from running. If the task is cancelled, the files that are left by then
  // stay.

  /// Deletes all that the project has downloaded, whichever plug-ins it has had, but for what others have, too. They
  /// may run meanwhile. The caller has made sure that the deletion can be put on record. Throws FileError if the
  /// records of the project or of a neighbour can't be read. `on_progress` is called before the first file goes, and
  /// whenever more are gone.
  awaitable<cleanup::Removal> remove_all(const ProjectLock& lock, RemovalState state,
                                         std::function<void(const RemovalState&)> on_progress);

  /// Removes the project's destination if the core has made it, no other project uses it, and nothing is left there.
  /// Returns whether the folder was removed.
  awaitable<bool> remove_destination(const ProjectLock& lock);

  /// Deletes the partial files, which nothing can continue once the project's own folder is gone.
  awaitable<void> remove_partial_files(std::string project_id);

  /// Calls the function of that name in `neighbours.hpp` for `paths`, or if that is null, for all files of the project.
  /// Only logs a failure.
  awaitable<void> copy_versions_to_neighbours(Project project, std::vector<Neighbour> neighbours,
                                              Paths paths = nullptr);

 private:
  /// A request to mark all files of a project. Those for one project are carried out one after the other.
  struct MarkAllRequest {
    std::string project_id;
    std::deque<std::pair<Keys, Marks>> later{};  ///< what was marked by keys since the request
  };
  awaitable<std::int64_t> mark_all(std::string project_id, Marks marks);
  awaitable<std::int64_t> write_marks(std::string project_id, Keys keys, Marks marks);

  Services services_;
  loop::Condition locks_changed_;
  qv_sdk::Claims<> marking_locks_{[this] { locks_changed_.notify(); }};
  std::vector<std::weak_ptr<MarkAllRequest>> mark_all_requests_;
};

}  // namespace qv_core::run
