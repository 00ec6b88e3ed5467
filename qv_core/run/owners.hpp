#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "qv_core/disk.hpp"
#include "qv_core/paths.hpp"
#include "qv_core/projects.hpp"
#include "qv_core/run/files_in_hand.hpp"
#include "qv_core/run/neighbours.hpp"
#include "qv_core/run/open_records.hpp"
#include "qv_core/support/loop.hpp"
#include "qv_sdk/loop/pool.hpp"
#include "qv_sdk/transfer/ownership.hpp"

namespace qv_core::run {

/// Finds out whose a file in a project's destination is. Other projects may put their files there, too, or in a folder
/// above or below it. A file is theirs if they have it on record, or if one of their runs was let have it and hasn't
/// put it on record yet. Several projects can have the same file.
///
/// This class only tells. What follows from it is up to those who ask. If another project has a file, too,
/// - a run that wants its name (`lend`) takes the file over if it is the same, or else chooses another name;
/// - a run that has fetched what the person threw away meanwhile leaves it there;
/// - throwing it away takes it from the project alone, and leaves it on the disk;
/// - a person who wants to rename it is refused;
/// - the deletion of the project leaves it there, and so it does with files that the project has only recognised.
///
/// Belongs to the loop's thread.
class Owners {
 public:
  struct Core {
    CorePaths paths;
    loop::Pool& pool;
    DiskThreads& disks;
    const ProjectRepository& projects;
    FilesInHand& in_hand;
  };

  /// `threads` are those for work in the destination, which is on this disk.
  Owners(Core core, Project project, Disk disk, loop::Pool& threads);

  const Project& project() const { return project_; }
  const Disk& disk() const { return disk_; }
  DestinationDisk disk_now() const { return core_.projects.disk_of(project_); }  ///< which may have gone since
  loop::Pool& threads() const { return threads_; }

  /// Returns the other projects that share the destination, as they are now.
  const std::vector<Neighbour>& neighbours() { return *found_neighbours(); }

  // For a run.

  /// Says that the project runs from now on, until `close`.
  void begin_run() { loans_.emplace(core_.in_hand, project_.id); }

  qv_sdk::transfer::DestinationFacts destination_facts();

  /// Returns whose the name is, for the item with this key. `is_there` says whether a file has it. Unless it is
  /// another's, the item has that file from then on, and no removal of another project's files takes it. The same holds
  /// for the file that it is about to fetch, if another project has the name on record. Otherwise a free name isn't
  /// lent: another project may fetch its own file there, and throw that away.
  awaitable<qv_sdk::transfer::Ownership> lend(std::string key, std::string name, bool is_there, OpenRecords& own);

  /// To be called once the item's file is on record, or won't come.
  void settle(const std::string& key) { loans_->settle(key); }

  awaitable<void> close();

  // For what removes or renames files of the project. A file that another project gets meanwhile is first in `lent` and
  // then in `on_record`, so these are to be asked in that order, and while the files are swept.

  /// Waits for the turn of `FilesInHand`, however long neighbours need. Throws DiskSilent if the disk of one that is
  /// before this project doesn't answer.
  awaitable<FilesInHand::Turn> turn();

  /// While the result exists, nobody gets these files.
  FilesInHand::Sweep sweep(const std::vector<std::string>& paths);

  /// Returns which of these files runs of other projects were let have.
  Held lent(const std::vector<std::string>& paths);

  /// Returns once `lent` would return nothing, or at the deadline. A run may only have looked at the files.
  awaitable<void> until_returned(std::vector<std::string> paths, loop::Deadline deadline);

  /// Returns which of these files other projects have on record. Throws FileError if that can't be read.
  awaitable<Held> on_record(Paths paths);

  /// Does the same for those projects alone that have run since that moment: only a run puts more on record.
  awaitable<Held> on_record_since(FilesInHand::Moment moment, Paths paths);

  FilesInHand::Moment now() const { return core_.in_hand.now(); }
  bool are_others_active_since(FilesInHand::Moment moment);

 private:
  const Neighbours& found_neighbours();
  std::vector<Neighbour> active_since(FilesInHand::Moment moment);

  const Core core_;
  const Project project_;
  const Disk disk_;
  loop::Pool& threads_;
  Neighbours neighbours_;         ///< null until they are first needed
  std::uint64_t generation_ = 0;  ///< `ProjectRepository::generation` when they were found
  NeighbourRecords records_;
  std::optional<FilesInHand::Loans> loans_;
};

}  // namespace qv_core::run
