#pragma once

#include <chrono>
#include <cstdint>
#include <exception>
#include <filesystem>
#include <functional>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "qv_core/run/counts.hpp"
#include "qv_core/run/file_list.hpp"
#include "qv_core/run/groups.hpp"
#include "qv_core/run/journal.hpp"
#include "qv_core/run/thumb_records.hpp"
#include "qv_core/storage/project_db.hpp"
#include "qv_sdk/paths.hpp"

namespace qv_core::run {

struct FoundFile {
  std::int64_t size = 0;
  std::chrono::sys_time<std::chrono::milliseconds> modified{};
};

/// The files that exist on the disk, by their paths from the destination.
using FoundFiles = std::unordered_map<std::string, FoundFile>;

/// Looks on the disk for the files that a worker's records name. To be called before the records are written: a disk
/// that has to wake up would otherwise keep everybody else from writing to the project's database.
///
/// `mount` is what `qv_sdk::platform::mount_of` has returned when the run began. Throws RunError if files are named,
/// and that disk has gone: they may lie on another one.
FoundFiles find_files_of(std::span<const qv_sdk::text::JsonArray> frames, const std::filesystem::path& destination,
                         const std::filesystem::path& mount);

struct LandedFile {
  std::string key;
  std::string path;
  std::int64_t size;
};

/// The counts of a project's items. They are updated with each record that is written, since counting a million rows
/// takes too long.
struct CountsSnapshot {
  Counts counts{};
  std::int64_t latest_landed = 0;
  std::uint64_t number = 0;  ///< higher than that of every earlier count: results of the pool overtake each other
};

/// What a run has to know of a batch of records, beside what the project's database keeps.
struct Applied {
  std::optional<qv_sdk::text::JsonObject> outcome{};  ///< this and `resumable`: the last of the batch, if it has any
  std::optional<bool> resumable{};
  std::vector<LandedFile> landed{};     ///< those files that were found on the disk
  std::vector<std::string> ended{};     ///< the keys of files that are on record by now, or will not arrive
  std::vector<std::string> unwanted{};  ///< paths of files that have landed though the person had thrown them away
  CountsSnapshot snapshot{};            ///< after the batch
};

struct ApplyResult {
  std::vector<Applied> frames{};
  std::exception_ptr failure{};  ///< why the next frame wasn't written, nor any after it
};

/// Which items a worker asks for. An empty list or cursor doesn't restrict them.
struct ItemQuery {
  std::vector<std::string> states{};
  std::vector<std::string> keys{};
  std::vector<std::string> paths{};
  std::string cursor{};
  std::int64_t limit = 500;
  bool wants_versions = false;
};

/// An item that has a file on record.
struct ItemFile {
  std::string key{};
  std::string path{};
  std::optional<std::int64_t> size{};
  std::optional<std::string> url{};
  bool is_ours = false;                  ///< it belongs to the plug-in that asks
  bool has_fetched = false;              ///< otherwise it has recognised a file that was there
  std::optional<std::string> version{};  ///< as JSON: what the site has said of the file as it was on record
};

struct Holdings {
  std::int64_t files = 0;
  std::int64_t bytes = 0;
  std::uint64_t number = 0;  ///< as in `CountsSnapshot`
};

/// The records of one project in its database, as one plug-in sees them. Items that other plug-ins have left there are
/// neither counted nor shown, but a key names the same file for all plug-ins.
///
/// Every call may block on the disk, and some read every row, so make them in the pool. One thread may use this object
/// at a time. The counts include what this object writes itself: they are wrong once somebody else has changed an
/// item's state, until `recount` is called.
class ProjectRegistry {
 public:
  /// Only `reconcile` needs the `destination`, and only `apply` the time at which the worker's run began.
  ProjectRegistry(storage::Database& project_db, std::string plugin_id, std::filesystem::path destination = {},
                  std::string run_began = "")
      : db_(project_db),
        plugin_id_(std::move(plugin_id)),
        destination_(std::move(destination)),
        run_began_(std::move(run_began)),
        files_(project_db, plugin_id_),
        thumbs_(project_db, plugin_id_),
        journal_(project_db) {}

  FileList& files() { return files_; }
  ThumbRecords& thumbs() { return thumbs_; }
  Journal& journal() { return journal_; }

  // What a worker says.

  /// Writes the records of these frames in one commit, or frame by frame if that fails. Each frame is written whole or
  /// not at all. A record may come twice. A file that was written anew since it landed lands again, and keeps its
  /// number. What the person has thrown away since the run began stays so. A record that makes no sense by itself is
  /// skipped with a warning. Whatever else fails is returned as `ApplyResult::failure`.
  ApplyResult apply(std::span<const qv_sdk::text::JsonArray> frames, const FoundFiles& found);

