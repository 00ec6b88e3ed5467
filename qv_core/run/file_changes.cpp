/*
 * Marks, discards, renames and deletes the files of a project, and keeps the disk, the records and
 * the neighbouring projects in agreement. Deleting and renaming happen under a ProjectLock and in
 * the threads that its owners name for the destination's disk; marks only touch the records and do
 * without it. What to delete comes from two sources, the records and the traces that pumps leave
 * in their state folders, and both give paths from the destination. Events are published once the
 * records have been written.
 */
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

// PARTIAL takes a leftover only if its name is the `part` of its trace. ALL also takes those with
// another name.
enum class Leftovers { ALL, PARTIAL };

/// Returns what a plug-in's pumps have left on the disk and the records don't have: paths from the destination, by the
/// keys of the files. Returns `std::nullopt` if the plug-in has never had a pump.
std::optional<std::map<std::string, std::string, std::less<>>> leftovers_in(const fs::path& state_dir,
                                                                            const ProjectRegistry& records,
                                                                            const fs::path& destination,
                                                                            Leftovers kind) {
  // No traces at all and an empty set of them are different answers: the second gives an empty
  // map, which still tells callers that the plug-in has had a pump.
  const auto traces = transfer::traces_in(state_dir);
  if (!traces) {
    return std::nullopt;
  }
  std::map<std::string, std::string, std::less<>> paths;
  for (const auto& [key, trace] : *traces) {
    // A key on record isn't enough to skip a trace: with `replaces`, the file on record is the one
    // to be replaced, and the new one may still be unfinished.
    if (records.has_file(key) && !trace.replaces) {
      continue;  // it has landed, and a browser may use its partial file's name by now
    }
    if (auto name = try_leftover_of(destination, key, trace); name && (kind == Leftovers::ALL || name == trace.part)) {
      paths.emplace(key, *std::move(name));
    }
  }
  return paths;
}

// Takes two paths from the destination, but only renames within a folder: of `a/new.jpg`, just
// `new.jpg` is passed on. Throws FileError if a path leads out of the destination, if no file is
// at the old one, or if the renaming fails.
void move_file(const fs::path& destination, const std::string& old_path, const std::string& new_path) {
  const fs::path root = qv_sdk::platform::real_path(destination);
  const auto from = cleanup::inside(root, old_path);
  const auto to = cleanup::inside(root, new_path);
  if (!from || !to) {
    LOG.warning("refusing to rename outside the destination: {} → {}", quote(old_path), quote(new_path));
    throw FileError(NAME_TAKEN);
  }
  // symlink_status doesn't follow links, so a link to a folder counts as a file and can be
  // renamed. If both paths are the same, nothing is moved and that is no error.
  if (!cleanup::is_there(*from) || fs::is_directory(fs::symlink_status(*from)) ||  // somebody's folder may stand there
      (*from != *to && !cleanup::rename_file(*from, to->filename()))) {
    throw FileError(NAME_TAKEN);
  }
}

/// Returns how many bytes the log of a project's database may need when so many files are discarded: each row may be on
/// a page of its own, and so may its place in each index.
std::int64_t space_for_discarding(std::size_t files, const fs::path& project_db) {
  // Ten files may need 10 * 6 * 4096 = 245,760 bytes. A hundred thousand would come to about 2.4
  // GB, so the size of the database is the limit: if that is 50 MB, 50 MB are added. file_size
  // throws if there is no database, so call this only for a project with records.
  const auto scattered = static_cast<std::int64_t>(files) * 6 * 4096;
  return storage::ReservedSpace::CHANGE_SIZE +
         std::min(scattered, static_cast<std::int64_t>(fs::file_size(project_db)));
}

// The order matters to `discard`, which searches such a list by halves. The list is shared and
// constant, so tasks in other threads can hold it without copying it. Without an argument it is
// empty but not null, since null means all files to copy_versions_to_neighbours.
Paths sorted(std::vector<std::string> paths = {}) {
  std::ranges::sort(paths);
  return std::make_shared<const std::vector<std::string>>(std::move(paths));
}

/// What some items have on the disk.
struct FilesOnDisk {
  Paths paths = sorted();
  std::vector<std::string> keys_with_traces{};  ///< files that a pump has left traces of
};

