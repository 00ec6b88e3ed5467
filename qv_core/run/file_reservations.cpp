#include "qv_core/run/file_reservations.hpp"

#include <algorithm>
#include <ranges>
#include <utility>

namespace qv_core::run {

FileReservations::RunReservations::RunReservations(FileReservations& files, std::string project_id)
    : files_(files), project_id_(std::move(project_id)) {
  files_.running_.insert_or_assign(project_id_, Running());
  files_.last_active_[project_id_] = ++files_.now_;
}

FileReservations::RunReservations::~RunReservations() {
  files_.running_.erase(project_id_);
  files_.last_active_[project_id_] = ++files_.now_;  // it has put files on record until now
  files_.returned_.notify();
}

bool FileReservations::RunReservations::reserve(const std::string& key, std::string path, bool was_fetched) {
  Reservation& loan = files_.running_.at(project_id_).reserved[key];
  const bool was_fetched_then = loan.was_fetched && loan.path == path;
  loan = {.path = std::move(path), .was_fetched = was_fetched || was_fetched_then};
  files_.returned_.notify();
  return loan.was_fetched;
}

void FileReservations::RunReservations::release(const std::string& key) {
  files_.running_.at(project_id_).reserved.erase(key);
  files_.returned_.notify();
}

FilesOfOthers FileReservations::reserved_among(const std::vector<Neighbour>& neighbours,
                                               const std::vector<std::string>& paths) const {
  FilesOfOthers lent;
  if (running_.empty()) {
    return lent;
  }
  const std::unordered_set<std::string_view> wanted(paths.begin(), paths.end());
  for (const Neighbour& neighbour : neighbours) {
    if (const auto run = running_.find(neighbour.id); run != running_.end()) {
      for (const Reservation& loan : run->second.reserved | std::views::values) {
        if (auto path = neighbour.path_from(loan.path); path && wanted.contains(*path)) {
          lent.emplace(*std::move(path), neighbour.name);
        }
      }
    }
  }
  return lent;
}

awaitable<void> FileReservations::until_released(const std::vector<Neighbour>& neighbours,
                                                 const std::vector<std::string>& paths, loop::Deadline deadline) {
  co_await returned_.wait([&] { return reserved_among(neighbours, paths).empty(); }, deadline);
}

std::optional<FileReservations::Time> FileReservations::running_since(const std::vector<Neighbour>& neighbours) const {
  std::optional<Time> since;
  for (const Neighbour& neighbour : neighbours) {
    if (const auto run = running_.find(neighbour.id); run != running_.end()) {
      since = std::min(since.value_or(run->second.since), run->second.since);
    }
  }
  return since;
}

bool FileReservations::is_active_since(const std::string& project_id, Moment moment) const {
  const auto last = last_active_.find(project_id);
  return running_.contains(project_id) || (last != last_active_.end() && last->second > moment);
}

awaitable<FileReservations::FolderLock> FileReservations::lock_folder(
    std::string project_id, std::function<const std::vector<Neighbour>&()> neighbours, loop::Deadline deadline) {
  FolderLock turn;
  const auto try_it = [&] {
    const auto is_at_it = [&](const Neighbour& neighbour) { return is_locked(neighbour.id); };
    turn = std::ranges::any_of(neighbours(), is_at_it) ? nullptr : locks_.try_claim(project_id);
    return turn != nullptr;
  };
  co_await released_.wait(try_it, deadline);
  co_return turn;
}

FileReservations::RemovalGuard::RemovalGuard(FileReservations& files, std::string project_id,
                                             const std::vector<std::string>& paths)
    : files_(files), project_id_(std::move(project_id)) {
  files_.being_removed_[project_id_].insert(paths.begin(), paths.end());
}

FileReservations::RemovalGuard::~RemovalGuard() {
  files_.being_removed_.erase(project_id_);
  files_.released_.notify();
}

awaitable<void> FileReservations::until_removed(const std::vector<Neighbour>& neighbours, const std::string& path) {
  const auto is_at_it = [&](const Neighbour& neighbour) {
    const auto swept = being_removed_.find(neighbour.id);
    return swept != being_removed_.end() && swept->second.contains(neighbour.path_of(path).value_or(""));
  };
  co_await released_.wait([&] { return being_removed_.empty() || std::ranges::none_of(neighbours, is_at_it); });
}

}  // namespace qv_core::run
