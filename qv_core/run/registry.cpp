#include "qv_core/run/registry.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <atomic>
#include <limits>

#include "qv_core/cleanup.hpp"
#include "qv_core/isotime.hpp"
#include "qv_core/run/destination.hpp"
#include "qv_core/run/groups.hpp"
#include "qv_core/run/item_meta.hpp"
#include "qv_core/sources.hpp"
#include "qv_core/storage/gradual.hpp"
#include "qv_core/storage/stored_json.hpp"
#include "qv_sdk/categories.hpp"
#include "qv_sdk/paths.hpp"
#include "qv_sdk/platform/disks.hpp"
#include "qv_sdk/platform/file.hpp"
#include "qv_sdk/records.hpp"
#include "qv_sdk/support/logger.hpp"
#include "qv_sdk/text/json_reader.hpp"
#include "qv_sdk/text/quote.hpp"
#include "qv_sdk/text/split.hpp"
#include "qv_sdk/text/trim.hpp"
#include "qv_sdk/text/unicode.hpp"
#include "qv_sdk/text/utf8.hpp"
#include "qv_sdk/transfer/numbered_names.hpp"
#include "qv_sdk/transport.hpp"
#include "qv_sdk/work.hpp"

namespace qv_core::run {
namespace {

namespace fs = std::filesystem;
using namespace qv_sdk::text;
using qv_sdk::RecordKind;
using qv_sdk::work::PART_SUFFIX;
using storage::ItemState;
using storage::Row;

constexpr qv_sdk::Logger LOG("qv_core.run.registry");

/// Returns the next `CountsSnapshot::number`. To be called before the counting begins, since what is written meanwhile
/// may be missing. All registries share the numbers, since a run opens a new registry after each failure.
std::uint64_t next_count() {
  static std::atomic<std::uint64_t> latest = 0;
  return ++latest;
}

std::int64_t clamped_limit(std::int64_t limit) { return std::clamp<std::int64_t>(limit, 1, MAX_PAGE_SIZE); }

std::string text_in(const JsonObject& record, std::string_view name) {
  return optional_text(record[name]).value_or("");
}

std::string trimmed(const JsonObject& record, std::string_view name) {
  return std::string(trim(text_in(record, name)));
}

/// Returns why a path of the record is refused, or `std::nullopt` if both stay inside the destination.
std::optional<std::string> refused_path(const JsonObject& record) {
  try {
    for (const std::string_view name : {"path", "relative_path"}) {
      if (const std::string path = text_in(record, name); !path.empty()) {
        qv_sdk::ensure_relative(path, name);
      }
    }
    return std::nullopt;
  } catch (const qv_sdk::RelativePathError& refusal) {
    return refusal.what();
  }
}

/// Returns only the headers that can't be a login or a key. Nobody would read the others back: the plug-in brings fresh
/// ones with each run.
Json harmless_headers(const Json& transport) {
  constexpr std::string_view HARMLESS[] = {"accept", "accept-language", "origin", "referer", "user-agent"};
  if (transport.is_null()) {
    return {};
  }
  std::vector<JsonMember> headers = qv_sdk::headers_of(transport).release();
  std::erase_if(headers, [&](const JsonMember& header) {
    return std::ranges::find(HARMLESS, lower(header.name)) == std::end(HARMLESS);
  });
  return JsonObject{{"headers", JsonObject(std::move(headers))}};
}

std::optional<std::string> json_column(const Json& value) {
  return value.is_null() ? std::nullopt : std::optional(storage::stored_text(value));
}

/// The members of the JSON in the column `resume`. Older databases may have others there, which are ignored.
constexpr const char* RECOGNISED = "recognised";  // the file was there before, so it isn't the project's to delete
constexpr const char* VERSION = "version";        // as in the record with which the file has landed

constexpr std::string_view IS_RECOGNISED = "iif(json_valid(resume), resume ->> 'recognised', 0) IS 1";
constexpr std::string_view VERSION_AS_JSON = "iif(json_valid(resume), resume -> 'version', NULL)";

/// The columns that `describe` fills, in its order.
constexpr std::string_view DESCRIPTION[] = {"url",         "transport",   "name_hint",    "size_hint",
                                            "mime_hint",   "group_id",    "position",     "source_ref",
                                            "source_page", "description", "published_at", "outside"};

/// Calls `write` with what a record says of its file.
void describe(const JsonObject& record, const auto& write) {
  write(optional_text(record["url"]), json_column(harmless_headers(record["transport"])),
        optional_text(record["name_hint"]), to_integer(record["size_hint"]), optional_text(record["mime_hint"]),
        parent_in(record), to_integer(record["position"]), json_column(record["source_ref"]),
        optional_text(record["source_page"]), optional_text(record["description"]),
        optional_text(record["published_at"]), is_true(record["outside"]));
}

/// Returns the path of the partial file, which is made of the name that the plug-in has chosen. Returns `std::nullopt`
/// if it has chosen none, or if the file itself is there.
std::optional<std::string> planned_part_path(const JsonObject& record) {
  const std::string name = text_in(record, "relative_path");
  return name.empty() || is_true(record["path"]) ? std::nullopt : std::optional(fmt::format("{}{}", name, PART_SUFFIX));
}

std::string_view category_in(const JsonObject& record, std::string_view key) {
  for (const std::string_view name : {"path", "relative_path", "name_hint"}) {
    if (const std::string value = text_in(record, name); !value.empty()) {
      return text_of(qv_sdk::category_of_name(value));
    }
  }
  return text_of(qv_sdk::category_of_address(key));
}

/// Returns what a sentence for a person calls the file.
std::string name_of(const Row& row, std::string_view key) {
  for (const std::string_view column : {"path", "name_hint"}) {
    if (const auto name = row.get<std::optional<std::string_view>>(column); name && !name->empty()) {
      return std::string(after_last(*name, "/"));
    }
  }
  const auto url = row.get<std::optional<std::string_view>>("url").value_or("");
  const std::string address = hide_logins(url.empty() ? key : url);  // the name may be a bare host with its login
  const std::string_view name = after_last(before_first(address, "?"), "/");
  return std::string(name.empty() ? key : name);
}

std::optional<FoundFile> read_file_status(const fs::path& path) {
  std::error_code size_error;
  FoundFile file{.size = static_cast<std::int64_t>(fs::file_size(path, size_error))};
  std::error_code time_error;
  if (const auto modified = fs::last_write_time(path, time_error); !time_error) {
    // To the millisecond, as a row's time is: the rest would make a file look younger than its landing.
    file.modified = std::chrono::floor<std::chrono::milliseconds>(std::chrono::file_clock::to_sys(modified));
  }
  return size_error ? std::nullopt : std::optional(file);
}

/// Returns the size that a landed file gets on record, by which the next refresh recognises it. The pump says with
/// which size it has left the file. If the disk has another one by now, the person has changed it.
std::int64_t size_on_record(const JsonObject& record, const FoundFile& file) {
  return to_integer(record["size"]).value_or(file.size);
}

struct LandedRow {
  std::string path;
  std::optional<std::int64_t> size;
  std::string updated_at;
};

/// Gives a landed file its name back if it still lies under that of its partial file. Returns whether it did.
bool restore_name(const fs::path& destination, const LandedRow& landed) {
  const std::string part = qv_sdk::transfer::part_of(landed.path);
  if (cleanup::is_there(destination / to_path(landed.path)) || !cleanup::is_there(destination / to_path(part))) {
    return false;
  }
  try {
    const fs::path root = qv_sdk::platform::real_path(destination);
    const auto from = cleanup::inside(root, part);
    const auto to = cleanup::inside(root, landed.path);
    const auto found = from && to ? qv_sdk::platform::status_of(*from) : std::nullopt;
    const bool is_whole =
        found && found->is_regular && std::cmp_equal(found->size, landed.size.value_or(-1)) &&
        iso_to_the_millisecond(std::chrono::floor<std::chrono::milliseconds>(found->modified)) <= landed.updated_at;
    return is_whole && cleanup::rename_file(*from, to->filename());
  } catch (const fs::filesystem_error& error) {
    LOG.warning("{} can't have its name again: {}", quote(landed.path), error.what());
    return false;
  }
}

Json cursor_after(const JsonArray& page, std::int64_t limit) {
  const bool is_full = std::cmp_greater_equal(page.size(), clamped_limit(limit));
  return is_full ? page.back()["key"] : Json();
}

}  // namespace

struct ProjectRegistry::KnownItem {
  bool is_ours = true;
  std::optional<ItemState> state{};
  bool is_outside = false;
  std::string category{};
  bool is_older_than_run = false;  ///< it hasn't changed since the run began
  std::optional<std::string> path{};
  bool is_recognised = false;  ///< the file at this path