/// Without a `state_dir`, leaves out partial files.
FilesOnDisk files_of(ProjectRegistry& records, const std::vector<std::string>& keys, const fs::path& destination,
                     const std::optional<fs::path>& state_dir) {
  // One key can yield two paths: the file that has landed, and the unfinished one that is to
  // replace it.
  std::vector<std::string> paths = records.files().paths_of(keys);
  std::vector<std::string> keys_with_traces;
  if (const auto leftovers =
          state_dir ? leftovers_in(*state_dir, records, destination, Leftovers::ALL) : std::nullopt) {
    for (const std::string& key : keys) {
      if (const auto leftover = leftovers->find(key); leftover != leftovers->end()) {
        paths.push_back(leftover->second);
        keys_with_traces.push_back(key);
      }
    }
  }
  return {sorted(std::move(paths)), std::move(keys_with_traces)};
}

/// What the pumps of all plug-ins that a project has had have left.
struct PumpLeftovers {
  std::vector<std::string> paths{};
  std::vector<std::string> plugins{};  ///< that have had a pump
};

PumpLeftovers pump_leftovers(const fs::path& project_dir, const ProjectRegistry& records, const fs::path& destination,
                             Leftovers kind) {
  PumpLeftovers found;
  // Each entry is the state folder of one plug-in, and its name serves as the plug-in's id.
  for (const fs::path& state_dir : entries_of(qv_sdk::commands::state_dir_of(project_dir, ""))) {
    // This tests the optional and not the map, so a plug-in whose pump has left nothing is listed
    // in `plugins` too.
    if (const auto leftovers = leftovers_in(state_dir, records, destination, kind)) {
      found.plugins.push_back(state_dir.filename().string());
      std::ranges::copy(*leftovers | std::views::values, std::back_inserter(found.paths));
    }
  }
  return found;
}

/// Returns all that a project's plug-ins have fetched and begun. What was there before them stays.
RemovalPlan all_files(const fs::path& project_dir, const fs::path& destination) {
  // The records know what has landed and the traces know what was begun, so both are needed. What
  // the records only recognise is handed over as paths to keep.
  return with_existing_records(project_dir, "", [&](const ProjectRegistry& records) {
    auto [leftovers, plugins] = pump_leftovers(project_dir, records, destination, Leftovers::ALL);
    std::vector<std::string> paths = records.downloaded_paths(plugins);
    std::ranges::move(leftovers, std::back_inserter(paths));
    return RemovalPlan{.paths = sorted(std::move(paths)), .paths_to_keep = records.recognised_paths()};
  });
}

/// Returns the partial files of a project's pumps. Another plug-in may continue its own without what the core keeps.
RemovalPlan partial_files(const fs::path& project_dir, const fs::path& destination) {
  // The records are read only to tell unfinished files from those that have landed.
  return with_existing_records(project_dir, "", [&](const ProjectRegistry& records) {
    return RemovalPlan{.paths = sorted(pump_leftovers(project_dir, records, destination, Leftovers::PARTIAL).paths)};
  });
}

}  // namespace

// Marks by key don't wait for a request that marks everything. They are written at once, and also
// queued with each such request for the project that is still alive, even one that waits for its
// turn. If all files are being marked as seen and `k` is then marked as unseen, `k` is written now
// and again after the large change, and ends up unseen.
awaitable<std::int64_t> FileChanges::mark(std::string project_id, Keys keys, Marks marks) {
  if (!keys) {
    co_return co_await mark_all(std::move(project_id), marks);
  }
  for (const std::weak_ptr<MarkAllRequest>& each : mark_all_requests_) {
    if (const auto request = each.lock(); request && request->project_id == project_id) {
      request->later.emplace_back(keys, marks);
    }
  }
  co_return co_await write_marks(std::move(project_id), std::move(keys), marks);
}

/// This may write to a file that was marked by its key after this had begun, and would undo that. So what was marked
/// meanwhile is written once more, and the interfaces hear of it once more too.
awaitable<std::int64_t> FileChanges::mark_all(std::string project_id, Marks marks) {
  // This is the only lasting owner of the request. The list has weak pointers, so a request drops
  // out however this task ends, and the next call sweeps up its entry.
  const auto request = std::make_shared<MarkAllRequest>(project_id);
  std::erase_if(mark_all_requests_, [](const auto& each) { return each.expired(); });
  mark_all_requests_.push_back(request);
  qv_sdk::Claims<>::Claim lock;
  // The request is listed before this wait, so that marks made during the wait are queued as well.
  // try_claim gives null while another request for the project has the claim; its release notifies
  // the condition, and the claim is tried again.
  co_await locks_changed_.wait([&] { return (lock = marking_locks_.try_claim(project_id)) != nullptr; });
  const std::int64_t marked = co_await write_marks(project_id, nullptr, marks);
  while (!request->later.empty()) {  // more may come meanwhile
    // This copies the pair, because the entry is removed before the wait below, during which the
    // queue may grow.
    const auto [keys, later] = request->later.front();
    request->later.pop_front();
    // The result is dropped: the call that queued these marks has reported their number itself.
    co_await write_marks(project_id, keys, later);
  }
  co_return marked;
}