  /// Cancels those of the items that haven't ended. What the person has thrown away can be cancelled, too, and is
  /// fetched again if a plug-in asks for it. Returns an object with "cancelled", "already_finished" or "unknown" for
  /// each key.
  qv_sdk::text::JsonObject cancel(std::span<const std::string> keys);

  // What a worker asks. Results are in the order of the keys. A full page has a "cursor" to ask for the next page with.
  // On any other page, "cursor" is null.

  /// Returns "items", each with "key", "state", "path" and "size". If wanted, they also have a "version", what the
  /// worker's record has said of the server's file when it landed, or null, and the "url" that it came from.
  qv_sdk::text::JsonObject query(const ItemQuery& query) const;

  /// Returns the "keys" of files that aren't to be fetched, because they are there or because the person threw them
  /// away.
  qv_sdk::text::JsonObject skip_list(std::string cursor = "", std::int64_t limit = 1000) const;

  std::optional<std::string> address_of(std::string_view key) const;

  // Counting. Only the first call has to count rows.

  const CountsSnapshot& snapshot();
  const Counts& counts() { return snapshot().counts; }
  std::int64_t latest_landed() { return snapshot().latest_landed; }

  /// Counts the rows again. To be called after somebody else has changed the states of items.
  const CountsSnapshot& recount();

  bool has_items() const;

  // These cover the whole project, whichever plug-ins it has had.

  /// Returns whether a path is on record for the item's file.
  bool has_file(std::string_view key) const;

  bool is_discarded(std::string_view key) const;

  /// Returns the item's file, or `std::nullopt` if none is on record.
  std::optional<ItemFile> file_of(std::string_view key) const;

  /// Puts on record which versions these files have now. They must have their keys, sizes and versions.
  void replace_versions(const std::vector<ItemFile>& files);

  /// Returns how many items have a file or a partial file on record.
  std::int64_t downloaded_count() const;

  // These take and return paths that are folded by the rules of their disk. The first call on one that ignores case
  // makes an index, which takes a second for a million items.

  /// Returns the files of the items that have this path on record.
  std::vector<ItemFile> files_at(std::string_view path, const qv_sdk::NameRules& names) const;

  /// Does the same for several paths.
  std::vector<ItemFile> files_among(std::span<const std::string> paths, const qv_sdk::NameRules& names) const;

  /// Returns those of the paths that any item has on record.
  std::vector<std::string> paths_on_record(std::span<const std::string> paths, const qv_sdk::NameRules& names) const;

  /// Returns the paths of all files and partial files, from the destination. Leaves out the partial files of
  /// `plugins_with_records`: the database may name one that was only planned, while these plug-ins keep exact records
  /// of their own.
  std::vector<std::string> downloaded_paths(std::span<const std::string> plugins_with_records) const;

  /// Returns the paths of files that were there before the project, which has recognised them instead of fetching them.
  std::vector<std::string> recognised_paths() const;

  /// Counts the files on record and their bytes. Reads every row.
  Holdings holdings() const;

  // Before and after a run.

  struct ReconcileResult {
    std::int64_t stranded = 0;   ///< items that were in flight, though no worker fetches them any more
    std::int64_t forgotten = 0;  ///< partial files that were on record, but not on the disk
  };

  /// Makes the records agree with the disk. Otherwise the next run would wait for a transfer that nobody makes, or ask
  /// for the rest of a file that isn't there. Removes nothing from the disk, but renames files that have lost their
  /// final names in a power cut.
  ReconcileResult reconcile();

  // These two return how many items they have changed.

  /// Makes the items in flight pending, so that the next run goes on with them.
  std::int64_t release_in_flight();

  /// Marks items that are pending or in flight as failed. To be called after a run that has completed: nobody will
  /// fetch them any more.
  std::int64_t give_up_on_unresolved();

  /// Calls the function of that name in `groups.hpp`.
  void warn_of_missing_groups(std::string_view run_id) { run::warn_of_missing_groups(db_, run_id); }

 private:
  struct KnownItem;  ///< an item's row, as far as its next state depends on it

