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

namespace qv_core::run {

struct FoundFile {
  std::int64_t size = 0;
  std::chrono::sys_time<std::chrono::milliseconds> modified{};
};

/// Those files that are there, by their paths in the destination.
using FoundFiles = std::unordered_map<std::string, FoundFile>;

/// Looks for the files that a worker's records say are on the disk. That happens before the records are written, or a
/// disk that has to wake up would keep everybody else from the project's database.
FoundFiles find_files_of(std::span<const qv_sdk::text::JsonArray> frames, const std::filesystem::path& destination);

struct Landed {
  std::string key;
  std::string path;
  std::int64_t size;
};

/// Kept up to date with each record that is written: to count a million rows takes too long.
struct Tally {
  Counts counts{};
  std::int64_t latest_landed = 0;
  std::uint64_t number = 0;  ///< higher than that of every count before it: answers of the pool overtake each other
};

/// What a batch of records leaves for the run, which isn't the project's to keep.
struct Applied {
  std::optional<qv_sdk::text::JsonObject> outcome{};  ///< these two as last said
  std::optional<bool> resumable{};
  std::vector<Landed> landed{};         ///< those that were found on the disk
  std::vector<std::string> resolved{};  ///< the keys of those that will not come
  Tally tally{};                        ///< with the batch
};

struct Written {
  std::vector<Applied> frames{};
  std::exception_ptr failure{};  ///< of the frame that came after them, of which nothing was taken
};

/// The rows that a worker asks for. An empty list or cursor narrows nothing.
struct ItemQuery {
  std::vector<std::string> states{};
  std::vector<std::string> keys{};
  std::vector<std::string> paths{};
  std::string cursor{};
  std::int64_t limit = 500;
};

/// An item that has a file on record.
struct Holder {
  std::string key{};
  std::optional<std::string> url{};
  bool is_ours = false;  ///< of the plug-in that asks
};

struct Holdings {
  std::int64_t files = 0;
  std::int64_t bytes = 0;
  std::uint64_t number = 0;  ///< as a tally's
};

/// What was mended before a run.
struct Reconciled {
  std::int64_t stranded = 0;   ///< items in flight that no worker fetches any more
  std::int64_t forgotten = 0;  ///< partial files that are gone
};

/// The durable records of one project, as its database has them, for one plug-in. What other plug-ins have left there
/// is history: they don't count and aren't shown, but a key names the same file for all.
///
/// All that it does may wait for the disk, and some of it reads every row, so it is for the pool. It keeps a tally of
/// what it writes itself, which is wrong once somebody else changes an item's state.
class ProjectRegistry {
 public:
  /// Only whoever reconciles needs the `destination`.
  ProjectRegistry(storage::Database& project_db, std::string plugin_id, std::filesystem::path destination = {})
      : db_(project_db),
        plugin_id_(std::move(plugin_id)),
        destination_(std::move(destination)),
        files_(project_db, plugin_id_),
        thumbs_(project_db, plugin_id_),
        journal_(project_db) {}

  FileList& files() { return files_; }
  ThumbRecords& thumbs() { return thumbs_; }
  Journal& journal() { return journal_; }

  // What a worker says.

  /// Takes the records of each frame, whole or not at all, and commits them together. Each record may come twice, but a
  /// file that was written anew since it landed lands again, and keeps its number. One that makes no sense by itself is
  /// passed over with a warning; a DatabaseError is a failure.
  Written apply(std::span<const qv_sdk::text::JsonArray> frames, const FoundFiles& found);

  /// Withdraws what hasn't ended: an object with "cancelled", "already_finished" or "unknown" for each key.
  qv_sdk::text::JsonObject cancel(std::span<const std::string> keys);

  // What a worker asks. Pages go by the key, and have a "cursor" for the next unless they are the last.

  /// "items", each with "key", "state", "path" and "size".
  qv_sdk::text::JsonObject query(const ItemQuery& wanted) const;

  /// "keys" of what isn't to be fetched, because it is there or because the person threw it away.
  qv_sdk::text::JsonObject skip_list(std::string cursor = "", std::int64_t limit = 1000) const;

  std::optional<std::string> address_of(std::string_view key) const;

  // Counting. All but the first answer of a tally is there at once.

  const Tally& tally();
  const Counts& counts() { return tally().counts; }
  std::int64_t latest_landed() { return tally().latest_landed; }

  /// For when somebody else has changed the states of items.
  const Tally& recount();

  bool has_items() const;

  // Of the whole project, whichever plug-ins it has had.

  /// Whether a place is on record for this file.
  bool has_file(std::string_view key) const;

  /// How many files were ever begun.
  std::int64_t downloaded_count() const;

  /// The items that have exactly this file on record.
  std::vector<Holder> holders_of(std::string_view path) const;

  /// Those of these files that any item has on record.
  std::vector<std::string> held_among(std::span<const std::string> paths) const;

