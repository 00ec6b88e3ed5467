#include "qv_core/run/owners.hpp"

#include <algorithm>
#include <iterator>
#include <utility>

#include "qv_core/disk_threads.hpp"
#include "qv_sdk/text/json_reader.hpp"

namespace qv_core::run {
namespace {

using qv_sdk::transfer::DestinationFacts;
using qv_sdk::transfer::Owner;
using qv_sdk::transfer::Ownership;
using qv_sdk::transfer::SameKey;
using qv_sdk::transfer::Version;

/// Returns what a holder of a name is to the item with this key and address. Another project, or a plug-in that this
/// one had before, may have the same file on record.
Owner owner_as(const ItemFile& holder, std::string_view key, const std::optional<std::string>& url) {
  if (holder.key == key) {
    return holder.is_ours || holder.url == url ? Owner::ITSELF : Owner::NAMESAKE;
  }
  return !holder.is_ours && holder.url && holder.url == url ? Owner::ITSELF : Owner::ANOTHER;
}

/// Returns what the holders of a name make of it, for the item with this key and address.
Ownership summed_up(const std::vector<ItemFile>& holders, std::string_view key, const std::optional<std::string>& url) {
  // What has no version was only recognised, perhaps after the person had changed it. Older records have none at all.
  const bool are_old = std::ranges::none_of(holders, [](const ItemFile& each) { return each.version.has_value(); });
  Ownership ownership{.was_fetched = std::ranges::any_of(holders, &ItemFile::has_fetched)};
  for (const ItemFile& holder : holders) {
    ownership.owner = std::max(ownership.owner, owner_as(holder, key, url));
    if (holder.size && (holder.version || are_old)) {
      ownership.sizes.push_back(*holder.size);
    }
    if (holder.version && holder.url == url) {
      const auto noted = Version::from_json(qv_sdk::text::read_json(*holder.version));
      const bool do_agree = !ownership.version || ownership.version == noted;
      ownership.version = do_agree ? noted : Version::unknown();
    }
  }
  return ownership;
}

}  // namespace

Owners::Owners(Services core, Project project, Disk disk, loop::ThreadPool& threads)
    : services_(std::move(core)),
      project_(std::move(project)),
      disk_(std::move(disk)),
      threads_(threads),
      records_(services_.pool, threads, services_.paths, project_.destination, disk_.names) {}

const Neighbours& Owners::found_neighbours() {
  const std::uint64_t generation = services_.projects.generation();
  if (!neighbours_ || std::exchange(generation_, generation) != generation) {
    neighbours_ = std::make_shared<const std::vector<Neighbour>>(services_.projects.neighbours_of(project_, disk_));
  }
  return neighbours_;
}

DestinationFacts Owners::destination_facts() {
  return {.is_shared = !neighbours().empty(), .rules = disk_.names, .mount = disk_.mount.string()};
}

awaitable<Ownership> Owners::reserve_name(std::string key, std::string name, bool is_there, RunRecords& own) {
  const Neighbours around = found_neighbours();
  const std::string path = disk_.names.fold(name);
  const auto live_since =
      services_.reservations.running_since(*around);  // before the records, or a run that ends now is missed
  const auto look_up = [path, key, names = disk_.names](ProjectRegistry& records) {
    return std::pair(records.files_at(path, names), records.address_of(key));
  };
  auto [holders, url] = co_await own.with(look_up);
  std::optional<SameKey> elsewhere;
  bool is_lent = is_there;
  if (!around->empty()) {
    NeighbourRecords::Answer answer =
        co_await records_.ask({around, path, key, url, is_there, std::move(holders), live_since});
    holders = std::move(answer.holders);
    is_lent = is_lent || answer.is_on_record;
    if (const auto& other = answer.elsewhere) {
      elsewhere = {.name = other->path,
                   .size = other->size.value_or(0),
                   .has_same_address = owner_as(*other, key, url) == Owner::ITSELF};
    }
  }
  Ownership ownership = summed_up(holders, key, url);
  ownership.elsewhere = std::move(elsewhere);
  if (ownership.owner != Owner::ANOTHER) {
    if (is_lent) {
      ownership.was_fetched = reservations_->reserve(key, path, ownership.was_fetched);
    } else {
      reservations_->release(key);
    }
    co_await services_.reservations.until_removed(*around, path);
  }
  co_return ownership;
}

awaitable<void> Owners::close() {
  reservations_.reset();
  return records_.close();
}

awaitable<FileReservations::FolderLock> Owners::lock_folder() {
  constexpr RealSeconds PATIENCE(1);
  const auto around = [this]() -> const std::vector<Neighbour>& { return neighbours(); };
  while (true) {
    if (auto turn = co_await services_.reservations.lock_folder(project_.id, around, loop::after(PATIENCE))) {
      co_return turn;
    }
    const auto is_before = [this](const Neighbour& neighbour) {
      return services_.reservations.is_locked(neighbour.id);
    };
    if (const auto first = std::ranges::find_if(around(), is_before); first != around().end()) {
      co_await services_.disks.of(services_.projects.get(first->id).destination);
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
  const Neighbours around = found_neighbours();
  co_await services_.reservations.until_released(*around, folded(paths, disk_.names), deadline);
}

awaitable<FilesOfOthers> Owners::on_record(Paths paths) {
  return on_record_among(services_.pool, services_.paths, neighbours(), std::move(paths), disk_.names);
}

awaitable<FilesOfOthers> Owners::on_record_since(FileReservations::Moment moment, Paths paths) {
  return on_record_among(services_.pool, services_.paths, active_since(moment), std::move(paths), disk_.names);
}

bool Owners::are_others_active_since(FileReservations::Moment moment) { return !active_since(moment).empty(); }

std::vector<Neighbour> Owners::active_since(FileReservations::Moment moment) {
  std::vector<Neighbour> active;
  std::ranges::copy_if(neighbours(), std::back_inserter(active), [&](const Neighbour& neighbour) {
    return services_.reservations.is_active_since(neighbour.id, moment);
  });
  return active;
}

}  // namespace qv_core::run
