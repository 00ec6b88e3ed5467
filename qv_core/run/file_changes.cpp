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
#include "qv_sdk/loop/finally.hpp"
#include "qv_sdk/paths.hpp"
#include "qv_sdk/platform/real_path.hpp"
#include "qv_sdk/support/logger.hpp"
#include "qv_sdk/text/quote.hpp"
#include "qv_sdk/text/split.hpp"
#include "qv_sdk/transfer/ledger.hpp"

namespace qv_core::run {
namespace {

namespace fs = std::filesystem;
namespace transfer = qv_sdk::transfer;
using namespace qv_sdk::text;

constexpr qv_sdk::Logger LOG("qv_core.run.file_changes");

constexpr const char* NO_FILE = "this item has no file to rename";
constexpr const char* NAME_TAKEN = "a file with that name is already there";

enum class Leftovers { ALL, PARTIAL };

/// Returns what a plug-in's pumps have left on the disk and the records don't have: paths from the destination, by the
/// keys of the files. Returns `std::nullopt` if the plug-in has never had a pump.
std::optional<std::map<std::string, std::string, std::less<>>> leftovers_in(const fs::path& state_dir,
                                                                            const ProjectRegistry& records,
                                                                            const fs::path& destination,
                                                                            Leftovers wanted) {
  const auto traces = transfer::traces_in(state_dir);
  if (!traces) {
    return std::nullopt;
  }
  std::map<std::string, std::string, std::less<>> names;
  for (const auto& [key, trace] : *traces) {
    if (records.has_file(key) && !trace.replaces) {
      continue;  // it has landed, and a browser may use its partial file's name by now
    }
    if (auto name = try_leftover_of(destination, key, trace);
        name && (wanted == Leftovers::ALL || name == trace.part)) {
      names.emplace(key, *std::move(name));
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
  if (!cleanup::is_there(*from) || fs::is_directory(fs::symlink_status(*from)) ||  // somebody's folder may stand there
      (*from != *to && !cleanup::rename_file(*from, to->filename()))) {
    throw FileError(NAME_TAKEN);
  }
}

/// Returns how many bytes the log of a project's database may need when so many files go: each row may be on a page of
/// its own, and so may its place in each index.
std::int64_t room_for_discarding(std::size_t files, const fs::path& project_db) {
  const auto scattered = static_cast<std::int64_t>(files) * 6 * 4096;
  return storage::ReservedSpace::A_CHANGE + std::min(scattered, static_cast<std::int64_t>(fs::file_size(project_db)));
}

Paths sorted(std::vector<std::string> paths = {}) {
  std::ranges::sort(paths);
  return std::make_shared<const std::vector<std::string>>(std::move(paths));
}

/// What lies on the disk of some items.
struct Found {
  Paths paths = sorted();
  std::vector<std::string> begun{};  ///< the keys of files that a pump has traces of
};

/// Without a `state_dir`, leaves out partial files.
Found files_of(ProjectRegistry& records, const std::vector<std::string>& keys, const fs::path& destination,
               const std::optional<fs::path>& state_dir) {
  std::vector<std::string> paths = records.files().paths_of(keys);
  std::vector<std::string> begun;
  if (const auto leftovers =
          state_dir ? leftovers_in(*state_dir, records, destination, Leftovers::ALL) : std::nullopt) {
    for (const std::string& key : keys) {
      if (const auto leftover = leftovers->find(key); leftover != leftovers->end()) {
        paths.push_back(leftover->second);
        begun.push_back(key);
      }
    }
  }
  return {sorted(std::move(paths)), std::move(begun)};
}

/// What the pumps of all plug-ins that a project has had have left.
struct LeftByPumps {
  std::vector<std::string> paths{};
  std::vector<std::string> plugins{};  ///< that have had one
};

LeftByPumps left_by_pumps(const fs::path& project_dir, const ProjectRegistry& records, const fs::path& destination,
                          Leftovers wanted) {
  LeftByPumps left;
  for (const fs::path& state_dir : entries_of(qv_sdk::commands::state_dir_of(project_dir, ""))) {
    if (const auto leftovers = leftovers_in(state_dir, records, destination, wanted)) {
      left.plugins.push_back(state_dir.filename().string());
      std::ranges::copy(*leftovers | std::views::values, std::back_inserter(left.paths));
    }
  }
  return left;
}

/// Returns all that a project's plug-ins have fetched and begun. What was there before them stays.
RemovalOrder all_files(const fs::path& project_dir, const fs::path& destination) {
  return with_existing_records(project_dir, "", [&](const ProjectRegistry& records) {
    auto [begun, plugins] = left_by_pumps(project_dir, records, destination, Leftovers::ALL);
    std::vector<std::string> paths = records.downloaded_paths(plugins);
    std::ranges::move(begun, std::back_inserter(paths));
    return RemovalOrder{.paths = sorted(std::move(paths)), .kept = records.recognised_paths()};
  });
}

/// Returns the partial files of a project's pumps. Another plug-in may continue its own without what the core keeps.
RemovalOrder partial_files(const fs::path& project_dir, const fs::path& destination) {
  return with_existing_records(project_dir, "", [&](const ProjectRegistry& records) {
    return RemovalOrder{.paths = sorted(left_by_pumps(project_dir, records, destination, Leftovers::PARTIAL).paths)};
  });
}

}  // namespace

awaitable<std::int64_t> FileChanges::mark(std::string project_id, Keys keys, Marks marks) {
  if (!keys) {
    co_return co_await mark_all(std::move(project_id), marks);
  }
  for (const std::weak_ptr<MarkAllRequest>& each : markings_) {
    if (const auto marking = each.lock(); marking && marking->project_id == project_id) {
      marking->later.emplace_back(keys, marks);
    }
  }
  co_return co_await write_marks(std::move(project_id), std::move(keys), marks);
}

/// This may come to a file that was marked by its key after this had begun, and would undo that. So what was marked
/// meanwhile is written once more, and the interfaces hear of it once more too.
awaitable<std::int64_t> FileChanges::mark_all(std::string project_id, Marks marks) {
  const auto marking = std::make_shared<MarkAllRequest>(project_id);
  std::erase_if(markings_, [](const auto& each) { return each.expired(); });
  markings_.push_back(marking);
  qv_sdk::Claims<>::Claim turn;
  co_await locks_changed_.wait([&] { return (turn = marking_locks_.try_claim(project_id)) != nullptr; });
  const std::int64_t marked = co_await write_marks(project_id, nullptr, marks);
  while (!marking->later.empty()) {  // more may come meanwhile
    const auto [keys, later] = marking->later.front();
    marking->later.pop_front();
    co_await write_marks(project_id, keys, later);
  }
  co_return marked;
}

awaitable<std::int64_t> FileChanges::write_marks(std::string project_id, Keys keys, Marks marks) {
  const auto write = [=, project_dir = services_.paths.project_dir(project_id),
                      plugin_id = services_.projects.get(project_id).plugin_id] {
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
  auto [marked, event] = co_await services_.pool.run(write);
  if (marked > 0) {
    services_.events.publish(ITEMS_MARKED, std::move(event));
  }
  co_return marked;
}

awaitable<FileChanges::DiscardResult> FileChanges::discard(std::string project_id, Keys keys) {
  const LockedProject turn = co_await lock_project(project_id);
  loop::ThreadPool& disk = turn.owners->threads();
  const auto plugin_id = turn.project.plugin_id;
  const fs::path project_dir = services_.paths.project_dir(project_id);
  std::optional<fs::path> state_dir;
  if (plugin_id &&
      !services_.runs.is_running(project_id)) {  // a live pump holds its partial files, and knows them best
    state_dir = qv_sdk::commands::state_dir_of(project_dir, *plugin_id);
  }
  const auto find = [=, destination = turn.project.destination, room = services_.spare_room,
                     core_db = services_.paths.install_dir / storage::CORE_DB_NAME](ProjectRegistry& records) {
    const fs::path project_db = project_dir / storage::PROJECT_DB_NAME;
    room.claim(core_db);
    room.claim(project_db, room_for_discarding(keys->size(), project_db));
    return files_of(records, *keys, destination, state_dir);
  };
  const Found found = co_await disk.run([=] { return with_existing_records(project_dir, plugin_id, find); });
  DiscardResult done{.removal = co_await remove_files(*turn.owners, {.paths = found.paths})};
  if (done.removal.files_kept > 0) {
    co_await pass_on_versions(turn.project, turn.owners->neighbours(), found.paths);
  }

  // The records come last: if the core ends meanwhile, the person finds what is left in the list, and can go on.
  co_await services_.thumbs.discard(project_dir, keys);
  const bool wants_cover = co_await services_.covers.discard(project_dir, keys);
  const auto put_on_record = [&]() -> awaitable<std::optional<Holdings>> {
    const auto discard = [=](ProjectRegistry& records) { return records.files().discard(*keys); };
    auto [items, late] = co_await disk.run([=] { return with_existing_records(project_dir, plugin_id, discard); });
    done.items = items;
    std::erase_if(late, [&](const auto& path) { return std::ranges::binary_search(*found.paths, path); });
    done.removal += co_await remove_files(*turn.owners, {.paths = sorted(std::move(late))});  // landed meanwhile
    const auto conclude = [=, done = done, begun = found.begun](ProjectRegistry& records) {
      records.journal().write("items.discarded", {{"count", done.items}, {"files_removed", done.removal.files_removed}},
                              "core");
      if (!begun.empty()) {
        transfer::remove_traces_in(*state_dir, begun);  // a browser may be the next to use such a name
      }
      return std::optional(records.holdings());
    };
    co_return co_await disk.run([=, room = services_.spare_room] {
      const auto held = with_existing_records(project_dir, plugin_id, conclude);
      room.reserve();  // only now, since the records' log needed some of the room that the files have left
      return held;
    });
  };
  services_.runs.expect_recount(project_id);
  const auto recount = [&] { return services_.runs.recount(project_id); };
  const auto held = co_await loop::finally(put_on_record(), recount);  // a failure may have written some

  const Project project = services_.projects.get(project_id);  // throws if the project is gone: nobody is told then
  if (held) {
    services_.runs.note_files(project_id, *held);
  }
  if (wants_cover) {
    services_.projects.publish_change(project_id, "updated");
    services_.runs.renew_cover(project);
  }
  if (done.items > 0) {
    services_.events.publish(ITEMS_GONE, {{"project_id", project_id},
                                          {"count", done.items},
                                          {"keys", keys->size() > GONE_KEYS_CAP ? Json() : Json(array_of(*keys))}});
  }
  co_return done;
}

awaitable<std::string> FileChanges::rename(std::string project_id, std::string key, std::string name) {
  const LockedProject turn = co_await lock_project(project_id);
  const auto with_records = [&](auto work) {
    return turn.owners->threads().run([work = std::move(work), plugin_id = turn.project.plugin_id,
                                       project_dir = services_.paths.project_dir(project_id)] {
      return with_existing_records(project_dir, plugin_id, work);
    });
  };
  const std::optional<std::string> current =
      co_await with_records([key](ProjectRegistry& records) { return records.files().path_of(key); });
  if (current.value_or("").empty()) {
    throw FileError(NO_FILE);
  }
  const std::string path = current->substr(0, current->size() - after_last(*current, "/").size()) + name;
  const FileReservations::RemovalGuard sweep = turn.owners->begin_removal({*current, path});
  FilesOfOthers others = turn.owners->reserved({*current});
  others.merge(co_await turn.owners->on_record(sorted({*current})));
  if (!others.empty()) {
    throw FileError(fmt::format("the project “{}” has this file, too, and wouldn't find it under another name",
                                others.begin()->second));
  }
  co_await with_records([=, current = *current, destination = turn.project.destination](ProjectRegistry& records) {
    records.files().note_rename(key, path);
    try {
      move_file(destination, current, path);
    } catch (const std::exception&) {
      records.files().note_rename(key, {});
      throw;
    }
    try {
      records.files().rename(key, path);
    } catch (const storage::DatabaseError&) {
      move_file(destination, path, current);  // or the project would have lost it
      throw;
    }
  });
  services_.events.publish(ITEMS_RENAMED, {{"project_id", project_id}, {"key", key}, {"path", path}});
  co_return path;
}

awaitable<cleanup::Removal> FileChanges::remove_all(const LockedProject& turn, RemovalState state,
                                                    std::function<void(const RemovalState&)> note) {
  const auto read = [project_dir = services_.paths.project_dir(turn.project.id),
                     destination = turn.project.destination] {
    try {
      return all_files(project_dir, destination);
    } catch (const storage::DatabaseError&) {
      warn_of_unreadable(project_dir);
      throw FileError("the project's records can't be read, so nobody knows which files are its own");
    }
  };
  RemovalOrder order = co_await turn.owners->threads().run(read);
  order.state = std::move(state);
  order.note = std::move(note);
  const Paths paths = order.paths;
  const cleanup::Removal removal = co_await remove_files(*turn.owners, std::move(order));
  if (removal.files_kept > 0) {
    co_await pass_on_versions(turn.project, turn.owners->neighbours(), paths);
  }
  co_await services_.pool.run([room = services_.spare_room] { room.reserve(); });
  co_return removal;
}

awaitable<bool> FileChanges::remove_destination(const LockedProject& turn) {
  if (!turn.project.destination_created ||
      std::ranges::any_of(turn.owners->neighbours(), &Neighbour::lies_in_destination)) {
    co_return false;
  }
  const fs::path& destination = turn.project.destination;
  try {
    co_return co_await services_.disks.run(destination,
                                           [destination] { return cleanup::remove_if_empty(destination); });
  } catch (const DiskTimeout&) {  // the files have gone by now, and the project must follow them
    co_return false;
  }
}

awaitable<void> FileChanges::remove_partial(std::string project_id) {
  const fs::path project_dir = services_.paths.project_dir(project_id);
  const auto has_traces = [project_dir] {
    return std::ranges::any_of(entries_of(qv_sdk::commands::state_dir_of(project_dir, "")), [](const fs::path& folder) {
      return !transfer::traces_in(folder).value_or(transfer::Traces()).empty();
    });
  };
  if (!co_await services_.pool.run(has_traces)) {
    co_return;
  }
  const LockedProject turn = co_await lock_project(std::move(project_id));
  const auto find = [project_dir, destination = turn.project.destination] {
    return partial_files(project_dir, destination);
  };
  co_await remove_files(*turn.owners, co_await turn.owners->threads().run(find));
}

awaitable<void> FileChanges::pass_on_versions(Project project, std::vector<Neighbour> neighbours, Paths paths) {
  if (neighbours.empty()) {
    co_return;
  }
  const auto pass_on = [=, core_paths = services_.paths, neighbours = std::move(neighbours)] {
    const auto all = [](const ProjectRegistry& records) { return records.downloaded_paths({}); };
    run::pass_on_versions(core_paths, project, neighbours,
                          paths ? *paths : with_existing_records(core_paths.project_dir(project.id), "", all));
  };
  try {
    co_await services_.disks.run(project.destination, pass_on);
  } catch (const std::exception&) {
    loop::rethrow_cancellation();
    LOG.because(std::current_exception())
        .warning("what project {} has refreshed may stay as it is", quote(project.name));
  }
}

awaitable<FileChanges::LockedProject> FileChanges::lock_project(std::string project_id) {
  const Project project = services_.projects.get(project_id);
  loop::ThreadPool* const threads =
      co_await services_.disks.of(project.destination);  // a turn that hangs there would never end
  co_await services_.projects.follow_links();
  const auto look = [home = services_.projects.disk_of(project), project_id] {
    const auto disk = home.is_away() ? std::nullopt : Disk::of(home.destination(), project_id);
    return home.is_away() ? std::nullopt : disk;  // it may have gone meanwhile
  };
  const auto disk = co_await threads->run(look);
  if (disk) {
    services_.projects.note_mount(project_id, disk->mount);
  }
  auto owners = std::make_unique<Owners>(
      Owners::Services{services_.paths, services_.pool, services_.disks, services_.projects, services_.reservations},
      project, disk.value_or(Disk::unknown()), *threads);
  auto turn = co_await owners->lock_folder();
  co_return LockedProject{std::move(owners), std::move(turn), services_.projects.get(project_id)};
}

}  // namespace qv_core::run
