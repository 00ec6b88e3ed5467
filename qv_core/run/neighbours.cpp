/*
 * Tells which files in a shared folder the neighbours, the other projects that use it, have on
 * record, and passes newer versions on to their records. `NeighbourRecords::find` sends a query to
 * its `Impl` on a pool thread, which reads the databases under a mutex and adds what the traces of
 * transfers reveal. If that leaves doubt, the file on the disk decides. `Impl` keeps databases and
 * leftovers between queries, and drops what may be outdated when the neighbours or the moment
 * change. The free functions keep nothing between calls.
 */
#include "qv_core/run/neighbours.hpp"

#include <fmt/core.h>

#include <algorithm>
#include <functional>
#include <iterator>
#include <map>
#include <mutex>
#include <ranges>
#include <set>
#include <utility>

#include "qv_core/platform/process.hpp"
#include "qv_core/support/folders.hpp"
#include "qv_sdk/commands.hpp"
#include "qv_sdk/platform/file.hpp"
#include "qv_sdk/text/json_writer.hpp"
#include "qv_sdk/text/utf8.hpp"
#include "qv_sdk/transfer/ledger.hpp"

namespace qv_core::run {
namespace {

namespace fs = std::filesystem;
namespace transfer = qv_sdk::transfer;

/// Returns how many databases one run may keep open. Each has three descriptors, and other runs may be in the same
/// folder.
std::size_t max_open_databases() { return platform::descriptor_limit() / 32; }

// `ItemFile::version` holds this compact JSON text, so whatever comes from a trace has to pass
// through here before it is put there.
std::string as_text(const transfer::Version& version) {
  return qv_sdk::text::write_json(version.to_json(), qv_sdk::text::COMPACT);
}

/// What a neighbour's pumps have fetched, and its records don't know yet: a run is still going on, or was killed before
/// it could say so.
struct Leftovers {
  // A multimap, because two keys may have names that fold to the same path. A lookup needs a
  // folded path, too.
  std::multimap<std::string, ItemFile, std::less<>> new_files;  ///< by their paths, folded
  std::map<std::string, ItemFile, std::less<>> newer_versions;  ///< of files on record, by their keys