// Writes marks for these keys, or for everything if `keys` is null, and publishes one event. The
// project is looked up before the work goes to the pool, so an unknown one throws before anything
// is written. The event is built in the pool too, which keeps the conversion of a long list of
// keys off the loop.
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
  // For everything, this is the number of all files of the plug-in and not of those that changed.
  // So the event is left out only if there was no file to mark.
  if (marked > 0) {
    services_.events.publish(ITEMS_MARKED, std::move(event));
  }
  co_return marked;
}

// Works in two passes. The first reads the paths and deletes what lies there; then the records are
// changed, which reads the paths once more, and the second pass deletes what has landed in
// between.
awaitable<FileChanges::DiscardResult> FileChanges::discard(std::string project_id, Keys keys) {
  const ProjectLock lock = co_await lock_project(project_id);
  loop::ThreadPool& threads = lock.owners->threads();
  const auto plugin_id = lock.project.plugin_id;
  const fs::path project_dir = services_.paths.project_dir(project_id);
  std::optional<fs::path> state_dir;
  if (plugin_id &&
      !services_.runs.is_running(project_id)) {  // a live pump holds its partial files, and knows them best
    state_dir = qv_sdk::commands::state_dir_of(project_dir, *plugin_id);
  }
  const auto find = [=, destination = lock.project.destination, space = services_.reserved_space,
                     core_db = services_.paths.install_dir / storage::CORE_DB_NAME](ProjectRegistry& records) {
    const fs::path project_db = project_dir / storage::PROJECT_DB_NAME;
    // Space for both databases is claimed before the first file goes. If that fails, the exception
    // leaves the disk and the records as they were.
    space.claim(core_db);
    space.claim(project_db, space_for_discarding(keys->size(), project_db));
    return files_of(records, *keys, destination, state_dir);
  };
  const FilesOnDisk found = co_await threads.run([=] { return with_existing_records(project_dir, plugin_id, find); });
  DiscardResult result{.removal = co_await remove_files(*lock.owners, {.paths = found.paths})};
  // Files that stay may belong to a neighbour, too. The versions are passed on before
  // put_on_record, which clears these paths in the records.
  if (result.removal.files_kept > 0) {
    co_await copy_versions_to_neighbours(lock.project, lock.owners->neighbours(), found.paths);
  }

  // The records come last: if the core ends meanwhile, the person finds what is left in the list, and can go on.
  co_await services_.thumbs.discard(project_dir, keys);
  const bool wants_cover = co_await services_.covers.discard(project_dir, keys);
  const auto put_on_record = [&]() -> awaitable<std::optional<Holdings>> {
    const auto discard = [=](ProjectRegistry& records) { return records.files().discard(*keys); };
    auto [items, newer_paths] =
        co_await threads.run([=] { return with_existing_records(project_dir, plugin_id, discard); });
    result.items = items;
    // If the first pass had `a.jpg` and the records now name `a.jpg` and `b.jpg`, only `b.jpg` is
    // left to remove. Otherwise `a.jpg` would be handled and counted twice.
    std::erase_if(newer_paths, [&](const auto& path) { return std::ranges::binary_search(*found.paths, path); });
    result.removal +=
        co_await remove_files(*lock.owners, {.paths = sorted(std::move(newer_paths))});  // landed meanwhile
    // Made only after the second removal, since it copies `result` and the journal is to have the
    // sum of both passes.
    const auto write_result = [=, result = result,
                               keys_with_traces = found.keys_with_traces](ProjectRegistry& records) {
      records.journal().write("items.discarded",
                              {{"count", result.items}, {"files_removed", result.removal.files_removed}}, "core");
      // Keys get into this list only if there is a `state_dir`, so it can be dereferenced here.
      if (!keys_with_traces.empty()) {
        transfer::remove_traces_in(*state_dir, keys_with_traces);  // a browser may be the next to use such a name
      }
      // The optional tells a project without records, which has nothing to report, from one that
      // holds zero files.
      return std::optional(records.holdings());
    };
    co_return co_await threads.run([=, space = services_.reserved_space] {
      const auto holdings = with_existing_records(project_dir, plugin_id, write_result);
      space.reserve();  // only now, since the records' log needed some of the space that the files have left
      return holdings;
    });
  };
  // Lists take their totals from the counts, which no longer fit once rows change state. They are
  // dropped before the change and made anew after it, whether it succeeds or throws.
  services_.runs.invalidate_counts(project_id);
  const auto recount = [&] { return services_.runs.recount(project_id); };
  const auto holdings = co_await loop::finally(put_on_record(), recount);  // a failure may have written some

  const Project project = services_.projects.get(project_id);  // throws if the project is gone: nobody is told then
  if (holdings) {
    services_.runs.note_files(project_id, *holdings);
  }
  // The new cover is chosen after the records have changed, when the discarded files have no path
  // there any more.
  if (wants_cover) {
    services_.projects.publish_change(project_id, "updated");
    services_.runs.renew_cover(project);
  }
  // With 100 keys the event names them, with 101 it doesn't. What counts is how many keys were
  // asked for, not how many files were found.
  if (result.items > 0) {
    services_.events.publish(ITEMS_GONE, {{"project_id", project_id},
                                          {"count", result.items},
                                          {"keys", keys->size() > GONE_KEYS_CAP ? Json() : Json(array_of(*keys))}});
  }
  co_return result;
}

