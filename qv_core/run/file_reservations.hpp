#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "qv_core/projects.hpp"
#include "qv_core/support/loop.hpp"
#include "qv_sdk/loop/condition.hpp"
#include "qv_sdk/support/claims.hpp"
#include "qv_sdk/transfer/ownership.hpp"

namespace qv_core::run {

/// Files in a project's destination that other projects have, too: their paths, and the name of one of these projects.
using FilesOfOthers = std::map<std::string, std::string, std::less<>>;

/// What is being done at this moment with files in folders that projects share, and isn't on record yet: which files
/// runs have reserved, and which are being removed or renamed. `Owners` combines this with the records.
///
/// All paths are folded by the rules of their disk. Neighbours are those of the project that asks. Belongs to the
/// loop's thread.
class FileReservations {
 public:
  using Time = std::chrono::system_clock::time_point;
  using Evidence = qv_sdk::transfer::Evidence;

  /// What is known of a reserved file.
  struct Reservation {
    bool was_fetched = false;          ///< by some project
    std::optional<std::string> url{};  ///< that of the item
    Evidence evidence = Evidence::NAME;
  };

  /// To be held while a project runs.
  class RunReservations {
   public:
    RunReservations(FileReservations& reservations, std::string project_id);
    RunReservations(const RunReservations&) = delete;
    RunReservations& operator=(const RunReservations&) = delete;
    ~RunReservations();

    /// Reserves the path for the item with this key, and releases the one that was reserved for it before. Returns
    /// whether a project has fetched the file: `was_fetched`, or what that was when the same path was reserved for the
    /// item before. The project that has fetched it may have been deleted since, and have left the file.
    bool reserve(const std::string& key, const std::string& path, Reservation reservation);

    /// To be called if the item is to have a free path after all.
    void release_path(const std::string& key);

    /// To be called when the item's file is whole, before it gets its name. Waits for neighbours that do the same for
    /// a file with this key, or take one that was there for it, until theirs is on record, or until the deadline.
    awaitable<void> begin_landing(const std::string& key, const std::vector<Neighbour>& neighbours,
                                  loop::Deadline deadline);

    /// To be called once the item's file is on record, or won't come.
    void release(const std::string& key);

   private:
    FileReservations& reservations_;
    const std::string project_id_;
  };

  /// Returns which of these files the neighbours' runs have reserved.
  FilesOfOthers reserved_among(const std::vector<Neighbour>& neighbours, const std::vector<std::string>& paths) const;

  /// Returns once `reserved_among` would return nothing, or at the deadline. A run may only have looked at the files.
  awaitable<void> until_released(const std::vector<Neighbour>& neighbours, const std::vector<std::string>& paths,
                                 loop::Deadline deadline);

  /// Returns whether a neighbour's run has reserved the file for another item than the one with this address. A key
  /// doesn't tell, since many sites have a "17". A reservation for an `UNSURE_NAME` only counts against other names, so
  /// an item may still compare the bytes.
  bool is_reserved_for_another(const std::vector<Neighbour>& neighbours, std::string_view path,
                               const std::optional<std::string>& url, Evidence evidence) const;

  /// Returns whether a neighbour's run has a whole file that isn't on record yet.
  bool is_landing(const std::vector<Neighbour>& neighbours) const;

  /// Returns when those of the neighbours that run now have begun, by their ids.
  std::map<std::string, Time> live_runs(const std::vector<Neighbour>& neighbours) const;

  /// A point in time: how many times a run had begun or ended by then.
  using Moment = std::uint64_t;
  Moment moment() const { return moment_; }

  /// Returns whether a run of the project was going on at any time after that moment, even if it had begun before, or
  /// has ended by now.
  bool has_run_since(const std::string& project_id, Moment moment) const;

  /// While this is held, no neighbour of the project removes or renames files. Otherwise, two projects that give up the
  /// same file would each leave it to the other.
  using FolderLock = qv_sdk::Claims<>::Claim;

  /// Returns null if a neighbour still has a lock at the deadline.
  awaitable<FolderLock> lock_folder(std::string project_id, std::function<const std::vector<Neighbour>&()> neighbours,
                                    loop::Deadline deadline);
  bool is_locked(const std::string& project_id) const { return locks_.has(project_id); }

  /// To be held while these files in a project's destination are being removed or renamed.
  class RemovalGuard {
   public:
    RemovalGuard(FileReservations& reservations, std::string project_id, const std::vector<std::string>& paths);
    RemovalGuard(const RemovalGuard&) = delete;
    RemovalGuard& operator=(const RemovalGuard&) = delete;
    ~RemovalGuard();

   private:
    FileReservations& reservations_;
    const std::string project_id_;
  };

  /// Returns once no neighbour is removing or renaming the file any more.
  awaitable<void> until_removed(const std::vector<Neighbour>& neighbours, const std::string& path);

 private:
  using ByPath = std::multimap<std::string, Reservation, std::less<>>;  ///< several items may have reserved one path

  struct ActiveRun {
    Time since = std::chrono::system_clock::now();
    ByPath reserved{};
    std::unordered_map<std::string, ByPath::iterator> by_key{};  ///< the same, by the keys of the items
    std::unordered_set<std::string> landing{};                   ///< keys: see `RunReservations::begin_landing`

    /// Returns whether the item with this key has a file, or takes one that was there for its own.
    bool is_about_to_record(const std::string& key) const;
  };

  // By the ids of the projects.
  std::map<std::string, ActiveRun> active_runs_;
  std::map<std::string, Moment> last_active_;
  std::map<std::string, std::unordered_set<std::string>> being_removed_;

  Moment moment_ = 0;
  loop::Condition reservations_changed_;
  loop::Condition removals_changed_;  ///< a removal has ended, or a folder was unlocked
  qv_sdk::Claims<> locks_{[this] { removals_changed_.notify(); }};
};

}  // namespace qv_core::run