  /// Returns null if the version on record is the latest.
  const ItemFile* newer_version_of(const ItemFile& file) const {
    const auto found = newer_versions.find(file.key);
    return found == newer_versions.end() ? nullptr : &found->second;
  }
};

// Sorts the written traces by what the records say of their keys. An unknown key becomes a new
// file. A known key with another size becomes a newer version: 100 bytes on record and 120 in the
// trace give an entry with 120. Equal sizes give nothing, even if the versions differ. Traces that
// can't be read count as none.
Leftovers leftovers_in(const fs::path& project_dir, const ProjectRegistry& records, const qv_sdk::NameRules& names) {
  Leftovers leftovers;
  for (const fs::path& state_dir : entries_of(qv_sdk::commands::state_dir_of(project_dir, ""))) {
    for (const auto& [key, trace] : transfer::traces_in(state_dir).value_or(transfer::Traces())) {
      if (!trace.written) {
        continue;  // only begun: a file that has its name is somebody else's
      }
      if (auto on_record = records.file_of(key); !on_record) {
        ItemFile holder{.key = key, .size = trace.size, .url = trace.url, .has_fetched = true};
        if (!trace.replaces) {  // otherwise, the older file may still be there
          holder.version = as_text(trace.version());
        }
        leftovers.new_files.emplace(names.fold(trace.name), std::move(holder));
      } else if (trace.size != on_record->size) {
        // This changes just the copy in memory. The path and the address stay as they are on
        // record, and if several folders have a trace for the key, the first one is kept.
        on_record->size = trace.size;
        on_record->version = as_text(trace.version());
        leftovers.newer_versions.emplace(key, *std::move(on_record));
      }
    }
  }
  return leftovers;
}

/// Returns what `work` makes of a project's records, or a default-constructed result if there are none.
auto read_project(const fs::path& project_dir, const auto& work) {
  const auto read_db = [&](storage::Database& db) { return work(ProjectRegistry(db, "")); };
  // The second way to the records is taken only if the first yields no result. `work` has to suit
  // both.
  const auto found = storage::try_read_project_db(project_dir, read_db);
  return found ? *found : with_existing_records(project_dir, "", work);
}

/// Returns which of these files the neighbour has on record.
FilesOfOthers on_record(const CorePaths& core_paths, const Neighbour& neighbour, const std::vector<std::string>& paths,
                        const qv_sdk::NameRules& names) {
  std::vector<std::string> neighbour_paths;
  for (const std::string& path : paths) {
    // The records hold paths as the neighbour sees them, so each path is translated first. One
    // that has no counterpart there is left out, and if none is left, no database is opened.
    if (auto neighbour_path = neighbour.path_of(path)) {
      neighbour_paths.push_back(*std::move(neighbour_path));
    }
  }
  FilesOfOthers found;
  if (neighbour_paths.empty()) {
    return found;
  }
  const fs::path project_dir = core_paths.project_dir(neighbour.id);
  try {
    const auto find = [&](const ProjectRegistry& records) { return records.paths_on_record(neighbour_paths, names); };
    for (const std::string& path : read_project(project_dir, find)) {
      // Translates back, so that the caller finds its own paths. If that were impossible,
      // `value()` would throw, and the handler below would report the records as unreadable.
      found.emplace(neighbour.path_from(path).value(), neighbour.name);
    }
    return found;
  } catch (const std::exception&) {
    warn_of_unreadable(project_dir);
    // An empty result would mean that the neighbour has none of the files. The caller must be able
    // to tell that from not knowing, hence an exception and not just the warning.
    throw FileError(
        fmt::format("The records of “{0}”, which uses the same folder, can't be read. Try again later, or delete “{0}” "
                    "without its files first.",
                    neighbour.name));
  }
}

}  // namespace

std::vector<std::string> folded(const std::vector<std::string>& paths, const qv_sdk::NameRules& names) {
  std::vector<std::string> folded;
  std::ranges::transform(paths, std::back_inserter(folded), [&](const std::string& path) { return names.fold(path); });
  return folded;
}

awaitable<FilesOfOthers> on_record_among(loop::ThreadPool& pool, CorePaths core_paths,
                                         std::vector<Neighbour> neighbours, Paths paths, qv_sdk::NameRules names) {
  if (neighbours.empty()) {
    co_return FilesOfOthers();
  }
  // The job owns its copies, as it runs on another thread. One neighbour with unreadable records
  // ends the whole search with a FileError.
  co_return co_await pool.run([=, neighbours = std::move(neighbours)] {
    const std::vector<std::string> wanted = folded(*paths, names);
    FilesOfOthers found;
    for (const Neighbour& neighbour : neighbours) {
      found.merge(on_record(core_paths, neighbour, wanted, names));
    }
    return found;
  });
}

// Brings the neighbours' records up to date after this project has got newer files. A neighbour's
// entry is replaced if it has no version, or if its size differs from ours and the disk has ours.
// With 120 bytes here and 100 there, the entry changes if the file now has 120 bytes, and stays if
// it has 100.
void copy_versions_to_neighbours(const CorePaths& core_paths, const Project& project,
                                 const std::vector<Neighbour>& neighbours, const std::vector<std::string>& paths) {
  const qv_sdk::NameRules exact_names;
  // Needs a file whose size is known, as it is dereferenced unchecked. A file that is gone or has
  // another size gives false.
  const auto is_still_there = [&](const ItemFile& file) {
    const auto found = qv_sdk::platform::status_of(project.destination / qv_sdk::text::to_path(file.path));
    return found && std::cmp_equal(found->size, *file.size);
  };
  const auto find_own_files = [&](const ProjectRegistry& records) {
    std::vector<ItemFile> files = records.files_among(paths, exact_names);
    const Leftovers leftovers = leftovers_in(core_paths.project_dir(project.id), records, exact_names);
    for (ItemFile& file : files) {
      // A trace may tell of a version that has since been overwritten or removed, so it replaces
      // the record only if the disk agrees.
      if (const ItemFile* const newer = leftovers.newer_version_of(file); newer != nullptr && is_still_there(*newer)) {
        file = *newer;
      }
    }
    // Without a version, a file was only recognised, perhaps after the person had changed it.
    std::erase_if(files, [](const ItemFile& each) { return !each.version || !each.size; });
    return files;
  };
  const std::vector<ItemFile> own_files = with_existing_records(core_paths.project_dir(project.id), "", find_own_files);
  const std::string unknown_version = as_text(transfer::Version::unknown());  // of a file from another address
  for (const Neighbour& neighbour : neighbours) {
    // The pointers lead into `own_files`, which is const and outlives this map.
    std::map<std::string, const ItemFile*> by_path;
    for (const ItemFile& each : own_files) {
      if (auto path = neighbour.path_of(each.path)) {
        by_path.emplace(*std::move(path), &each);
      }
    }
    const auto shared = by_path | std::views::keys;
    const std::vector<std::string> shared_paths(shared.begin(), shared.end());
    const fs::path project_dir = core_paths.project_dir(neighbour.id);
    try {
      std::vector<ItemFile> neighbour_files = read_project(
          project_dir, [&](const ProjectRegistry& records) { return records.files_among(shared_paths, exact_names); });
      std::erase_if(neighbour_files, [&](const ItemFile& each) {
        // `at` relies on `files_among` returning paths spelled just as they were asked for.
        // Another spelling would throw, and this neighbour would be skipped with a warning.
        const ItemFile& latest = *by_path.at(each.path);
        const bool is_newer = each.size != latest.size && is_still_there(latest);
        return each.version && !is_newer;
      });
      for (ItemFile& each : neighbour_files) {
        const ItemFile& latest = *by_path.at(each.path);
        each.size = latest.size;
        // The same path may have been filled from two addresses. Our version says nothing about
        // the neighbour's address then, so the entry gets the size but an unknown version.
        each.version = each.url == latest.url ? latest.version : unknown_version;
      }
      if (!neighbour_files.empty()) {
        with_existing_records(project_dir, "",
                              [&](ProjectRegistry& records) { records.replace_versions(neighbour_files); });
      }
    } catch (const std::exception&) {
      // Unlike in `on_record`, a failure is no reason to stop: this neighbour keeps its old
      // versions, and the next ones still get theirs.
      warn_of_unreadable(project_dir);
    }
  }
}

// The state behind `NeighbourRecords`, shared with its jobs, so that a job left behind by a
// cancelled task still has it. `find` takes the mutex, and the other methods expect it to be held.
struct NeighbourRecords::Impl {
  Impl(CorePaths its_paths, qv_sdk::NameRules its_names) : paths(std::move(its_paths)), names(std::move(its_names)) {}

