#include "qv_core/run/file_changes.hpp"

#include <fmt/core.h>

#include <algorithm>
#include <iterator>
#include <map>
#include <memory>
#include <ranges>

#include "qv_core/disk_threads.hpp"
#include "qv_core/run/registry.hpp"
#include "qv_core/storage/core_db.hpp"
#include "qv_core/support/folders.hpp"
#include "qv_sdk/commands.hpp"
#include "qv_sdk/loop/ending.hpp"
#include "qv_sdk/paths.hpp"
#include "qv_sdk/platform/real_path.hpp"
#include "qv_sdk/support/logger.hpp"
#include "qv_sdk/text/quote.hpp"
#include "qv_sdk/text/split.hpp"
#include "qv_sdk/transfer/destination.hpp"

namespace qv_core::run {
namespace {

namespace fs = std::filesystem;
namespace transfer = qv_sdk::transfer;
using namespace qv_sdk::text;

constexpr qv_sdk::Logger LOG("qv_core.run.file_changes");

constexpr const char* NO_FILE = "this item has no file to rename";
constexpr const char* NAME_TAKEN = "a file with that name is already there";

/// Returns what a plug-in's pumps have left on the disk and the records don't have: paths from the destination, by the
/// keys of the files. Returns `std::nullopt` if the plug-in has never had a pump.
std::optional<std::map<std::string, std::string, std::less<>>> leftovers_in(const fs::path& state_dir,
                                                                            const ProjectRegistry& records,
                                                                            const fs::path& destination) {
  const auto traces = transfer::traces_in(state_dir);
  if (!traces) {
    return std::nullopt;
  }
  std::map<std::string, std::string, std::less<>> names;
  for (const auto& [key, trace] : *traces) {
    if (records.has_file(key) && !trace.replaces) {
      continue;  // it has landed, and a browser may use its partial file's name by now
    }
    try {
      if (auto name = transfer::leftover_of(destination, trace)) {
        names.emplace(key, *std::move(name));
      }
    } catch (const std::exception& error) {  // its path leads out of the folder by now, or may not be looked at
      LOG.warning("what was begun of {} stays: {}", quote(key), error.what());
    }
  }
  return names;
}

void move_file(const fs::path& destination, const std::string& current, const std::string& wanted) {
  const fs::path root = qv_sdk::platform::real_path(destination);
  const auto from = cleanup::inside(root, current);
  const auto to = cleanup::inside(root, wanted);
  if (!from || !to) {
    LOG.warning("refusing to rename outside the destination: {} → {}", quote(current), quote(wanted));
    throw FileError(NAME_TAKEN);
  }
  if (!cleanup::is_there(*from) || fs::is_directory(fs::symlink_status(*from))) {  // somebody's folder may stand there
    throw FileError(NO_FILE);
  }
  if (*from != *to && !cleanup::rename_file(*from, to->filename())) {
    throw FileError(NAME_TAKEN);
  }
}

/// Returns how many bytes the log of a project's database may need when so many files go: each row may be on a page of
/// its own, and so may its place in each index.
std::int64_t room_for_discarding(std::size_t files, const fs::path& project_db) {
  const auto scattered = static_cast<std::int64_t>(files) * 6 * 4096;
  return storage::SpareRoom::A_CHANGE + std::min(scattered, static_cast<std::int64_t>(fs::file_size(project_db)));
}

struct Removed {
  cleanup::Removal removal{};
  std::vector<std::string> begun{};  ///< the keys of files that a pump has traces of
};

/// Without a `state_dir`, partial files stay.
Removed remove_files(ProjectRegistry& records, const std::vector<std::string>& keys, const fs::path& destination,
                     const std::optional<fs::path>& state_dir) {
  std::vector<std::string> paths = records.files().paths_of(keys);
  Removed removed;
  if (const auto leftovers = state_dir ? leftovers_in(*state_dir, records, destination) : std::nullopt) {
    for (const std::string& key : keys) {
      if (const auto found = leftovers->find(key); found != leftovers->end()) {
        paths.push_back(found->second);
        removed.begun.push_back(key);
      }
    }
  }
  removed.removal = cleanup::remove_downloads(destination, paths);
  return removed;
}

struct PutOnRecord {
  std::int64_t items = 0;
  cleanup::Removal removal{};
  std::optional<Holdings> held{};  ///< by the project from then on, if it has any records
};

/// Without a `state_dir`, a run goes on beside this, and files that have landed meanwhile are removed as well.
PutOnRecord put_on_record(ProjectRegistry& records, const std::vector<std::string>& keys, Removed removed,
                          const fs::path& destination, const std::optional<fs::path>& state_dir) {
  const auto [items, paths] = records.files().discard(keys);
  if (!state_dir) {
    removed.removal += cleanup::remove_downloads(destination, paths);
  }
  records.journal().write("items.discarded", {{"count", items}, {"files_removed", removed.removal.files_removed}},
                          "core");
  if (!removed.begun.empty()) {
    transfer::forget_traces_in(*state_dir, removed.begun);  // a browser may be the next to use such a name
  }
  return {items, removed.removal, records.holdings()};
}

/// Names in a project's destination.
struct Names {
  std::vector<std::string> all{};         ///< that its plug-ins have fetched, recognised and begun, sorted
  std::vector<std::string> recognised{};  ///< files that were there before
};

Names names_of_all(const fs::path& project_dir, const fs::path& destination) {
  return with_existing_records(project_dir, "", [&](const ProjectRegistry& records) {
    std::vector<std::string> begun;
    std::vector<std::string> plugins_with_pumps;
    for (const fs::path& state_dir : entries_of(qv_sdk::commands::state_dir_of(project_dir, ""))) {
      if (const auto leftovers = leftovers_in(state_dir, records, destination)) {
        plugins_with_pumps.push_back(state_dir.filename().string());
        std::ranges::copy(*leftovers | std::views::values, std::back_inserter(begun));
      }
    }
    Names names{.all = records.downloaded_paths(plugins_with_pumps), .recognised = records.recognised_paths()};
    std::ranges::move(begun, std::back_inserter(names.all));
    std::ranges::sort(names.all);
    return names;
  });
}

/// Deletes the first of these files, as many as go within a moment: runs of other projects wait for that. Returns how
/// many they are.
std::ptrdiff_t remove_for_a_moment(cleanup::Clearance& clearance, std::span<const std::string> paths,
                                   std::optional<qv_sdk::platform::FileTime> since) {
  constexpr std::size_t AT_ONCE = 20;
  std::span<const std::string> left = paths;
  for (const loop::Deadline end = loop::after(RealSeconds(0.1)); !left.empty() && loop::now() < end;) {
    const auto next = left.first(std::min(AT_ONCE, left.size()));
    clearance.remove(next, since);
    left = left.subspan(next.size());
  }
  return std::ssize(paths) - std::ssize(left);
}

}  // namespace

awaitable<std::int64_t> FileChanges::mark(std::string project_id, Keys keys, Marks marks) {
  if (!keys) {
    co_return co_await mark_all(std::move(project_id), marks);
  }
  for (const std::weak_ptr<MarkingAll>& each : markings_) {
    if (const auto marking = each.lock(); marking && marking->project_id == project_id) {
      marking->later.emplace_back(keys, marks);
    }
  }
  co_return co_await write_marks(std::move(project_id), std::move(keys), marks);
}

/// This may come to a file that was marked by its key after this had begun, and would undo that. So what was marked
/// meanwhile is written once more, and the interfaces hear of it once more too.
awaitable<std::int64_t> FileChanges::mark_all(std::string project_id, Marks marks) {
  const auto marking = std::make_shared<MarkingAll>(project_id);
  std::erase_if(markings_, [](const auto& each) { return each.expired(); });
  markings_.push_back(marking);
  qv_sdk::Claims<>::Claim turn;
  co_await turn_is_over_.wait([&] { return (turn = marking_turns_.try_claim(project_id)) != nullptr; });
  const std::int64_t marked = co_await write_marks(project_id, nullptr, marks);
  while (!marking->later.empty()) {  // more may come meanwhile
    const auto [keys, later] = marking->later.front();
    marking->later.pop_front();
    co_await write_marks(project_id, keys, later);
  }
  co_return marked;
}

awaitable<std::int64_t> FileChanges::write_marks(std::string project_id, Keys keys, Marks marks) {
  const auto write = [=, project_dir = core_.paths.project_dir(project_id),
                      plugin_id = core_.projects.get(project_id).plugin_id] {
    const std::int64_t marked = with_existing_records(project_dir, plugin_id, [&](ProjectRegistry& records) {
      return keys ? records.files().mark(*keys, marks) : records.files().mark_everything(marks);
    });
    JsonObject event{{"project_id", project_id},
                     {"everything", keys == nullptr},
                     {"keys", nullptr},
                     {"seen", marks.seen},
                     {"favorite", marks.favorite}};
    if (keys) {
      event.set("keys", array_of(*keys));
    }
    return std::pair(marked, std::move(event));
  };
  auto [marked, event] = co_await core_.pool.run(write);
  if (marked > 0) {
    core_.events.publish(ITEMS_MARKED, std::move(event));
  }
  co_return marked;
}

awaitable<FileChanges::Discarded> FileChanges::discard(std::string project_id, Keys keys) {
  loop::Pool* const disk = co_await disk_of(project_id);
  const Turn turn = co_await turn_of(project_id);
  const auto plugin_id = turn.project.plugin_id;
  const fs::path project_dir = core_.paths.project_dir(project_id);
  const fs::path destination = turn.project.destination;
  std::optional<fs::path> state_dir;
  if (plugin_id && !core_.runs.is_running(project_id)) {  // a live pump holds its partial files, and knows them best
    state_dir = qv_sdk::commands::state_dir_of(project_dir, *plugin_id);
  }
  core_.runs.expect_recount(project_id);
  const auto remove = [=, room = core_.spare_room,
                       core_db = core_.paths.install_dir / storage::CORE_DB_NAME](ProjectRegistry& records) {
    const fs::path project_db = project_dir / storage::PROJECT_DB_NAME;
    room.claim(core_db);
    room.claim(project_db, room_for_discarding(keys->size(), project_db));
    return remove_files(records, *keys, destination, state_dir);
  };
  const Removed removed = co_await disk->run([=] { return with_existing_records(project_dir, plugin_id, remove); });

  // The records come last: if the core ends meanwhile, the person finds what is left in the list, and can go on.
  co_await core_.thumbs.discard(project_dir, keys);
  const bool wants_cover = co_await core_.covers.discard(project_dir, keys);
  const auto write_all = [=, room = core_.spare_room] {
    const auto write = [&](ProjectRegistry& records) {
      return put_on_record(records, *keys, removed, destination, state_dir);
    };
    PutOnRecord done = with_existing_records(project_dir, plugin_id, write);
    room.keep();  // only now, since the records' log needed some of the room that the files have left
    return done;
  };
  const auto recount = [&] { return core_.runs.recount(project_id); };
  const PutOnRecord done = co_await loop::finally(disk->run(write_all), recount);  // a failure may have written some

  const Project project = core_.projects.get(project_id);  // throws if the project is gone: nobody is told then
  if (done.held) {
    core_.runs.note_files(project_id, *done.held);
  }
  if (wants_cover) {
    core_.projects.announce(project_id, "updated");
    core_.runs.renew_cover(project);
  }
  if (done.items > 0) {
    core_.events.publish(ITEMS_GONE, {{"project_id", project_id},
                                      {"count", done.items},
                                      {"keys", keys->size() > GONE_KEYS_CAP ? Json() : Json(array_of(*keys))}});
  }
  co_return Discarded{done.items, done.removal};
}

awaitable<std::string> FileChanges::rename(std::string project_id, std::string key, std::string name) {
  loop::Pool* const disk = co_await disk_of(project_id);
  const Turn turn = co_await turn_of(project_id);
  const auto move = [=, destination = turn.project.destination](ProjectRegistry& records) {
    const auto current = records.files().path_of(key);
    if (!current) {
      throw FileError(NO_FILE);
    }
    const std::string wanted = current->substr(0, current->size() - after_last(*current, "/").size()) + name;
    records.files().announce_rename(key, wanted);
    try {
      move_file(destination, *current, wanted);
    } catch (const std::exception&) {
      records.files().announce_rename(key, {});
      throw;
    }
    try {
      records.files().rename(key, wanted);
    } catch (const storage::DatabaseError&) {
      move_file(destination, wanted, *current);  // or the project would have lost it
      throw;
    }
    return wanted;
  };
  const std::string path =
      co_await disk->run([move, plugin_id = turn.project.plugin_id, project_dir = core_.paths.project_dir(project_id)] {
        return with_existing_records(project_dir, plugin_id, move);
      });
  if (path.empty()) {
    throw FileError(NO_FILE);
  }
  core_.events.publish(ITEMS_RENAMED, {{"project_id", project_id}, {"key", key}, {"path", path}});
  co_return path;
}

awaitable<cleanup::Removal> FileChanges::remove_all(std::string project_id, Disk disk, RemovalState state,
                                                    NoteState note) {
  const Turn turn = co_await turn_of(std::move(project_id));
  loop::Pool* const threads = co_await core_.disks.of(turn.project.destination);
  NeighbourRecords records(core_.pool, *threads, core_.paths, turn.project.destination, disk.names);
  try {
    co_return co_await loop::finally(remove_in_portions(turn.project, disk, std::move(state), note, records, *threads),
                                     [&] { return records.close(); });
  } catch (const UnreadableNeighbour& neighbour) {
    throw FileError(
        fmt::format("The records of “{0}”, which uses the same folder, can't be read. Try again later, or delete “{0}” "
                    "without its files first.",
                    neighbour.what()));
  } catch (const storage::DatabaseError&) {
    warn_of_unreadable(core_.paths.project_dir(turn.project.id));
    throw FileError("the project's records can't be read, so nobody knows which files are its own");
  }
}

/// Removes the files in portions, since runs of other projects may go on beside it. What these have on record, or were
/// let have, stays, and so does what has changed meanwhile: their plug-ins may fetch files by themselves.
awaitable<cleanup::Removal> FileChanges::remove_in_portions(const Project& project, const Disk& disk,
                                                            RemovalState state, const NoteState& note,
                                                            NeighbourRecords& records, loop::Pool& threads) {
  constexpr std::ptrdiff_t AT_ONCE = 1000;
  using Paths = std::vector<std::string>;
  const std::int64_t latest_run = core_.runs.latest_run();
  const auto read = [=, project_dir = core_.paths.project_dir(project.id), destination = project.destination] {
    Names names = names_of_all(project_dir, destination);
    auto clearance = std::make_shared<cleanup::Clearance>(destination, disk.names);
    clearance->keep(names.recognised);
    return std::pair(std::make_shared<const Paths>(std::move(names.all)), std::move(clearance));
  };
  const auto found = co_await threads.run(read);
  const auto all = found.first;
  const auto clearance = found.second;
  Paths kept = co_await records.held_among(core_.projects.neighbours_of(project, disk), all);
  note(state);
  for (auto next = std::ranges::upper_bound(*all, state.last); next != all->end();) {
    const auto portion = std::make_shared<const Paths>(next, next + std::min(AT_ONCE, all->end() - next));
    const Sweeps::Sweep sweep(core_.runs.sweeps(), project.id, disk.names, *portion);
    const std::vector<Neighbour> active = active_neighbours(project, disk, latest_run);
    for (const Neighbour& neighbour : active) {
      for (const std::string& path : core_.runs.lent_to(neighbour.id)) {
        if (auto own = neighbour.path_from(path)) {
          kept.push_back(*std::move(own));
        }
      }
    }
    std::ranges::move(co_await records.held_among(active, portion), std::back_inserter(kept));
    const auto since = state.is_resumed || !active.empty() ? std::optional(state.since) : std::nullopt;
    next += co_await threads.run([=, kept = std::exchange(kept, {})] {
      clearance->keep(kept);
      return remove_for_a_moment(*clearance, *portion, since);
    });
    state.last = *std::prev(next);
    note(state);
  }
  co_return co_await threads.run([clearance, room = core_.spare_room] {
    const cleanup::Removal removal = clearance->finish();
    room.keep();
    return removal;
  });
}

/// Returns the neighbours that run, or have begun to since that run.
std::vector<Neighbour> FileChanges::active_neighbours(const Project& project, const Disk& disk,
                                                      std::int64_t latest_run) const {
  const ProjectIds active = core_.runs.active_since(latest_run);
  if (active.empty()) {
    return {};
  }
  std::vector<Neighbour> neighbours = core_.projects.neighbours_of(project, disk);
  std::erase_if(neighbours, [&](const Neighbour& neighbour) { return !active.contains(neighbour.id); });
  return neighbours;
}

awaitable<bool> FileChanges::remove_destination(std::string project_id, Disk disk) {
  const Turn turn = co_await turn_of(std::move(project_id));
  if (!turn.project.destination_created ||
      std::ranges::any_of(core_.projects.neighbours_of(turn.project, disk), &Neighbour::lies_in_destination)) {
    co_return false;
  }
  const fs::path& destination = turn.project.destination;
  try {
    co_return co_await core_.disks.run(destination, [destination] { return cleanup::remove_if_empty(destination); });
  } catch (const DiskSilent&) {  // the files have gone by now, and the project must follow them
    co_return false;
  }
}

awaitable<loop::Pool*> FileChanges::disk_of(const std::string& project_id) {
  return core_.disks.of(core_.projects.get(project_id).destination);
}

awaitable<FileChanges::Turn> FileChanges::turn_of(std::string project_id) {
  qv_sdk::Claims<>::Claim claim;
  co_await turn_is_over_.wait([&] { return (claim = turns_.try_claim(project_id)) != nullptr; });
  co_return Turn{std::move(claim), core_.projects.get(project_id)};
}

}  // namespace qv_core::run