  bool is_terminal() const {
    return state && std::ranges::find(storage::TERMINAL_STATES, *state) != std::end(storage::TERMINAL_STATES);
  }
};

/// Returns the new value of the column `resume` for a file that has landed. A refresh that finds a file unchanged says
/// that it was recognised at its own path: then it stays whose it was.
std::optional<std::string> ProjectRegistry::resume_for(const JsonObject& record, const KnownItem& before) {
  JsonObject resume;
  if (is_true(record[RECOGNISED]) && (before.is_recognised || text_in(record, "path") != before.path)) {
    resume.set(RECOGNISED, true);
  }
  if (record[VERSION].get_if<JsonObject>() != nullptr) {
    resume.set(VERSION, record[VERSION]);
  }
  return resume.empty() ? std::nullopt : std::optional(storage::stored_text(resume));
}

FoundFiles find_files_of(std::span<const JsonArray> frames, const fs::path& destination, const fs::path& mount) {
  FoundFiles found;
  bool are_named = false;
  for (const JsonArray& records : frames) {
    for (const Json& record : records) {
      const std::string path = optional_text(record["path"]).value_or("");
      if (path.empty()) {
        continue;
      }
      are_named = true;
      if (const auto file = read_file_status(destination / to_path(path))) {
        found.emplace(path, *file);
      }
    }
  }
  if (are_named && !mount.empty() && !qv_sdk::platform::is_mounted(mount)) {
    throw disk_away_error(destination);
  }
  return found;
}

ApplyResult ProjectRegistry::apply(std::span<const JsonArray> frames, const FoundFiles& found) {
  ApplyResult result;
  const auto commit = [&](std::span<const JsonArray> portion) {
    const std::optional<CountsSnapshot> before = snapshot_;
    const std::size_t committed = result.frames.size();
    result.failure = nullptr;
    try {
      db_.transaction([&] {
        for (const JsonArray& records : portion) {
          result.frames.push_back(apply_frame(records, found));
        }
      });
    } catch (const std::exception&) {
      snapshot_ = before;
      result.frames.resize(committed);
      result.failure = std::current_exception();
    }
  };
  // Each commit waits for the disk, so the frames share one. Only if that fails does each frame get its own.
  commit(frames);
  if (result.failure && frames.size() > 1) {
    do {
      commit(frames.subspan(result.frames.size(), 1));
    } while (!result.failure && result.frames.size() < frames.size());  // what was in the way may have gone
  }
  return result;
}

Applied ProjectRegistry::apply_frame(const JsonArray& records, const FoundFiles& found) {
  Applied applied;
  for (const Json& record : records) {
    apply_record(record, found, applied);
  }
  if (applied.outcome) {
    write_failure(*applied.outcome);
  }
  applied.snapshot = snapshot();
  return applied;
}

void ProjectRegistry::apply_record(const Json& record, const FoundFiles& found, Applied& applied) {
  const auto* const members = record.get_if<JsonObject>();
  if (members == nullptr) {
    throw qv_sdk::ProtocolError(fmt::format("record must be a JSON object, got {}", type_name(record)));
  }
  const auto kind = member_of<RecordKind>(text_in(*members, "kind"));
  if (!kind) {
    LOG.warning("ignoring a record of unknown kind {}", repr(record["kind"]));
    return;
  }
  switch (*kind) {
    case RecordKind::ITEM:
      apply_item(*members, found, applied);
      break;
    case RecordKind::GROUP:
      store_group(db_, plugin_id_, *members);
      break;
    case RecordKind::RESOLUTION:
      applied.ended.push_back(text_in(*members, "key"));
      apply_resolution(*members);
      break;
    case RecordKind::OUTCOME:
      applied.outcome = *members;
      break;
    case RecordKind::CHECKPOINT:
      applied.resumable = !members->contains("resumable") || is_true(record["resumable"]);
      break;
  }
}

void ProjectRegistry::write_failure(const JsonObject& outcome) {
  const std::string key = optional_text(outcome["error_key"]).value_or("");
  if (outcome["result"] != Json(text_of(qv_sdk::Result::FAILED)) || key.empty()) {
    return;
  }
  const auto params = or_empty<JsonObject>(outcome["params"]);
  if (key == qv_sdk::CRASH_KEY) {  // its worker has just logged the same
    journal_.remove_uncategorised(key, params, run_began_);
  }
  journal_.write(key, params, "run");
}

void ProjectRegistry::apply_item(const JsonObject& record, const FoundFiles& found, Applied& applied) {
  const std::string key = trimmed(record, "key");
  if (key.empty()) {
    LOG.warning("ignoring an item with no key");
    return;
  }
  if (const auto refusal = refused_path(record)) {
    LOG.warning("ignoring item {}: {}", quote(key), *refusal);
    return;
  }
  const std::string path = text_in(record, "path");
  if (!path.empty()) {
    applied.ended.push_back(key);
  }
  const std::optional<KnownItem> before = find(key);
  if (!path.empty() && before && before->state == ItemState::DISCARDED && !before->is_older_than_run) {
    if (!is_true(record["recognised"])) {
      applied.unwanted.push_back(path);
    }
    return;
  }
  const auto is_new_attempt = [&] {
    return before->state == ItemState::FAILED ? before->is_older_than_run || !path.empty()
                                              : is_refreshed(key, record, found);
  };
  if (before && before->is_terminal() && !is_new_attempt()) {
    // These describe the source, and not the transfer that has ended.
    if (const auto published = optional_text(record["published_at"])) {
      db_.execute("UPDATE item SET published_at = ? WHERE key = ?", published, key);
    }
    note_version(key, *before, record);
    store_meta(db_, key, record["meta"]);
    return;
  }
  if (const auto group = parent_in(record)) {
    expect_group(db_, *group);
  }
  if (!before) {
    insert_item(key, record);
  }
  if (!path.empty()) {
    if (auto landed = land(key, before.value_or(KnownItem{.state = ItemState::ACTIVE}), record, found)) {
      applied.landed.push_back(*std::move(landed));
    }
  } else if (before) {
    update_item(key, *before, record);
    if (before->state == ItemState::FAILED) {
      set_state(key, before, ItemState::ACTIVE);
    }
  }
  store_meta(db_, key, record["meta"]);
}

void ProjectRegistry::insert_item(std::string_view key, const JsonObject& record) {
  static const std::string sql = fmt::format(
      "INSERT INTO item (key, plugin_id, state, category, part_path, created_at, updated_at, {}, seq) "
      "VALUES ({}, (SELECT COALESCE(MAX(seq), 0) + 1 FROM item))",
      fmt::join(DESCRIPTION, ", "), storage::placeholders(7 + std::size(DESCRIPTION)));
  const std::string now = iso_now_to_the_millisecond();
  describe(record, [&](const auto&... description) {
    db_.execute(sql, key, plugin_id_, ItemState::ACTIVE, category_in(record, key), planned_part_path(record), now, now,
                description...);
  });
  count({.state = ItemState::ACTIVE}, 1);
}

void ProjectRegistry::update_item(std::string_view key, const KnownItem& before, const JsonObject& record) {
  // For a discarded file, `updated_at` goes on telling when the person has thrown it away.
  static const std::string sql = fmt::format(
      "UPDATE item SET category = ?, part_path = COALESCE(part_path, ?), "
      "updated_at = iif(state = ?, updated_at, ?), {} = ? WHERE key = ?",
      fmt::join(DESCRIPTION, " = ?, "));
  const std::string_view category = category_in(record, key);
  const bool is_unknown = category == text_of(qv_sdk::FileCategory::OTHER) && !before.category.empty();
  describe(record, [&](const auto&... description) {
    db_.execute(sql, is_unknown ? before.category : category, planned_part_path(record), ItemState::DISCARDED,
                iso_now_to_the_millisecond(), description..., key);
  });
}

/// Marks an item as done. That goes by the plug-in's word, even if the file is missing: to refuse it would lose the
/// row.
std::optional<LandedFile> ProjectRegistry::land(std::string_view key, const KnownItem& before, const JsonObject& record,
                                                const FoundFiles& found) {
  static const std::string sql = fmt::format(
      "UPDATE item SET state = ?, path = ?, size = ?, category = ?, part_path = NULL, updated_at = ?, {} = ?, "
      "resume = ?, "
      "landed_seq = COALESCE(landed_seq, (SELECT COALESCE(MAX(landed_seq), 0) + 1 FROM item)) "
      "WHERE key = ? RETURNING landed_seq",
      fmt::join(DESCRIPTION, " = ?, "));
  const std::string path = text_in(record, "path");
  const auto file = found.find(path);
  const std::int64_t size = file == found.end() ? 0 : size_on_record(record, file->second);
  // The clock of another machine's disk may be ahead of ours, and `is_refreshed` compares with what is stored here.
  const std::string written = file == found.end() ? "" : iso_to_the_millisecond(file->second.modified);
  const std::string now = std::max(iso_now_to_the_millisecond(), written);
  std::int64_t number = 0;
  describe(record, [&](const auto&... description) {
    number = db_.value<std::int64_t>(sql, ItemState::DONE, path, size, qv_sdk::category_of_name(path), now,
                                     description..., resume_for(record, before), key);
  });
  count(before, -1);
  count({.is_ours = before.is_ours, .state = ItemState::DONE}, 1);
  if (snapshot_ && before.is_ours) {
    snapshot_->latest_landed = std::max(snapshot_->latest_landed, number);
  }
  return file == found.end() ? std::nullopt : std::optional(LandedFile{std::string(key), path, size});
}

/// Returns whether a file that has landed was written again at its path. Its row was updated when it landed, so a file
/// that is younger than its row has changed since.
bool ProjectRegistry::is_refreshed(std::string_view key, const JsonObject& record, const FoundFiles& found) const {
  const std::string path = text_in(record, "path");
  const auto file = found.find(path);
  return file != found.end() && db_.value<bool>(
                                    "SELECT EXISTS (SELECT 1 FROM item WHERE key = ? AND state = ? AND path = ? "
                                    "AND (size IS NOT ? OR updated_at < ?))",
                                    key, ItemState::DONE, path, size_on_record(record, file->second),
                                    iso_to_the_millisecond(file->second.modified));
}

/// A refresh that finds a file unchanged may tell more of its version than was known.
void ProjectRegistry::note_version(std::string_view key, const KnownItem& before, const JsonObject& record) {
  if (record.contains(VERSION) && text_in(record, "path") == before.path) {
    const auto resume = resume_for(record, before);
    db_.execute("UPDATE item SET resume = ? WHERE key = ? AND resume IS NOT ?", resume, key, resume);
  }
}

void ProjectRegistry::apply_resolution(const JsonObject& record) {
  const std::string key = trimmed(record, "key");
  if (key.empty()) {
    LOG.warning("ignoring a resolution with no key");
    return;
  }
  const auto result = member_of<qv_sdk::ItemResult>(text_in(record, "result"));
  if (!result) {
    LOG.warning("ignoring a resolution of unknown result {} for {}", repr(record["result"]), quote(key));
    return;
  }
  const std::optional<KnownItem> before = find(key);
  if (before && before->state == ItemState::DISCARDED) {
    return;  // in any other state, the next run would fetch what the person has thrown away
  }
  const std::string reason = text_in(record, "reason_key");
  switch (*result) {
    case qv_sdk::ItemResult::FAILED: {
      set_state(key, before, ItemState::FAILED);
      JsonObject params = journal_params(key);
      params.update(or_empty<JsonObject>(record["params"]));
      journal_.write(reason.empty() ? "download.failed" : reason, params, "error");
      break;
    }
    case qv_sdk::ItemResult::FILTERED:
      set_state(key, before, ItemState::FILTERED);
      if (!reason.empty()) {
        journal_.write(reason, journal_params(key), "filter");
      }
      break;
    case qv_sdk::ItemResult::CANCELLED:
      set_state(key, before, ItemState::CANCELLED);
      break;
  }
}

JsonObject ProjectRegistry::cancel(std::span<const std::string> keys) {
  std::vector<JsonMember> outcomes;
  db_.transaction([&] {
    for (const std::string& key : keys) {
      const std::optional<KnownItem> before = find(key);
      const bool has_ended = before && before->is_terminal();
      if (before && !has_ended) {
        set_state(key, before, ItemState::CANCELLED);
      }
      outcomes.push_back({key, !before ? "unknown" : has_ended ? "already_finished" : "cancelled"});
    }
  });
  return JsonObject(std::move(outcomes));
}

std::optional<ProjectRegistry::KnownItem> ProjectRegistry::find(std::string_view key) const {
  static const std::string sql = fmt::format(
      "SELECT plugin_id, state, outside, category, updated_at <= ?, path, {} FROM item WHERE key = ?", IS_RECOGNISED);
  for (const Row& row : db_.query(sql, run_began_, key)) {
    return KnownItem{.is_ours = row.get<std::string_view>(0) == plugin_id_,
                     .state = member_of<ItemState>(row.get<std::string_view>(1)),
                     .is_outside = row.get<bool>(2),
                     .category = row.get<std::optional<std::string>>(3).value_or(""),
                     .is_older_than_run = row.get<bool>(4),
                     .path = row.get<std::optional<std::string>>(5),
                     .is_recognised = row.get<bool>(6)};
  }
  return std::nullopt;
}

void ProjectRegistry::set_state(std::string_view key, const std::optional<KnownItem>& before, ItemState state) {
  if (!before) {
    return;
  }
  db_.execute("UPDATE item SET state = ?, updated_at = ? WHERE key = ?", state, iso_now_to_the_millisecond(), key);
  count(*before, -1);
  count({.is_ours = before->is_ours, .state = state, .is_outside = before->is_outside}, 1);
}

void ProjectRegistry::count(const KnownItem& item, std::int64_t items) {
  if (snapshot_ && item.is_ours) {
    snapshot_->counts.add(item.state, item.is_outside, items);
  }
}

/// Returns the parameters of a line in the journal about an item. They are read from the database, since the
/// announcement that had them may be hours old.
JsonObject ProjectRegistry::journal_params(std::string_view key) const {
  for (const Row& row : db_.query("SELECT path, name_hint, url FROM item WHERE key = ?", key)) {
    return {
        {"key", key}, {"name", name_of(row, key)}, {"url", row.get<std::optional<std::string>>("url").value_or("")}};
  }
  return {{"key", key}, {"name", key}, {"url", ""}};
}

/// There is an index by the key and one by the state, but none by both. If few items have the state, SQLite finds them
/// by it and sorts them. If many have, it would have to sort them all for each page, so it goes along the keys instead.
JsonArray ProjectRegistry::page(std::string_view columns, const ItemQuery& query) const {
  constexpr std::int64_t MANY = 10'000;
  const auto among = [](std::string_view column, const std::vector<std::string>& values) {
    return values.empty() ? "" : fmt::format(" AND {} IN ({})", column, storage::placeholders(values.size()));
  };
  const auto are_few = [&] {
    return db_.value<std::int64_t>(
               fmt::format("SELECT COUNT(*) FROM (SELECT 1 FROM item WHERE plugin_id = ?{} LIMIT ?)",
                           among("state", query.states)),
               plugin_id_, query.states, MANY) < MANY;
  };
  // SQLite uses no index for a condition on a column with "+".
  const std::string_view unindexed = query.keys.empty() && query.paths.empty() && are_few() ? "" : "+";
  const std::string sql = fmt::format(
      "SELECT {0} FROM item WHERE {1}plugin_id = ?{2}{3}{4} AND key > ? ORDER BY key LIMIT ?", columns, unindexed,
      among(fmt::format("{}state", unindexed), query.states), among("key", query.keys), among("path", query.paths));
  JsonArray items;
  for (const Row& row :
       db_.query(sql, plugin_id_, query.states, query.keys, query.paths, query.cursor, clamped_limit(query.limit))) {
    items.emplace_back(row.to_json());
  }
  return items;
}

JsonObject ProjectRegistry::query(const ItemQuery& query) const {
  JsonArray items =
      page(fmt::format("key, state, path, size{}",
                       query.wants_versions ? fmt::format(", url, {} AS {}", VERSION_AS_JSON, VERSION) : ""),
           query);
  for (Json& item : items) {
    auto& members = *item.get_if<JsonObject>();
    if (const auto version = optional_text(members[VERSION])) {
      members.set(VERSION, read_json(*version));
    }
  }
  const Json cursor = cursor_after(items, query.limit);
  return {{"items", std::move(items)}, {"cursor", cursor}};
}

JsonObject ProjectRegistry::skip_list(std::string cursor, std::int64_t limit) const {
  const JsonArray items =
      page("key", {.states = {std::string(text_of(ItemState::DONE)), std::string(text_of(ItemState::DISCARDED))},
                   .cursor = std::move(cursor),
                   .limit = limit});
  return {{"keys", array_of(items, [](const Json& item) { return item["key"]; })},
          {"cursor", cursor_after(items, limit)}};
}

std::optional<std::string> ProjectRegistry::address_of(std::string_view key) const {
  return db_.value<std::optional<std::string>>("SELECT url FROM item WHERE key = ?", key);
}

// None of these statements reads all rows of the table: that takes ten times as long.
const CountsSnapshot& ProjectRegistry::snapshot() {
  const std::uint64_t number = next_count();
  if (!snapshot_) {
    CountsSnapshot& fresh = snapshot_.emplace();
    for (const Row& row :
         db_.query("SELECT state, COUNT(*) FROM item WHERE plugin_id = ? GROUP BY state", plugin_id_)) {
      fresh.counts.add(member_of<ItemState>(row.get<std::string_view>(0)), false, row.get<std::int64_t>(1));
    }
    fresh.counts.failed_outside = db_.value<std::int64_t>(
        "SELECT COUNT(*) FROM item WHERE plugin_id = ? AND state = ? AND outside = 1", plugin_id_, ItemState::FAILED);
    fresh.latest_landed = files_.latest_landed();
  }
  snapshot_->number = number;
  return *snapshot_;
}

const CountsSnapshot& ProjectRegistry::recount() {
  snapshot_.reset();
  return snapshot();
}

Holdings ProjectRegistry::holdings() const {
  const std::uint64_t number = next_count();
  for (const Row& row : db_.query("SELECT COUNT(*), COALESCE(SUM(size), 0) FROM item WHERE path IS NOT NULL")) {
    return {row.get<std::int64_t>(0), row.get<std::int64_t>(1), number};
  }
  return {};
}

bool ProjectRegistry::has_items() const {
  return db_.value<bool>("SELECT EXISTS (SELECT 1 FROM item WHERE plugin_id = ?)", plugin_id_);
}

bool ProjectRegistry::has_file(std::string_view key) const {
  return db_.value<bool>("SELECT EXISTS (SELECT 1 FROM item WHERE key = ? AND path IS NOT NULL)", key);
}

bool ProjectRegistry::is_discarded(std::string_view key) const {
  return db_.value<bool>("SELECT EXISTS (SELECT 1 FROM item WHERE key = ? AND state = ?)", key, ItemState::DISCARDED);
}

/// Returns the SQL for an item's path as its disk folds it. That has an index, unless there is no disk space for one.
std::string_view ProjectRegistry::folded_path(const qv_sdk::NameRules& names) const {
  if (!names.ignore_case) {
    return "path";
  }
  try {
    db_.execute("CREATE INDEX IF NOT EXISTS item_folded_path ON item(qv_fold(path))");
  } catch (const storage::DatabaseError& error) {
    if (!error.is_out_of_space()) {  // a person who frees disk space can wait a little longer for each search
      throw;
    }
  }
  return "qv_fold(path)";
}

std::vector<ItemFile> ProjectRegistry::files_where(std::string_view condition, const auto& value) const {
  std::vector<ItemFile> holders;
  const std::string sql = fmt::format("SELECT key, path, size, url, plugin_id = ?, NOT ({}), {} FROM item WHERE {}",
                                      IS_RECOGNISED, VERSION_AS_JSON, condition);
  for (const Row& row : db_.query(sql, plugin_id_, value)) {
    holders.push_back({.key = row.get<std::string>(0),
                       .path = row.get<std::optional<std::string>>(1).value_or(""),
                       .size = row.get<std::optional<std::int64_t>>(2),
                       .url = row.get<std::optional<std::string>>(3),
                       .is_ours = row.get<bool>(4),
                       .has_fetched = row.get<bool>(5),
                       .version = row.get<std::optional<std::string>>(6)});
  }
  return holders;
}

std::vector<ItemFile> ProjectRegistry::files_at(std::string_view path, const qv_sdk::NameRules& names) const {
  return files_where(fmt::format("{} = ?", folded_path(names)), path);
}

std::vector<ItemFile> ProjectRegistry::files_among(std::span<const std::string> paths,
                                                   const qv_sdk::NameRules& names) const {
  std::vector<ItemFile> holders;
  for (const auto portion : storage::portions(paths)) {
    std::ranges::move(
        files_where(fmt::format("{} IN ({})", folded_path(names), storage::placeholders(portion.size())), portion),
        std::back_inserter(holders));
  }
  return holders;
}

std::optional<ItemFile> ProjectRegistry::file_of(std::string_view key) const {
  std::vector<ItemFile> found = files_where("key = ? AND path IS NOT NULL", key);
  return found.empty() ? std::nullopt : std::optional(std::move(found.front()));
}

void ProjectRegistry::replace_versions(const std::vector<ItemFile>& files) {
  static const std::string sql = fmt::format(
      "UPDATE item SET size = ?, resume = json_set(iif(json_valid(resume), resume, '{{}}'), '$.{}', json(?)) "
      "WHERE key = ?",
      VERSION);
  storage::change_gradually(db_, files, [&](const auto& portion) {
    for (const ItemFile& file : portion) {
      db_.execute(sql, *file.size, *file.version, file.key);
    }
    return std::ssize(portion);
  });
}

std::vector<std::string> ProjectRegistry::paths_on_record(std::span<const std::string> paths,
                                                          const qv_sdk::NameRules& names) const {
  const std::string_view column = folded_path(names);
  std::vector<std::string> found;
  for (const auto portion : storage::portions(paths)) {
    for (const Row& row : db_.query(
             fmt::format("SELECT {0} FROM item WHERE {0} IN ({1})", column, storage::placeholders(portion.size())),
             portion)) {
      found.push_back(row.get<std::string>(0));
    }
  }
  return found;
}

/// SQLite uses the index by the path for each half. With OR between them, it would use none.
std::int64_t ProjectRegistry::downloaded_count() const {
  return db_.value<std::int64_t>(
      "SELECT (SELECT COUNT(*) FROM item WHERE path IS NOT NULL) + "
      "(SELECT COUNT(*) FROM item WHERE path IS NULL AND part_path IS NOT NULL)");
}

std::vector<std::string> ProjectRegistry::downloaded_paths(std::span<const std::string> plugins_with_records) const {
  std::vector<std::string> paths;
  for (const Row& row :
       db_.query(fmt::format("SELECT path FROM item WHERE path IS NOT NULL UNION ALL "
                             "SELECT part_path FROM item WHERE path IS NULL AND part_path IS NOT NULL AND plugin_id "
                             "NOT IN ({})",
                             storage::placeholders(plugins_with_records.size())),
                 plugins_with_records)) {
    if (const auto path = row.get<std::string_view>(0); !path.empty()) {
      paths.emplace_back(path);
    }
  }
  return paths;
}

std::vector<std::string> ProjectRegistry::recognised_paths() const {
  std::vector<std::string> paths;
  for (const Row& row : db_.query(
           fmt::format("SELECT path FROM item WHERE path IS NOT NULL AND resume IS NOT NULL AND {}", IS_RECOGNISED))) {
    paths.push_back(row.get<std::string>(0));
  }
  return paths;
}

ProjectRegistry::ReconcileResult ProjectRegistry::reconcile() {
  const std::int64_t stranded = release_in_flight();
  restore_names();
  return {.stranded = stranded, .forgotten = repair_part_paths()};
}

std::int64_t ProjectRegistry::release_in_flight() {
  snapshot_.reset();
  return storage::change_gradually(
      db_, {.table = "item", .what = "UPDATE item SET state = ?1", .where = "plugin_id = ?2 AND state = ?3"},
      ItemState::PENDING, plugin_id_, ItemState::ACTIVE);
}

std::int64_t ProjectRegistry::give_up_on_unresolved() {
  snapshot_.reset();
  std::int64_t changed = 0;
  for (const ItemState state : {ItemState::PENDING, ItemState::ACTIVE}) {  // an index has a state's rows in order
    changed += storage::change_gradually(db_,
                                         {.table = "item",
                                          .what = "UPDATE item SET state = ?1, updated_at = ?2",
                                          .where = "plugin_id = ?3 AND state = ?4"},
                                         ItemState::FAILED, iso_now_to_the_millisecond(), plugin_id_, state);
  }
  return changed;
}

/// Forgets partial files that are gone, and returns how many. The same column holds the new path of a file that the
/// person was renaming when the core was killed. If the file has only that one, so does its record from now on.
std::int64_t ProjectRegistry::repair_part_paths() {
  constexpr std::size_t BATCH_SIZE = 10'000;  // limits the memory, and how long a person's own change waits
  const auto is_there = [&](std::string_view path) { return cleanup::is_there(destination_ / to_path(path)); };
  std::int64_t forgotten = 0;
  std::int64_t last = 0;
  for (std::size_t seen = BATCH_SIZE; seen == BATCH_SIZE;) {
    seen = 0;
    std::vector<std::int64_t> rows_to_clear;
    std::vector<std::pair<std::int64_t, std::string>> renamed;
    for (const Row& row : db_.query("SELECT rowid, part_path, path FROM item WHERE part_path IS NOT NULL AND rowid > ? "
                                    "ORDER BY rowid LIMIT ?",
                                    last, BATCH_SIZE)) {
      ++seen;
      last = row.get<std::int64_t>(0);
      const auto part = row.get<std::string_view>(1);
      const auto path = row.get<std::optional<std::string_view>>(2);
      if (path && !is_there(*path) && is_there(part)) {
        renamed.emplace_back(last, part);
      } else if (path || (part.ends_with(PART_SUFFIX) && !is_there(part))) {
        rows_to_clear.push_back(last);
        forgotten += path ? 0 : 1;
      }
    }
    for (const auto& [row, path] : renamed) {
      db_.execute("UPDATE item SET path = ?, part_path = NULL, category = ? WHERE rowid = ?", path,
                  qv_sdk::category_of_name(path), row);
    }
    storage::change_gradually(db_, rows_to_clear, [&](const auto& portion) {
      return db_.execute(fmt::format("UPDATE item SET part_path = NULL, resume = iif(path IS NULL, NULL, resume) "
                                     "WHERE rowid IN ({})",
                                     storage::placeholders(portion.size())),
                         portion);
    });
  }
  return forgotten;
}

/// After a power cut, the disk may have forgotten that the latest files were renamed, while the records say that they
/// have landed. Such a file is whole, but lies under the name of its partial file, where no run would look for it. The
/// search begins with the latest file, and ends once it finds nothing to repair, so that a million files cost no more
/// than a thousand.
void ProjectRegistry::restore_names() {
  constexpr std::int64_t BATCH_SIZE = 1000;
  std::int64_t restored = 0;
  auto before = std::numeric_limits<std::int64_t>::max();
  do {
    std::vector<LandedRow> rows;  // read first: no query stays open while this waits for the disk
    for (const Row& row : db_.query("SELECT path, size, updated_at, landed_seq FROM item "
                                    "WHERE landed_seq < ? AND path IS NOT NULL ORDER BY landed_seq DESC LIMIT ?",
                                    before, BATCH_SIZE)) {
      rows.push_back({row.get<std::string>(0), row.get<std::optional<std::int64_t>>(1), row.get<std::string>(2)});
      before = row.get<std::int64_t>(3);
    }
    restored = std::ranges::count_if(rows, [&](const LandedRow& each) { return restore_name(destination_, each); });
  } while (restored > 0);
}

bool has_records(const fs::path& project_dir) { return fs::exists(project_dir / storage::PROJECT_DB_NAME); }

void warn_of_unreadable(const fs::path& project_dir) {
  LOG.because(std::current_exception()).warning("the records in {} can't be read", project_dir.string());
}

}  // namespace qv_core::run
