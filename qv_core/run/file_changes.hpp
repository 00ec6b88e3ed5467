#pragma once

#include <cstddef>
#include <cstdint>
#include <deque>
#include <functional>
#include <memory>
#include <stdexcept>
#include <string>
#include <utility>
#include <vector>

#include "qv_core/cleanup.hpp"
#include "qv_core/run/file_list.hpp"
#include "qv_core/run/manager.hpp"
#include "qv_core/run/neighbours.hpp"
#include "qv_core/storage/spare_room.hpp"

namespace qv_core {
class DiskThreads;
}

namespace qv_core::run {

inline constexpr std::size_t GONE_KEYS_CAP = 100;  ///< in one event; after a larger change, clients ask anew

using Keys = std::shared_ptr<const std::vector<std::string>>;  ///< shared, since there may be a hundred thousand

/// Thrown when a file can't be changed as the person wants it. The file stays as it was.
class FileError : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
};

/// Changes a project's files as a person asks: on the disk first, then in the project's records and in what is counted
/// of it. Then it tells all interfaces. A project without records has no files, which is an error for `rename` alone.
/// All functions throw UnknownProject if the project is gone by the time that its turn comes.
class FileChanges {
 public:
  struct Services {
    CorePaths paths;
    loop::Pool& pool;
    DiskThreads& disks;
    ProjectRepository& projects;
    RunManager& runs;
    Broadcaster& events;
    storage::SpareRoom spare_room;
    thumbs::ThumbQueue& thumbs;
    thumbs::Covers& covers;
  };

  explicit FileChanges(Services services) : core_(std::move(services)) {}

  /// Marks these files, or all files if `keys` is null. Returns how many files those are. Marking a million takes
  /// seconds: what is marked by its key meanwhile keeps that later mark.
  awaitable<std::int64_t> mark(std::string project_id, Keys keys, Marks marks);

  struct Discarded {
    std::int64_t items = 0;
    cleanup::Removal removal{};
  };

  /// Throws files away for good: no later run fetches them again, even if the disk doesn't give them up. Their
  /// thumbnails go too, and a cover that was made of one. So do their partial files, unless a run is working on the
  /// project. On a full disk, files go only if that can be put on record.
  awaitable<Discarded> discard(std::string project_id, Keys keys);

  /// Gives a file another name in its folder. Returns its new path from the destination. Throws FileError if the file
  /// isn't there, or if another file has that name.
  awaitable<std::string> rename(std::string project_id, std::string key, std::string name);

  /// How far the removal of a project's files has come. Files go in the order of their names.
  struct RemovalState {
    qv_sdk::platform::FileTime since;  ///< when it began, by the disk's clock
    std::string last{};                ///< up to this name, nothing is touched any more
    bool is_resumed = false;           ///< another launch of the core has begun it, and people may have come in between
  };

  using NoteState = std::function<void(const RemovalState&)>;

  /// Deletes all that the project has downloaded, whichever plug-ins it has had, but for what others have, too. They
  /// may run meanwhile. The caller keeps the project from running, and has made sure that the deletion can be put on
  /// record. Throws FileError if the records of the project or of a neighbour can't be read. If the task is cancelled,
  /// the files that are left by then stay. `note` is called before the first file goes, and whenever more are gone.
  awaitable<cleanup::Removal> remove_all(std::string project_id, Disk disk, RemovalState state, NoteState note);

  /// Removes the project's destination if the core has made it, no other project uses it, and nothing is left there.
  /// Returns whether the folder was removed.
  awaitable<bool> remove_destination(std::string project_id, Disk disk);

 private:
  /// Held by the one task that may move or delete files of a project: between reading a path and deleting what lies
  /// there, another file could come to lie there. `project` is as it was when the turn began.
  struct Turn {
    qv_sdk::Claims<>::Claim claim;
    Project project;
  };
  awaitable<Turn> turn_of(std::string project_id);

  /// Returns the threads for work on the project's files, once their disk answers. To be awaited before a turn, since
  /// one that has begun may never end there.
  awaitable<loop::Pool*> disk_of(const std::string& project_id);
  awaitable<cleanup::Removal> remove_in_portions(const Project& project, const Disk& disk, RemovalState state,
                                                 const NoteState& note, NeighbourRecords& records, loop::Pool& threads);
  std::vector<Neighbour> active_neighbours(const Project& project, const Disk& disk, std::int64_t latest_run) const;

  /// A request to mark all files of a project. Those for one project are carried out one after the other.
  struct MarkingAll {
    std::string project_id;
    std::deque<std::pair<Keys, Marks>> later{};  ///< what was marked by keys since the request
  };
  awaitable<std::int64_t> mark_all(std::string project_id, Marks marks);
  awaitable<std::int64_t> write_marks(std::string project_id, Keys keys, Marks marks);

  Services core_;
  loop::Condition turn_is_over_;
  qv_sdk::Claims<> turns_{[this] { turn_is_over_.notify(); }};
  qv_sdk::Claims<> marking_turns_{[this] { turn_is_over_.notify(); }};
  std::vector<std::weak_ptr<MarkingAll>> markings_;
};

}  // namespace qv_core::run