  /// All names in the destination folder that its files and their partial files have. The latter may be mere plans, so
  /// those of the plug-ins that have better records of their own are left out.
  std::vector<std::string> downloaded_paths(std::span<const std::string> plugins_with_records) const;

  /// Those of the names whose files were there before the project, which took them for its own.
  std::vector<std::string> recognised_paths() const;

  /// What lies on the disk. This reads every row.
  Holdings holdings() const;

  // Before and after a run.

  /// Brings the records into agreement with the disk, which it waits for, and on which it removes nothing. Else the
  /// next run would wait for a transfer that nobody makes, or ask for the rest of a file that isn't there. Files that a
  /// power cut has taken the names of get them back.
  Reconciled reconcile();

  // These two answer how many items they have moved.

  /// Nothing was concluded about what is in flight, so the next run goes on with it.
  std::int64_t release_in_flight();

  /// What a run has left that is complete: a failure, and no pause.
  std::int64_t give_up_on_unresolved();

  /// Does what `groups.hpp` says of it.
  void warn_of_missing_groups(std::string_view run_id) { run::warn_of_missing_groups(db_, run_id); }

 private:
  struct Known;  ///< an item's row, as far as its next state depends on it

  std::optional<Known> find(std::string_view key) const;
  Applied apply_frame(const qv_sdk::text::JsonArray& records, const FoundFiles& found);
  void apply_record(const qv_sdk::text::Json& record, const FoundFiles& found, Applied& applied);
  std::optional<Landed> apply_item(const qv_sdk::text::JsonObject& record, const FoundFiles& found);
  void announce(std::string_view key, const qv_sdk::text::JsonObject& record);
  void announce_again(std::string_view key, const Known& before, const qv_sdk::text::JsonObject& record);
  std::optional<Landed> land(std::string_view key, const Known& before, const qv_sdk::text::JsonObject& record,
                             const FoundFiles& found);
  bool is_refreshed(std::string_view key, const std::string& path, const FoundFiles& found) const;
  void apply_resolution(const qv_sdk::text::JsonObject& record);
  void write_why(const qv_sdk::text::JsonObject& outcome);
  void set_state(std::string_view key, const std::optional<Known>& before, storage::ItemState state);
  void count(const Known& item, std::int64_t items);
  qv_sdk::text::JsonObject words_about(std::string_view key) const;
  std::int64_t forget_lost_parts();
  void restore_names();
  qv_sdk::text::JsonArray page(std::string_view columns, const ItemQuery& wanted) const;

  storage::Database& db_;
  std::string plugin_id_;
  std::filesystem::path destination_;
  std::optional<Tally> tally_;
  FileList files_;
  ThumbRecords thumbs_;
  Journal journal_;
};

/// What a person or a program asks of a project can't be done, since its records are damaged or a newer version has
/// written them.
class UnreadableRecords : public storage::DatabaseError {
 public:
  explicit UnreadableRecords(const std::string& reason)
      : DatabaseError("the project's records can't be read: " + reason, Cause::DAMAGE) {}
};

/// Throws when that can't be told.
bool has_records(const std::filesystem::path& project_dir);
void warn_of_unreadable(const std::filesystem::path& project_dir);  ///< with the exception that is being handled

/// Does `work` with a project's records, through a connection of its own. The database is made if it is missing.
auto with_records(const std::filesystem::path& project_dir, const std::string& plugin_id, const auto& work,
                  const storage::OpenOptions& options = {}) {
  storage::Database db = storage::open_project_db(project_dir, options);
  ProjectRegistry registry(db, plugin_id);
  return work(registry);
}

/// The same, but nothing is made: a project that never ran, has no plug-in or is deleted at this moment gives what
/// nothing would. Throws UnreadableRecords for what no later try will read.
auto with_existing_records(const std::filesystem::path& project_dir, const std::optional<std::string>& plugin_id,
                           const auto& work) {
  using Found = decltype(with_records(project_dir, *plugin_id, work));
  if (!plugin_id || !has_records(project_dir)) {
    return Found();
  }
  try {
    return with_records(project_dir, *plugin_id, work, {.create_parents = false, .can_be_alone = true});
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

/// The same for whoever looks at many projects. Records that can't be read are a warning and give no value, so they
/// cost nobody more than their own project.
auto try_records(const std::filesystem::path& project_dir, const std::string& plugin_id, const auto& work) {
  using Found = decltype(with_records(project_dir, plugin_id, work));
  try {
    return std::optional<Found>(with_existing_records(project_dir, plugin_id, work));
  } catch (const std::exception&) {
    warn_of_unreadable(project_dir);
    return std::optional<Found>();
  }
}

/// For a project that no run works on.
inline std::optional<Counts> counts_in(const std::filesystem::path& project_dir, const std::string& plugin_id) {
  return try_records(project_dir, plugin_id, [](ProjectRegistry& records) { return records.counts().at_rest(); });
}

}  // namespace qv_core::run
