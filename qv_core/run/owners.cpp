#include "qv_core/run/owners.hpp"

#include <algorithm>
#include <iterator>
#include <map>
#include <tuple>
#include <utility>

#include "qv_core/disk_threads.hpp"
#include "qv_sdk/text/json_reader.hpp"

namespace qv_core::run {
namespace {

using qv_sdk::transfer::DestinationFacts;
using qv_sdk::transfer::Evidence;
using qv_sdk::transfer::NameRequest;
using qv_sdk::transfer::Owner;
using qv_sdk::transfer::Ownership;
using qv_sdk::transfer::Version;

/// Returns what an item that has a name is to the item with this key and address. Another project, or a plug-in that
/// this one had before, may have the same file on record.
Owner owner_as(const ItemFile& holder, std::string_view key, const std::optional<std::string>& url) {
  if (holder.key == key) {
    return holder.is_ours || holder.url == url ? Owner::ITSELF : Owner::NAMESAKE;
  }
  return !holder.is_ours && holder.url && holder.url == url ? Owner::ITSELF : Owner::ANOTHER;
}

/// Returns whose a name is, for the item with this key and address.
Ownership combine(const NeighbourRecords::Result& found, std::string_view key, const std::optional<std::string>& url) {
  const std::vector<ItemFile>& holders = found.holders;
  // What has no version was only recognised, perhaps after the person had changed it. Older records have none at all.
  const bool lack_versions =
      std::ranges::none_of(holders, [](const ItemFile& each) { return each.version.has_value(); });
  Ownership ownership{.was_fetched = std::ranges::any_of(holders, &ItemFile::has_fetched)};
  for (const ItemFile& holder : holders) {
    ownership.owner = std::max(ownership.owner, owner_as(holder, key, url));
    if (holder.size && (holder.version || lack_versions)) {
      ownership.sizes.push_back(*holder.size);
    }
    if (holder.version && holder.url == url) {
      const auto version = Version::from_json(qv_sdk::text::read_json(*holder.version));
      const bool is_same = !ownership.version || ownership.version == version;
      ownership.version = is_same ? version : Version::unknown();
    }
  }
  // The person has changed the file between two runs that have only recognised it, and no size tells what it was.
  if (lack_versions &&
      std::ranges::adjacent_find(ownership.sizes, std::ranges::not_equal_to()) != ownership.sizes.end()) {
    ownership.sizes.clear();
  }
  if (const auto& other = found.elsewhere) {
    ownership.elsewhere = {.name = other->path,
                           .size = other->size.value_or(0),
                           .has_same_address = owner_as(*other, key, url) == Owner::ITSELF};
  }
  return ownership;
}

}  // namespace

Owners::Owners(Services services, Project project, Disk disk, loop::ThreadPool& threads)
    : services_(std::move(services)),
      project_(std::move(project)),
      disk_(std::move(disk)),
      threads_(threads),
      records_(services_.pool, threads, services_.paths, project_.destination, disk_.names) {}

const Neighbours& Owners::current_neighbours() {
  const std::uint64_t generation = services_.projects.generation();
  if (!neighbours_ || std::exchange(generation_, generation) != generation) {
    neighbours_ = std::make_shared<const std::vector<Neighbour>>(services_.projects.neighbours_of(project_, disk_));
  }
  return neighbours_;
}

DestinationFacts Owners::destination_facts() {
  return {.is_shared = !neighbours().empty(), .rules = disk_.names, .mount = disk_.mount.string()};
}

/// What a live run has fetched a moment ago only counts once it is on record, since the plug-in may still drop it. So
/// this waits for that, as long as some run may be about to record a file. After RECORD_TIMEOUT, nobody knows whose the
/// file is.
awaitable<Ownership> Owners::reserve_name(NameRequest request, RunRecords& own_records) {
  constexpr RealSeconds RECORD_TIMEOUT(2);
  constexpr RealSeconds CHECK_INTERVAL(0.05);
  const auto& [key, name, is_there, is_whole, evidence] = request;
  const Neighbours neighbours = current_neighbours();
  const std::string path = disk_.names.fold(name);
  const loop::Deadline deadline = loop::after(RECORD_TIMEOUT);
  if (is_whole) {
    co_await reservations_->begin_landing(key, *neighbours, deadline);
  }
  const auto read = [path, key, names = disk_.names](ProjectRegistry& records) {
    return std::pair(records.files_at(path, names), records.address_of(key));
  };
  std::optional<std::string> url;
  NeighbourRecords::Result found;
  std::map<std::string, FileReservations::Time> live_runs;
  bool is_reserved = false;
  const auto check_reservations = [&] {
    is_reserved = is_reserved || (request.is_there && services_.reservations.is_reserved_for_another(
                                                          *neighbours, path, url, request.evidence));
  };
  const auto may_come_on_record = [&] {
    return found.is_new && (found.is_recent || services_.reservations.is_landing(*neighbours));
  };
  do {
    if (found.is_new) {  // in the round before
      co_await loop::sleep(CHECK_INTERVAL);
    }
    std::tie(found.holders, url) = co_await own_records.with(read);
    if (!neighbours->empty()) {
      // Also before the records, or what comes on record now is missed.
      live_runs = services_.reservations.live_runs(*neighbours);
      check_reservations();
      found = co_await records_.find(
          {neighbours, path, key, url, is_there, std::move(found.holders), live_runs, services_.reservations.moment()});
    }
  } while (may_come_on_record() && loop::now() < deadline);
  check_reservations();
  if (found.holders.empty() && (found.is_new || is_reserved)) {
    found.holders.emplace_back();
  }
  Ownership ownership = combine(found, key, url);
  ownership.has_live_neighbours = !live_runs.empty();
  if (ownership.owner != Owner::ANOTHER) {
    if (ownership.owner == Owner::ITSELF || is_whole || (is_there && evidence != Evidence::NONE)) {
      ownership.was_fetched =
          reservations_->reserve(key, path, {.was_fetched = ownership.was_fetched, .url = url, .evidence = evidence});
    } else {
      reservations_->release_path(key);
    }
    co_await services_.reservations.until_removed(*neighbours, path);
  }
  co_return ownership;
}

awaitable<void> Owners::close() {
  reservations_.reset();
  return records_.close();
}

awaitable<FileReservations::FolderLock> Owners::lock_folder() {
  constexpr RealSeconds CHECK_INTERVAL(1);
  const auto find_neighbours = [this]() -> const std::vector<Neighbour>& { return neighbours(); };
  while (true) {
    if (auto lock =
            co_await services_.reservations.lock_folder(project_.id, find_neighbours, loop::after(CHECK_INTERVAL))) {
      co_return lock;
    }
    const auto is_locked = [this](const Neighbour& neighbour) {
      return services_.reservations.is_locked(neighbour.id);
    };
    if (const auto first = std::ranges::find_if(neighbours(), is_locked); first != neighbours().end()) {
      co_await services_.disks.threads_for(services_.projects.get(first->id).destination);
    }
  }
}

FileReservations::RemovalGuard Owners::begin_removal(const std::vector<std::string>& paths) {
  return {services_.reservations, project_.id, folded(paths, disk_.names)};
}

FilesOfOthers Owners::reserved(const std::vector<std::string>& paths) {
  return services_.reservations.reserved_among(neighbours(), folded(paths, disk_.names));
}

awaitable<void> Owners::until_released(std::vector<std::string> paths, loop::Deadline deadline) {
  const Neighbours neighbours = current_neighbours();
  co_await services_.reservations.until_released(*neighbours, folded(paths, disk_.names), deadline);
}

awaitable<FilesOfOthers> Owners::on_record(Paths paths) {
  return on_record_among(services_.pool, services_.paths, neighbours(), std::move(paths), disk_.names);
}

awaitable<FilesOfOthers> Owners::on_record_since(FileReservations::Moment moment, Paths paths) {
  return on_record_among(services_.pool, services_.paths, neighbours_run_since(moment), std::move(paths), disk_.names);
}

bool Owners::have_others_run_since(FileReservations::Moment moment) { return !neighbours_run_since(moment).empty(); }

std::vector<Neighbour> Owners::neighbours_run_since(FileReservations::Moment moment) {
  std::vector<Neighbour> found;
  std::ranges::copy_if(neighbours(), std::back_inserter(found), [&](const Neighbour& neighbour) {
    return services_.reservations.has_run_since(neighbour.id, moment);
  });
  return found;
}

}  // namespace qv_core::run