  /// Returns what `work` makes of a project's records, or a default-constructed result if there are none. Returns
  /// `std::nullopt` if they can't be read.
  template <class Work>
  auto read_neighbour(const std::string& project_id, const Work& work) {
    using Found = std::invoke_result_t<Work, const ProjectRegistry&>;
    const fs::path project_dir = paths.project_dir(project_id);
    if (unreadable.contains(project_id)) {
      return std::optional<Found>();
    }
    try {
      if (const auto found = open.find(project_id); found != open.end()) {
        // The query that opened this database may have run on another thread of the pool.
        found->second.move_to_this_thread();
        return std::optional(work(ProjectRegistry(found->second, "")));
      }
      if (!has_records(project_dir)) {
        return std::optional(Found());
      }
      // The project may be deleted after the check above; opening its database must not bring its
      // folder back.
      storage::Database db = storage::open_project_db(project_dir, {.create_parents = false});
      // `work` runs before the database is moved into `open`, because the registry refers to `db`
      // where it is now.
      Found found = work(ProjectRegistry(db, ""));
      // With a limit of 1024 descriptors, 32 databases stay open and take 96. Any further one is
      // closed on return and opened anew for the next query.
      if (!is_closed && open.size() < max_open_databases()) {
        db.execute("PRAGMA cache_size = -256");  // in KB: there may be hundreds
        open.emplace(project_id, std::move(db));
      }
      return std::optional(std::move(found));
    } catch (const std::exception&) {
      open.erase(project_id);
      std::error_code unknown;
      // Only a definite answer that the file is gone counts as deleted. If the disk can't tell,
      // `unknown` is set and the project is treated as unreadable.
      if (!fs::exists(project_dir / storage::PROJECT_DB_NAME, unknown) && !unknown) {
        return std::optional(Found());  // the project was deleted meanwhile
      }
      warn_of_unreadable(project_dir);
      unreadable.insert(project_id);
      return std::optional<Found>();
    }
  }

