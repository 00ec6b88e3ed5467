#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "qv_core/disk.hpp"
#include "qv_core/paths.hpp"
#include "qv_core/projects.hpp"
#include "qv_core/run/file_reservations.hpp"
#include "qv_core/run/neighbours.hpp"
#include "qv_core/run/run_records.hpp"
#include "qv_core/support/loop.hpp"
#include "qv_sdk/loop/thread_pool.hpp"
#include "qv_sdk/transfer/ownership.hpp"

namespace qv_core::run {

/// Finds out whose a file in a project's destination is. Other projects may put their files there, too, or in a folder
/// above or below it. A file is theirs if they have it on record, or if one of their runs has reserved it and hasn't
/// put it on record yet. Several projects can have the same file.
///
/// This class only tells. What follows is up to its callers. If another project has a file, too,
/// - a run that wants its name (`reserve_name`) takes the file over if it is the same, or else chooses another name;
/// - a run that has fetched what the person threw away meanwhile leaves it there;
/// - throwing it away takes it from the project alone, and leaves it on the disk;
/// - a person who wants to rename it is refused;
/// - the deletion of the project leaves it there, and so it does with files that the project has only recognised.
///
/// Belongs to the loop's thread.
class Owners {
 public:
  struct Services {
    CorePaths paths;
    loop::ThreadPool& pool;
    DiskThreads& disks;
    const ProjectRepository& projects;
    FileReservations& reservations;
  };

  /// `threads` are those for work in the destination, which is on this disk.
  Owners(Services services, Project project, Disk disk, loop::ThreadPool& threads);

  const Project& project() const { return project_; }
  const Disk& disk() const { return disk_; }
  DestinationDisk destination_disk() const {
    return services_.projects.disk_of(project_);
  }  ///< which may have gone since
  loop::ThreadPool& threads() const { return threads_; }

  /// Returns the other projects that share the destination, as they are now.
  const std::vector<Neighbour>& neighbours() { return *current_neighbours(); }

  // For a run.

  /// Says that the project runs from now on, until `close`.
  void begin_run() { reservations_.emplace(services_.reservations, project_.id); }

  qv_sdk::transfer::DestinationFacts destination_facts();

  /// Returns whose the name is, for the item that wants it. What nobody has on record, but a neighbour's run has
  /// reserved for another item, is another's.
  ///
  /// If the item has the name on record, here or in another project, or if there is `Evidence` that the file is its
  /// own, the name is reserved for it from then on: no removal of another project's files takes that file. So is the
  /// name that a whole file gets next, since bytes from an earlier run don't look new. An item that only looks reserves
  /// nothing, or the one whose file it is would pass over it. Nor is any other free name reserved, since another
  /// project may fetch its own file there, and throw that away.
  awaitable<qv_sdk::transfer::Ownership> reserve_name(qv_sdk::transfer::NameRequest request, RunRecords& own_records);

  /// To be called once the item's file is on record, or won't come.
  void release(const std::string& key) { reservations_->release(key); }

  awaitable<void> close();

  // For what removes or renames files of the project. A file that another project gets meanwhile is first in `reserved`
  // and then in `on_record`, so these are to be called in that order, and while there is a `RemovalGuard`.

  /// Calls `FileReservations::lock_folder`, and waits for as long as neighbours need. Throws DiskTimeout if the disk of
  /// one that has the lock doesn't answer.
  awaitable<FileReservations::FolderLock> lock_folder();

  /// While the result exists, nobody gets these files.
  FileReservations::RemovalGuard begin_removal(const std::vector<std::string>& paths);

  /// Returns which of these files runs of other projects have reserved.
  FilesOfOthers reserved(const std::vector<std::string>& paths);

  /// Returns once `reserved` would return nothing, or at the deadline. A run may only have looked at the files.
  awaitable<void> until_released(std::vector<std::string> paths, loop::Deadline deadline);

  /// Returns which of these files other projects have on record. Throws FileError if that can't be read.
  awaitable<FilesOfOthers> on_record(Paths paths);

  /// Does the same for those projects alone that have run since that moment: only a run puts more on record.
  awaitable<FilesOfOthers> on_record_since(FileReservations::Moment moment, Paths paths);

  FileReservations::Moment moment() const { return services_.reservations.moment(); }
  bool have_others_run_since(FileReservations::Moment moment);

 private:
  const Neighbours& current_neighbours();
  std::vector<Neighbour> neighbours_run_since(FileReservations::Moment moment);

  const Services services_;
  const Project project_;
  const Disk disk_;
  loop::ThreadPool& threads_;
  Neighbours neighbours_;         ///< null until they are first needed
  std::uint64_t generation_ = 0;  ///< `ProjectRepository::generation` when they were found
  NeighbourRecords records_;
  std::optional<FileReservations::RunReservations> reservations_;
};

}  // namespace qv_core::run
