/*
 * Tracks which paths each running project has lent to its items and which paths are being swept,
 * so that projects with shared folders can wait for each other. A `Loans` object adds its project
 * to `running_` and removes it at the end; `lend` and `settle` need that entry. Waiting coroutines
 * test their predicates again when `returned_` is notified for loans, or `released_` for sweeps
 * and turns.
 */
#include "qv_core/run/files_in_hand.hpp"

#include <algorithm>
#include <ranges>
#include <utility>

namespace qv_core::run {

FilesInHand::Loans::Loans(FilesInHand& files, std::string project_id)
    : files_(files), project_id_(std::move(project_id)) {
  files_.running_.insert_or_assign(project_id_, Running());
  files_.last_active_[project_id_] = ++files_.now_;
}

// The project's last number outlives its entry in `running_`, which lets `is_active_since` answer
// for runs that have ended. Loans that weren't settled go with the entry, and the notification
// then wakes those who wait for them.
FilesInHand::Loans::~Loans() {
  files_.running_.erase(project_id_);
  files_.last_active_[project_id_] = ++files_.now_;  // it has put files on record until now
  files_.returned_.notify();
}

bool FilesInHand::Loans::lend(const std::string& key, std::string path, bool was_fetched) {
  Loan& loan = files_.running_.at(project_id_).lent[key];
  // This is worked out before the loan is overwritten and `path` is moved from. A loan of a.jpg
  // with true, followed by a.jpg with false, stays true; b.jpg with false then makes it false.
  const bool was_fetched_then = loan.was_fetched && loan.path == path;
  loan = {.path = std::move(path), .was_fetched = was_fetched || was_fetched_then};
  // The item has one loan at a time, so a new path gives back the old one, and somebody may wait
  // for that.
  files_.returned_.notify();
  return loan.was_fetched;
}

void FilesInHand::Loans::settle(const std::string& key) {
  files_.running_.at(project_id_).lent.erase(key);
  files_.returned_.notify();
}

Held FilesInHand::lent_among(const std::vector<Neighbour>& neighbours, const std::vector<std::string>& paths) const {
  Held lent;
  if (running_.empty()) {
    return lent;
  }
  const std::unordered_set<std::string_view> wanted(paths.begin(), paths.end());
  for (const Neighbour& neighbour : neighbours) {
    if (const auto run = running_.find(neighbour.id); run != running_.end()) {
      for (const Loan& loan : run->second.lent | std::views::values) {
        // Paths are compared as seen from the asking project. A loan without a path there is
        // skipped, and the first neighbour's name stays if two have lent the same file.
        if (auto path = neighbour.path_from(loan.path); path && wanted.contains(*path)) {
          lent.emplace(*std::move(path), neighbour.name);
        }
      }
    }
  }
  return lent;
}

awaitable<void> FilesInHand::until_returned(const std::vector<Neighbour>& neighbours,
                                            const std::vector<std::string>& paths, loop::Deadline deadline) {
  co_await returned_.wait([&] { return lent_among(neighbours, paths).empty(); }, deadline);
}

std::optional<FilesInHand::Time> FilesInHand::live_since(const std::vector<Neighbour>& neighbours) const {
  std::optional<Time> since;
  for (const Neighbour& neighbour : neighbours) {
    if (const auto run = running_.find(neighbour.id); run != running_.end()) {
      // Keeps the earliest beginning: runs since 10:05 and 10:02 give 10:02. Without a running
      // neighbour the result stays empty.
      since = std::min(since.value_or(run->second.since), run->second.since);
    }
  }
  return since;
}

bool FilesInHand::is_active_since(const std::string& project_id, Moment moment) const {
  const auto last = last_active_.find(project_id);
  // A run that is still going on may have a number no greater than `moment`, so it is looked up
  // separately.
  return running_.contains(project_id) || (last != last_active_.end() && last->second > moment);
}

awaitable<FilesInHand::Turn> FilesInHand::turn_of(std::string project_id,
                                                  std::function<const std::vector<Neighbour>&()> neighbours,
                                                  loop::Deadline deadline) {
  Turn turn;
  // The predicate itself takes the turn, right after it has found no neighbour with one. A later
  // claim by a neighbour therefore sees this one.
  const auto try_it = [&] {
    const auto is_at_it = [&](const Neighbour& neighbour) { return has_turn(neighbour.id); };
    turn = std::ranges::any_of(neighbours(), is_at_it) ? nullptr : turns_.try_claim(project_id);
    return turn != nullptr;
  };
  co_await released_.wait(try_it, deadline);
  co_return turn;
}

FilesInHand::Sweep::Sweep(FilesInHand& files, std::string project_id, const std::vector<std::string>& paths)
    : files_(files), project_id_(std::move(project_id)) {
  files_.swept_[project_id_].insert(paths.begin(), paths.end());
}

FilesInHand::Sweep::~Sweep() {
  // Removes the project's whole entry, so a second `Sweep` for it at the same time would lose its
  // paths, too.
  files_.swept_.erase(project_id_);
  files_.released_.notify();
}

awaitable<void> FilesInHand::until_swept(const std::vector<Neighbour>& neighbours, const std::string& path) {
  const auto is_at_it = [&](const Neighbour& neighbour) {
    const auto swept = swept_.find(neighbour.id);
    return swept != swept_.end() && swept->second.contains(neighbour.path_of(path).value_or(""));
  };
  // No deadline is given here. The test for an empty table spares translating the path for each
  // neighbour.
  co_await released_.wait([&] { return swept_.empty() || std::ranges::none_of(neighbours, is_at_it); });
}

}  // namespace qv_core::run