// The new path is noted in the records before the file moves, and becomes the file's path after
// that. If the core ends in between, the records have both names.
awaitable<std::string> FileChanges::rename(std::string project_id, std::string key, std::string name) {
  const ProjectLock lock = co_await lock_project(project_id);
  const auto with_records = [&](auto work) {
    return lock.owners->threads().run([work = std::move(work), plugin_id = lock.project.plugin_id,
                                       project_dir = services_.paths.project_dir(project_id)] {
      return with_existing_records(project_dir, plugin_id, work);
    });
  };
  const std::optional<std::string> current =
      co_await with_records([key](ProjectRegistry& records) { return records.files().path_of(key); });
  // Covers an unknown key, a file without a path and an empty path alike.
  if (current.value_or("").empty()) {
    throw FileError(NO_FILE);
  }
  // Of `a/b/old.jpg`, the 7 characters after the last slash are cut off, and `new.jpg` is
  // appended: `a/b/new.jpg`.
  const std::string path = current->substr(0, current->size() - after_last(*current, "/").size()) + name;
  // Taken for both names before other owners are looked for, and held until the end. The other way
  // round, somebody could lay claim to a name between the check and the move.
  const FileReservations::RemovalGuard guard = lock.owners->begin_removal({*current, path});
  // Other projects can have the file in two ways, as a reservation or in their records, so both
  // are asked.
  FilesOfOthers others = lock.owners->reserved({*current});
  others.merge(co_await lock.owners->on_record(sorted({*current})));
  if (!others.empty()) {
    throw FileError(fmt::format("the project “{}” has this file, too, and wouldn't find it under another name",
                                others.begin()->second));
  }
  co_await with_records([=, current = *current, destination = lock.project.destination](ProjectRegistry& records) {
    records.files().note_rename(key, path);
    try {
      move_file(destination, current, path);
    } catch (const std::exception&) {
      // Nothing has moved, so the note is withdrawn and the records are as before.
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

awaitable<cleanup::Removal> FileChanges::remove_all(const ProjectLock& lock, RemovalState state,
                                                    std::function<void(const RemovalState&)> on_progress) {
  const auto read = [project_dir = services_.paths.project_dir(lock.project.id),
                     destination = lock.project.destination] {
    try {
      return all_files(project_dir, destination);
    } catch (const storage::DatabaseError&) {
      // Without the records, the files of the project can't be told from others. This throws
      // before the first file is deleted.
      warn_of_unreadable(project_dir);
      throw FileError("the project's records can't be read, so nobody knows which files are its own");
    }
  };
  RemovalPlan plan = co_await lock.owners->threads().run(read);
  plan.state = std::move(state);
  plan.on_progress = std::move(on_progress);
  // Keeps the list alive for the neighbours, as the plan itself is moved away below.
  const Paths paths = plan.paths;
  const cleanup::Removal removal = co_await remove_files(*lock.owners, std::move(plan));
  if (removal.files_kept > 0) {
    co_await copy_versions_to_neighbours(lock.project, lock.owners->neighbours(), paths);
  }
  // Only now, when the deletion has made room for it.
  co_await services_.pool.run([space = services_.reserved_space] { space.reserve(); });
  co_return removal;
}

awaitable<bool> FileChanges::remove_destination(const ProjectLock& lock) {
  if (!lock.project.destination_created ||
      std::ranges::any_of(lock.owners->neighbours(), &Neighbour::lies_in_destination)) {
    co_return false;
  }
  const fs::path& destination = lock.project.destination;
  try {
    // The task has its own copy of the path, since it may still be stuck on the disk when the
    // caller has given up and released the lock.
    co_return co_await services_.disks.run(destination,
                                           [destination] { return cleanup::remove_if_empty(destination); });
  } catch (const DiskTimeout&) {  // the files have gone by now, and the project must follow them
    co_return false;
  }
}

awaitable<void> FileChanges::remove_partial_files(std::string project_id) {
  const fs::path project_dir = services_.paths.project_dir(project_id);
  // Looks for traces before locking, because the lock needs the destination's disk to answer. A
  // project without traces is done without that.
  const auto has_traces = [project_dir] {
    return std::ranges::any_of(entries_of(qv_sdk::commands::state_dir_of(project_dir, "")), [](const fs::path& folder) {
      return !transfer::traces_in(folder).value_or(transfer::Traces()).empty();
    });
  };
  if (!co_await services_.pool.run(has_traces)) {
    co_return;
  }
  const ProjectLock lock = co_await lock_project(std::move(project_id));
  const auto find = [project_dir, destination = lock.project.destination] {
    return partial_files(project_dir, destination);
  };
  co_await remove_files(*lock.owners, co_await lock.owners->threads().run(find));
}

awaitable<void> FileChanges::copy_versions_to_neighbours(Project project, std::vector<Neighbour> neighbours,
                                                         Paths paths) {
  if (neighbours.empty()) {
    co_return;
  }
  // `run::` is needed: the method of the same name would hide the function. The records are read
  // only if no paths were given.
  const auto pass_on = [=, core_paths = services_.paths, neighbours = std::move(neighbours)] {
    const auto all = [](const ProjectRegistry& records) { return records.downloaded_paths({}); };
    run::copy_versions_to_neighbours(
        core_paths, project, neighbours,
        paths ? *paths : with_existing_records(core_paths.project_dir(project.id), "", all));
  };
  try {
    co_await services_.disks.run(project.destination, pass_on);
  } catch (const std::exception&) {
    // The handler catches a cancellation too, which has to go on to the caller. This comes first,
    // or a cancelled task would log a warning and carry on.
    loop::rethrow_cancellation();
    LOG.because(std::current_exception())
        .warning("what project {} has refreshed may stay as it is", quote(project.name));
  }
}

awaitable<FileChanges::ProjectLock> FileChanges::lock_project(std::string project_id) {
  const Project project = services_.projects.get(project_id);
  loop::ThreadPool* const threads =
      co_await services_.disks.threads_for(project.destination);  // a lock that hangs there would never be released
  co_await services_.projects.follow_links();
  // A disk counts only if it is there both before and after it is examined. Otherwise, what was
  // found might be the folder beneath a mount that has just gone, and would be noted as the
  // project's mount.
  const auto look = [destination_disk = services_.projects.disk_of(project), project_id] {
    const auto disk = destination_disk.is_away() ? std::nullopt : Disk::of(destination_disk.destination(), project_id);
    return destination_disk.is_away() ? std::nullopt : disk;  // it may have gone meanwhile
  };
  const auto disk = co_await threads->run(look);
  if (disk) {
    services_.projects.note_mount(project_id, disk->mount);
  }
  // A project whose disk is away can be locked too, with an unknown disk.
  auto owners = std::make_unique<Owners>(
      Owners::Services{services_.paths, services_.pool, services_.disks, services_.projects, services_.reservations},
      project, disk.value_or(Disk::unknown()), *threads);
  auto folder_lock = co_await owners->lock_folder();
  // The project is read again, since it may have been changed or deleted during the wait for the
  // lock. If it is gone, this throws, and the lock is released on the way out.
  co_return ProjectLock{std::move(owners), std::move(folder_lock), services_.projects.get(project_id)};
}

}  // namespace qv_core::run
