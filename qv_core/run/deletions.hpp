#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "qv_core/cleanup.hpp"
#include "qv_core/run/file_changes.hpp"
#include "qv_core/run/manager.hpp"
#include "qv_core/trash.hpp"

namespace qv_core::run {

/// Deletes projects.
///
/// Removing a project's files may take minutes, and the core may end meanwhile. So before the first file goes, a line
/// in the core's journal says that the deletion has begun, and then how far it has come. The next start finishes what
/// has such a line, and leaves what people have put there since. The line goes with the project, or when the deletion
/// fails: what a person was told has failed isn't tried again. Once the project has run again, the line doesn't count
/// any more.
///
/// Two projects may have the same files. The one that is deleted last removes them, so deletions in folders that
/// overlap take turns.
///
/// A deletion doesn't wait for a run of its own project, but throws. It waits for
/// - runs of other projects that have reserved some of the files: for a second at most, and what is still reserved then
///   stays;
/// - another project whose files are being removed or renamed in a folder that overlaps: without a limit, as long as
///   the disk of that project answers;
/// - the disk of the destination, until it answers: for `DiskThreads::DEFAULT_TIMEOUT` at most. Then the deletion
///   fails, or goes on without the partial files if it is to keep all others. Work that has begun there has no limit;
/// - the core's database and the file of the queue, until they are on the disk: without a limit.
class Deletions {
 public:
  struct Services {
    storage::Database& core_db;
    loop::ThreadPool& pool;
    ProjectRepository& projects;
    TrashRepository& trash;
    RunManager& runs;
    FileChanges& files;
    storage::ReservedSpace reserved_space;
    std::function<awaitable<void>()> until_durable;
  };

  explicit Deletions(Services services) : services_(std::move(services)) {}

  /// Moves the project to the trash, and removes its own folder, its partial files if their disk answers, and, if
  /// wanted, all files that it has downloaded. Throws RunError if it runs or is being deleted already. Throws FileError
  /// if files are to be removed whose disk is away, or if its records can't be read, since nobody knows then which
  /// files are its own.
  awaitable<cleanup::Removal> remove(std::string project_id, bool with_files);

  /// Finishes the deletions that an earlier launch of the core has left unfinished. From this call on, and not only
  /// once the result is awaited, these projects can't run. One that can't be deleted now stays: its disk may only be
  /// unplugged, and the person may have changed their mind when it is back.
  awaitable<void> finish_interrupted();

 private:
  /// A deletion that also removes the project's files.
  struct Deletion {
    std::int64_t journal_id = 0;  ///< of its line in the core's journal
    Project project;              ///< as it was then
    DeletionLock lock;
    bool are_files_gone = false;
    std::optional<RemovalState> saved_state{};  ///< if an earlier launch of the core has begun it
  };

  std::vector<Deletion> find_interrupted();
  awaitable<void> finish(std::vector<Deletion> deletions);
  awaitable<void> reserve_space();
  awaitable<cleanup::Removal> remove_with_files(const Deletion& deletion);
  awaitable<void> remove_partial_files(const Project& project);
  void save_state(const Deletion& deletion, const RemovalState& state);
  awaitable<void> remove_project(const std::string& project_id, bool files_removed);
  void cancel(const Deletion& deletion);

  Services services_;
};

}  // namespace qv_core::run