  std::optional<KnownItem> find(std::string_view key) const;
  Applied apply_frame(const qv_sdk::text::JsonArray& records, const FoundFiles& found);
  void apply_record(const qv_sdk::text::Json& record, const FoundFiles& found, Applied& applied);
  void apply_item(const qv_sdk::text::JsonObject& record, const FoundFiles& found, Applied& applied);
  void insert_item(std::string_view key, const qv_sdk::text::JsonObject& record);
  void update_item(std::string_view key, const KnownItem& before, const qv_sdk::text::JsonObject& record);
  std::optional<LandedFile> land(std::string_view key, const KnownItem& before, const qv_sdk::text::JsonObject& record,
                                 const FoundFiles& found);
  bool is_refreshed(std::string_view key, const qv_sdk::text::JsonObject& record, const FoundFiles& found) const;
  static std::optional<std::string> resume_for(const qv_sdk::text::JsonObject& record, const KnownItem& before);
  void note_version(std::string_view key, const KnownItem& before, const qv_sdk::text::JsonObject& record);
  void apply_resolution(const qv_sdk::text::JsonObject& record);
  void write_failure(const qv_sdk::text::JsonObject& outcome);
  std::vector<ItemFile> files_where(std::string_view condition, const auto& value) const;
  std::string_view folded_path(const qv_sdk::NameRules& names) const;
  void set_state(std::string_view key, const std::optional<KnownItem>& before, storage::ItemState state);
  void count(const KnownItem& item, std::int64_t items);
  qv_sdk::text::JsonObject journal_params(std::string_view key) const;
  std::int64_t repair_part_paths();
  void restore_names();
  qv_sdk::text::JsonArray page(std::string_view columns, const ItemQuery& query) const;

  storage::Database& db_;
  std::string plugin_id_;
  std::filesystem::path destination_;
  std::string run_began_;
  std::optional<CountsSnapshot> snapshot_;
  FileList files_;
  ThumbRecords thumbs_;
  Journal journal_;
};

/// Thrown when a project's records are damaged, or were written by a newer version of the program.
class UnreadableRecords : public storage::DatabaseError {
 public:
  explicit UnreadableRecords(const std::string& reason)
      : DatabaseError("the project's records can't be read: " + reason, Cause::DAMAGE) {}
};

/// Returns whether the project has a database. Throws std::filesystem::filesystem_error if that can't be determined.
bool has_records(const std::filesystem::path& project_dir);
void warn_of_unreadable(const std::filesystem::path& project_dir);  ///< logs the exception that is being handled

/// Opens a project's database, calls `work` with its ProjectRegistry, and returns the result. Creates the database if
/// there is none. Blocks on the disk.
auto with_records(const std::filesystem::path& project_dir, const std::string& plugin_id, const auto& work,
                  const storage::OpenOptions& options = {}) {
  storage::Database db = storage::open_project_db(project_dir, options);
  ProjectRegistry registry(db, plugin_id);
  return work(registry);
}

/// Like `with_records`, but never creates the database. Returns a default-constructed result if there is none, also
/// when the project is deleted meanwhile, or if there is no `plugin_id`. Throws UnreadableRecords if no later try would
/// succeed either.
auto with_existing_records(const std::filesystem::path& project_dir, const std::optional<std::string>& plugin_id,
                           const auto& work) {
  using Found = decltype(with_records(project_dir, *plugin_id, work));
  if (!plugin_id || !has_records(project_dir)) {
    return Found();
  }
  try {
    return with_records(project_dir, *plugin_id, work, {.create_parents = false, .allow_exclusive_mode = true});
  } catch (const storage::MigrationError& error) {
    throw UnreadableRecords(error.what());
  } catch (const storage::DatabaseError& error) {
    if (!has_records(project_dir)) {
      return Found();
    }
    if (error.is_damage()) {
      throw UnreadableRecords(error.what());
    }
    throw;
  }
}

/// Like `with_existing_records`, but returns `std::nullopt` and logs a warning if the records can't be read. For
/// callers that look at many projects, which one damaged database mustn't stop.
auto try_records(const std::filesystem::path& project_dir, const std::string& plugin_id, const auto& work) {
  using Found = decltype(with_records(project_dir, plugin_id, work));
  try {
    return std::optional<Found>(with_existing_records(project_dir, plugin_id, work));
  } catch (const std::exception&) {
    warn_of_unreadable(project_dir);
    return std::optional<Found>();
  }
}

/// Returns the counts of a project that no run works on, or `std::nullopt` if its records can't be read.
inline std::optional<Counts> counts_in(const std::filesystem::path& project_dir, const std::string& plugin_id) {
  return try_records(project_dir, plugin_id,
                     [](ProjectRegistry& records) { return records.counts().active_as_pending(); });
}

}  // namespace qv_core::run
