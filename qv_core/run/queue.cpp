/*
 * Keeps the projects in a map by their id and sorts a copy for each reading, so the order is never
 * stored. A change calls `note_change`, and the writer then turns the whole map into JSON, with
 * which a pool thread replaces the file. How that went is left in `is_unsaved_`, by which
 * `retry_save`, and through it `close`, decide whether to ask for another write. `read_saved` goes
 * the other way, from the file to plain entries, and touches no queue.
 */
#include "qv_core/run/queue.hpp"

#include <algorithm>
#include <utility>

#include "qv_sdk/platform/private_files.hpp"
#include "qv_sdk/support/files.hpp"
#include "qv_sdk/support/logger.hpp"
#include "qv_sdk/text/json_reader.hpp"
#include "qv_sdk/text/json_writer.hpp"

namespace qv_core::run {
namespace {

namespace fs = std::filesystem;
using namespace qv_sdk::text;

constexpr qv_sdk::Logger LOG("qv_core.run.queue");

/// Returns why the file couldn't be written, or an empty text.
std::string write_queue(const fs::path& file, const std::string& text) {
  try {
    qv_sdk::platform::create_private_folder(file.parent_path());
    qv_sdk::replace_file(file, text);
    return "";
  } catch (const fs::filesystem_error& error) {
    return error.what();
  }
}

}  // namespace

bool is_before(const QueueEntry& one, const QueueEntry& other) {
  // False sorts before true, hence the negation: project 7 that has begun gives (false, 7) and
  // precedes project 2 that hasn't, with (true, 2).
  const auto order = [](const QueueEntry& entry) { return std::pair(!entry.was_active, entry.project_number); };
  return order(one) < order(other);
}

RunQueue::RunQueue(fs::path file, loop::Executor executor, loop::ThreadPool& pool)
    : writer_(
          std::move(executor), "the saving of the queue", [this, file = std::move(file), &pool]() -> awaitable<void> {
            // The text is made before the pool gets the job, so the pool's thread never reads
            // `entries_`.
            const std::string failure = co_await pool.run([file, text = to_text()] { return write_queue(file, text); });
            // Warns only when a save fails after one that worked, so a disk that stays full gives
            // one line and not one per change.
            if (const bool was_unsaved = std::exchange(is_unsaved_, !failure.empty()); is_unsaved_ && !was_unsaved) {
              LOG.warning("the queue could not be saved to {}: {}", file.string(), failure);
            }
          }) {}

std::vector<QueueEntry> RunQueue::entries() const { return waiting({}); }

std::vector<QueueEntry> RunQueue::waiting(const ProjectIds& running) const {
  std::vector<QueueEntry> entries;
  for (const auto& [project_id, entry] : entries_) {
    if (!running.contains(project_id)) {
      entries.push_back(entry);
    }
  }
  std::ranges::sort(entries, is_before);
  return entries;
}

std::optional<std::int64_t> RunQueue::position_of(std::string_view project_id, const ProjectIds& running) const {
  const std::vector<QueueEntry> entries = waiting(running);
  const auto place = std::ranges::find(entries, project_id, &QueueEntry::project_id);
  return place == entries.end() ? std::nullopt : std::optional(place - entries.begin() + 1);
}

bool RunQueue::add(const QueueEntry& entry) {
  // `try_emplace` leaves an entry that is there as it was: asking again with another `resume` or
  // `trigger` changes nothing.
  const bool is_new = entries_.try_emplace(entry.project_id, entry).second;
  if (is_new) {
    writer_.note_change();
  }
  return is_new;
}

bool RunQueue::remove(std::string_view project_id) {
  const auto entry = entries_.find(project_id);
  if (entry == entries_.end()) {
    return false;
  }
  entries_.erase(entry);
  writer_.note_change();
  return true;
}

void RunQueue::mark_active(std::string_view project_id) {
  const auto entry = entries_.find(project_id);
  // The exchange tells whether the mark is new, so marking a project twice causes no second write.
  if (entry != entries_.end() && !std::exchange(entry->second.was_active, true)) {
    writer_.note_change();
  }
}

void RunQueue::clear() {
  entries_.clear();
  writer_.note_change();
}

void RunQueue::retry_save() {
  if (is_unsaved_) {
    writer_.note_change();
  }
}

awaitable<void> RunQueue::close() {
  retry_save();
  return writer_.close();
}

std::string RunQueue::to_text() const {
  const auto saved = [](const QueueEntry& entry) {
    // The number, the trigger and who asked aren't saved, so they can't be had from `read_saved`.
    return JsonObject{{"project_id", entry.project_id}, {"resume", entry.resume}, {"active", entry.was_active}};
  };
  return write_json(JsonObject{{"version", FORMAT_VERSION}, {"entries", array_of(entries(), saved)}}, SPACED);
}

std::vector<SavedEntry> read_saved(const fs::path& file) {
  Json saved;
  try {
    saved = read_json(qv_sdk::read_file(file));
  } catch (const std::runtime_error& error) {
    std::error_code unknown;
    // A missing file is normal and gets no warning. If even its existence can't be found out,
    // `unknown` is set and the warning is given.
    if (fs::exists(file, unknown) || unknown) {
      LOG.warning("the saved queue could not be read ({}) — starting without it", error.what());
    }
    return {};
  }
  if (saved["version"] != Json(FORMAT_VERSION)) {
    LOG.warning("the saved queue is version {}, this build knows {}", repr(saved["version"]), FORMAT_VERSION);
    return {};
  }
  std::vector<SavedEntry> entries;
  for (const Json& entry : or_empty<JsonArray>(saved["entries"])) {
    const std::string project_id = optional_text(entry["project_id"]).value_or("");
    // An entry without an id is skipped, and the others still count.
    if (!project_id.empty()) {
      entries.push_back({project_id, is_true(entry["resume"]), is_true(entry["active"])});
    }
  }
  return entries;
}

}  // namespace qv_core::run