  // What the pool's job hands back to `NeighbourRecords::find`, which settles the two flags by
  // looking at the file itself.
  struct Findings {
    Result result{};
    bool is_uncertain = false;  ///< the records of a neighbour that may have the path can't be read
    bool has_landed = false;    ///< a live run has fetched the file, and may still drop it
  };

  // Expects `query.path` to be folded already, since it is compared with folded paths. The lock is
  // held to the end, so queries run one after another.
  Findings find(const Query& query) {
    const std::lock_guard lock(mutex);
    // Computed ahead of the condition below, so that `||` can't skip either exchange.
    // `forget_outdated` also needs the new neighbours in place.
    const bool have_changed = std::exchange(neighbours, query.neighbours) != query.neighbours;
    if (std::exchange(moment, query.moment) != query.moment || have_changed) {
      forget_outdated();
    }
    std::vector<ItemFile> holders = query.holders;
    std::optional<ItemFile> elsewhere;
    bool is_uncertain = false;
    for (const Neighbour& neighbour : *neighbours) {
      const auto path = neighbour.path_of(query.path);
      if (!path) {
        continue;
      }
      auto found = read_neighbour(neighbour.id, [&](const ProjectRegistry& records) {
        return std::pair(records.files_at(*path, names), records.file_of(query.key));
      });
      if (!found) {
        is_uncertain = true;
        continue;
      }
      auto& [there, same_key] = *found;
      for (ItemFile& holder : there) {
        // Both versions become holders, as either may be the one on the disk.
        if (const ItemFile* const newer = leftovers_of(neighbour.id).newer_version_of(holder)) {
          holders.push_back(*newer);
        }
        holders.push_back(std::move(holder));
      }
      const auto other = same_key ? neighbour.path_from(same_key->path) : std::nullopt;
      // The same key under another path. The first find stays unless a later one has the query's
      // address: of neighbours with a different, the same and a different address, the second
      // wins.
      if (other && names.fold(*other) != query.path && (!elsewhere || same_key->url == query.url)) {
        elsewhere = std::move(same_key);
        elsewhere->path = *other;
      }
    }
    bool has_landed = false;
    // Traces of files that aren't on record matter only if nobody else claims a file that exists.
    // Those of a live run merely set `has_landed`, while those of a run that has ended name a
    // holder.
    if (holders.empty() && query.is_there) {
      for (const Neighbour& neighbour : *neighbours) {
        if (const auto path = neighbour.path_of(query.path)) {
          const auto [first, last] = leftovers_of(neighbour.id).new_files.equal_range(*path);
          if (query.live_runs.contains(neighbour.id)) {
            has_landed = has_landed || first != last;
          } else {
            std::transform(first, last, std::back_inserter(holders), [](const auto& entry) { return entry.second; });
          }
        }
      }
    }
    return {{std::move(holders), std::move(elsewhere)}, is_uncertain, has_landed};
  }

