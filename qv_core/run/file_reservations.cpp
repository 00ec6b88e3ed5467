/*
 * Keeps, for each project, the paths that its active run holds for items and the paths that are
 * being removed, and lets other projects query these tables or wait on them. A `RunReservations`
 * adds its project's entry and takes it away again; its methods look that entry up, so they need
 * the run to be active. Queries translate paths between the folders of two projects before
 * comparing them. Changes that can end a wait notify one of two conditions, one for runs and one
 * for removals and folder locks, and the waiting coroutines then test their predicates again.
 */
#include "qv_core/run/file_reservations.hpp"

#include <algorithm>
#include <ranges>
#include <utility>

namespace qv_core::run {

FileReservations::RunReservations::RunReservations(FileReservations& reservations, std::string project_id)
    : reservations_(reservations), project_id_(std::move(project_id)) {
  // Begins with an empty entry, even if the id had one. The destructor erases by id, so a project
  // must have only one of these objects at a time.
  reservations_.active_runs_.insert_or_assign(project_id_, ActiveRun());
  reservations_.last_active_[project_id_] = ++reservations_.moment_;
}

// The new moment stays in `last_active_` after the entry is gone, so `has_run_since` still finds a
// run that began before the moment in question and ended after it. Neighbours are notified last,
// when they can no longer find this run's reservations.
FileReservations::RunReservations::~RunReservations() {
  reservations_.active_runs_.erase(project_id_);
  reservations_.last_active_[project_id_] = ++reservations_.moment_;  // it has put files on record until now
  reservations_.reservations_changed_.notify();
}

bool FileReservations::RunReservations::reserve(const std::string& key, const std::string& path,
                                                Reservation reservation) {
  ActiveRun& run = reservations_.active_runs_.at(project_id_);
  // `by_key` holds an iterator into `reserved`, so erasing through it drops just this item's
  // reservation, not that of another item with the same path. The old values are read before that,
  // since the references to them end with the entry.
  if (const auto last = run.by_key.extract(key)) {
    const auto& [last_path, last_reservation] = *last.mapped();
    // If the item had a.jpg with `was_fetched` true, reserving a.jpg again with false yields true,
    // but reserving b.jpg with false yields false.
    reservation.was_fetched |= last_reservation.was_fetched && last_path == path;
    run.reserved.erase(last.mapped());
  }
  const auto reserved = run.by_key[key] = run.reserved.emplace(path, std::move(reservation));
  // The item may just have given up another path, for which a neighbour waits in `until_released`.
  reservations_.reservations_changed_.notify();
  return reserved->second.was_fetched;
}

void FileReservations::RunReservations::release_path(const std::string& key) {
  ActiveRun& run = reservations_.active_runs_.at(project_id_);
  if (const auto last = run.by_key.extract(key)) {
    run.reserved.erase(last.mapped());
  }
  reservations_.reservations_changed_.notify();
}

// The key and the neighbours are references, so the caller must keep them alive until the
// coroutine has finished.
awaitable<void> FileReservations::RunReservations::begin_landing(const std::string& key,
                                                                 const std::vector<Neighbour>& neighbours,
                                                                 loop::Deadline deadline) {
  auto& runs = reservations_.active_runs_;
  const auto is_in_the_way = [&](const auto& entry) {  // few projects run, but thousands may be neighbours
    const auto& [id, run] = entry;
    return run.is_about_to_record(key) && std::ranges::find(neighbours, id, &Neighbour::id) != neighbours.end();
  };
  co_await reservations_.reservations_changed_.wait([&] { return std::ranges::none_of(runs, is_in_the_way); },
                                                    deadline);
  // This is reached at the deadline, too, even if a neighbour is still in the way. From here until
  // `release`, neighbours with the same key find this run in their way.
  runs.at(project_id_).landing.insert(key);
}

// Drops the landing mark first, so that the notification in `release_path` comes when both the
// mark and the reservation are gone.
void FileReservations::RunReservations::release(const std::string& key) {
  reservations_.active_runs_.at(project_id_).landing.erase(key);
  release_path(key);
}

/// An UNSURE_NAME may stay so for as long as the plug-in looks for files.
bool FileReservations::ActiveRun::is_about_to_record(const std::string& key) const {
  const auto taken = by_key.find(key);
  return landing.contains(key) || (taken != by_key.end() && taken->second->second.evidence != Evidence::UNSURE_NAME);
}

FilesOfOthers FileReservations::reserved_among(const std::vector<Neighbour>& neighbours,
                                               const std::vector<std::string>& paths) const {
  FilesOfOthers reserved;
  if (active_runs_.empty()) {
    return reserved;
  }
  const std::unordered_set<std::string_view> wanted(paths.begin(), paths.end());
  for (const Neighbour& neighbour : neighbours) {
    if (const auto run = active_runs_.find(neighbour.id); run != active_runs_.end()) {
      for (const std::string& reserved_path : run->second.reserved | std::views::keys) {
        // A reserved path counts from the neighbour's folder and is translated to that of the
        // asking project; one that has no counterpart there is skipped. If several neighbours have
        // reserved the file, `emplace` keeps the name of the first.
        if (auto path = neighbour.path_from(reserved_path); path && wanted.contains(*path)) {
          reserved.emplace(*std::move(path), neighbour.name);
        }
      }
    }
  }
  return reserved;
}

awaitable<void> FileReservations::until_released(const std::vector<Neighbour>& neighbours,
                                                 const std::vector<std::string>& paths, loop::Deadline deadline) {
  co_await reservations_changed_.wait([&] { return reserved_among(neighbours, paths).empty(); }, deadline);
}

bool FileReservations::is_reserved_for_another(const std::vector<Neighbour>& neighbours, std::string_view path,
                                               const std::optional<std::string>& url, Evidence evidence) const {
  const bool is_by_name = evidence == Evidence::NAME || evidence == Evidence::UNSURE_NAME;
  // A reservation with the same address is for the same item and doesn't count. If both lack an
  // address they would compare equal, so `url` is tested first and such a reservation does count.
  const auto is_anothers = [&](const auto& entry) {
    const Reservation& reservation = entry.second;
    return (is_by_name || reservation.evidence != Evidence::UNSURE_NAME) && !(url && reservation.url == url);
  };
  return std::ranges::any_of(neighbours, [&](const Neighbour& neighbour) {
    const auto run = active_runs_.find(neighbour.id);
    const auto their_path = run == active_runs_.end() ? std::nullopt : neighbour.path_of(path);
    if (!their_path) {
      return false;
    }
    // Several items may have reserved this path, so all of them are looked at, and one that is
    // another's is enough.
    const auto [first, last] = run->second.reserved.equal_range(*their_path);
    return std::any_of(first, last, is_anothers);
  });
}

bool FileReservations::is_landing(const std::vector<Neighbour>& neighbours) const {
  return std::ranges::any_of(neighbours, [&](const Neighbour& neighbour) {
    const auto run = active_runs_.find(neighbour.id);
    return run != active_runs_.end() && !run->second.landing.empty();
  });
}

std::map<std::string, FileReservations::Time> FileReservations::live_runs(
    const std::vector<Neighbour>& neighbours) const {
  std::map<std::string, Time> live;
  for (const Neighbour& neighbour : neighbours) {
    if (const auto run = active_runs_.find(neighbour.id); run != active_runs_.end()) {
      live.emplace(neighbour.id, run->second.since);
    }
  }
  return live;
}

// With moment 4, a run that begins as 5 and ends as 6 counts, since 6 > 4, and one that ended as 4
// doesn't. One that began as 3 and still goes on is found only through `active_runs_`.
bool FileReservations::has_run_since(const std::string& project_id, Moment moment) const {
  const auto last = last_active_.find(project_id);
  return active_runs_.contains(project_id) || (last != last_active_.end() && last->second > moment);
}

awaitable<FileReservations::FolderLock> FileReservations::lock_folder(
    std::string project_id, std::function<const std::vector<Neighbour>&()> neighbours, loop::Deadline deadline) {
  FolderLock lock;
  // The check and the claim happen in one call with no suspension between them, so of two waiting
  // neighbours the second sees the lock of the first. `neighbours` is called anew at each try, so
  // a change during the wait is noticed.
  const auto try_lock = [&] {
    const auto has_lock = [&](const Neighbour& neighbour) { return is_locked(neighbour.id); };
    lock = std::ranges::any_of(neighbours(), has_lock) ? nullptr : locks_.try_claim(project_id);
    return lock != nullptr;
  };
  co_await removals_changed_.wait(try_lock, deadline);
  co_return lock;
}

FileReservations::RemovalGuard::RemovalGuard(FileReservations& reservations, std::string project_id,
                                             const std::vector<std::string>& paths)
    : reservations_(reservations), project_id_(std::move(project_id)) {
  reservations_.being_removed_[project_id_].insert(paths.begin(), paths.end());
}

FileReservations::RemovalGuard::~RemovalGuard() {
  // This drops all paths of the project at once, so its guards must not overlap.
  reservations_.being_removed_.erase(project_id_);
  reservations_.removals_changed_.notify();
}

awaitable<void> FileReservations::until_removed(const std::vector<Neighbour>& neighbours, const std::string& path) {
  const auto is_removing = [&](const Neighbour& neighbour) {
    const auto paths = being_removed_.find(neighbour.id);
    return paths != being_removed_.end() && paths->second.contains(neighbour.path_of(path).value_or(""));
  };
  co_await removals_changed_.wait(
      [&] { return being_removed_.empty() || std::ranges::none_of(neighbours, is_removing); });
}

}  // namespace qv_core::run
