#pragma once

#include <cstdint>
#include <filesystem>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "qv_core/support/write_behind.hpp"
#include "qv_sdk/loop/thread_pool.hpp"

/// The queue of all projects that somebody has asked to run, including those that run now. It is kept in a file, for
/// the next launch of the core.
namespace qv_core::run {

inline constexpr std::string_view QUEUE_FILE = "queue.json";
inline constexpr std::int64_t FORMAT_VERSION = 1;

using ProjectIds = std::set<std::string, std::less<>>;

struct QueueEntry {
  std::string project_id;
  std::int64_t project_number = 0;  ///< `Project::number`
  bool resume = false;
  std::string trigger = "manual";
  std::string asked_by{};
  bool was_active = false;  ///< its run has begun
};

/// Returns whether `one` is before `other` in the queue. Those that have begun go first, and then the order is that of
/// the list of projects, whichever was asked for first.
bool is_before(const QueueEntry& one, const QueueEntry& other);

/// Holds each project once. Every change is written to the file in the background.
class RunQueue {
 public:
  /// Neither reads nor writes the file.
  RunQueue(std::filesystem::path file, loop::Executor executor, loop::ThreadPool& pool);

  /// Returns all entries, as `is_before` orders them.
  std::vector<QueueEntry> entries() const;
  std::vector<QueueEntry> waiting(const ProjectIds& running) const;

  /// Returns the project's place among those that wait, from 1, or `std::nullopt` if it doesn't wait.
  std::optional<std::int64_t> position_of(std::string_view project_id, const ProjectIds& running) const;

  bool empty() const { return entries_.empty(); }

  // These two return whether that has changed anything.
  bool add(const QueueEntry& entry);
  bool remove(std::string_view project_id);
  void mark_active(std::string_view project_id);

  void clear();

  /// Waits until the file holds all changes that were made by now. Doesn't throw if the file can't be written: the
  /// queue is lost then if the core is killed, which does less harm than to refuse what a person has asked for.
  awaitable<void> until_saved() { return writer_.until_written(); }

  /// Writes the file again if the last try has failed. To be called when the disk may have space again.
  void retry_save();

  awaitable<void> close();

 private:
  std::string to_text() const;

  std::map<std::string, QueueEntry, std::less<>> entries_;
  bool is_unsaved_ = false;  ///< the file holds an earlier queue
  WriteBehind writer_;
};

/// An entry of the file that an earlier launch has left.
struct SavedEntry {
  std::string project_id;
  bool resume = false;
  bool was_active = false;
};

/// Returns no entries if the file is missing or can't be read.
std::vector<SavedEntry> read_saved(const std::filesystem::path& file);

}  // namespace qv_core::run