  // Reads the traces once and keeps them until `forget_outdated`. Unreadable records give empty
  // leftovers. The reference stays valid while other projects are added, as a map doesn't move its
  // entries.
  const Leftovers& leftovers_of(const std::string& project_id) {
    auto found = leftovers.find(project_id);
    if (found == leftovers.end()) {
      const auto read = [&](const auto& records) {
        return leftovers_in(paths.project_dir(project_id), records, names);
      };
      found = leftovers.emplace(project_id, read_neighbour(project_id, read).value_or(Leftovers())).first;
    }
    return found->second;
  }

  /// Forgets what may be out of date when the neighbours have changed, or a run has begun or ended: a project may have
  /// been deleted, or a run killed.
  void forget_outdated() {
    // Databases of projects that are still neighbours stay open, as they show new records anyway;
    // traces were read just once and have to be read again.
    leftovers.clear();
    std::erase_if(open, [&](const auto& entry) {
      return std::ranges::find(*neighbours, entry.first, &Neighbour::id) == neighbours->end();
    });
  }

  const CorePaths paths;
  const qv_sdk::NameRules names;
  std::mutex mutex;
  Neighbours neighbours;
  FileReservations::Moment moment = 0;  ///< when `leftovers` were read
  bool is_closed = false;               ///< a query that a cancelled task has left behind may come later

  // By the ids of their projects.
  std::map<std::string, storage::Database> open;
  std::map<std::string, Leftovers> leftovers;
  // Nothing is ever removed from here, so one failure keeps a project uncertain for as long as
  // this object lives.
  std::set<std::string> unreadable;
};

NeighbourRecords::NeighbourRecords(loop::ThreadPool& pool, loop::ThreadPool& threads, CorePaths paths,
                                   fs::path destination, qv_sdk::NameRules names)
    : pool_(pool),
      threads_(threads),
      destination_(std::move(destination)),
      impl_(std::make_shared<Impl>(std::move(paths), std::move(names))) {}

awaitable<NeighbourRecords::Result> NeighbourRecords::find(Query query) {
  constexpr std::chrono::seconds MAX_TIMESTAMP_STEP(2);  // the step in which a disk keeps times
  constexpr std::chrono::seconds A_MOMENT(10);
  auto [result, is_uncertain, has_landed] = co_await pool_.run([impl = impl_, query] { return impl->find(query); });
  // The disk is asked only if the file exists and either some records were unreadable or a
  // neighbour's run is live.
  if (!query.is_there || (!is_uncertain && query.live_runs.empty())) {
    co_return result;
  }
  const fs::path path = destination_ / qv_sdk::text::to_path(query.path);
  const auto file = co_await threads_.run([path] { return qv_sdk::platform::status_of(path); });
  if (!file) {
    co_return result;
  }
  if (is_uncertain) {
    // An empty holder stands for an unknown owner. Without it, the path would look as if it
    // belonged to nobody.
    if (result.holders.empty()) {
      result.holders.emplace_back();
    }
    co_return result;
  }
  const bool is_known = std::ranges::any_of(
      result.holders, [&](const ItemFile& holder) { return holder.size && std::cmp_equal(*holder.size, file->size); });
  // A run that began at 12:00:01.5 may write a file at 12:00:01.9 that a coarse disk dates
  // 12:00:00. With two seconds of tolerance, the bound is 11:59:59.5, and the file still counts as
  // changed.
  const bool has_changed = std::ranges::any_of(
      query.live_runs | std::views::values, [&](Time since) { return file->modified >= since - MAX_TIMESTAMP_STEP; });
  // New means that no holder has the file's present size on record, and that a live run has
  // fetched it or it has changed since such a run began.
  result.is_new = !is_known && (has_landed || has_changed);
  result.is_recent = has_landed || file->modified >= std::chrono::system_clock::now() - A_MOMENT;
  co_return result;
}

// Waits for a query that holds the mutex. The flag makes later queries close their databases at
// once, so none stays open after this.
awaitable<void> NeighbourRecords::close() {
  return pool_.run([impl = impl_] {
    const std::lock_guard lock(impl->mutex);
    impl->is_closed = true;
    impl->open.clear();
  });
}

}  // namespace qv_core::run
