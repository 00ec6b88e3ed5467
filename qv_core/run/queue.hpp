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
#include "qv_sdk/loop/pool.hpp"

/// Every project that somebody has asked to run, those that run included. It outlives the core in a file.
namespace qv_core::run {

inline constexpr std::string_view QUEUE_FILE = "queue.json";
inline constexpr std::int64_t FORMAT_VERSION = 1;

using ProjectIds = std::set<std::string, std::less<>>;

struct QueueEntry {
  std::string project_id;
  std::string created_at;  ///< the project's
  bool resume = false;
  std::string trigger = "manual";
  std::string asked_by{};
  bool was_active = false;  ///< its run has begun
};

/// Whether one stands before the other: those that have begun go first, and then the order is that of the list of
/// projects, whichever was asked for first.
bool stands_before(const QueueEntry& one, const QueueEntry& other);

/// A project stands in it once. Whatever changes it also has the file written, and doesn't wait for that.
class RunQueue {
 public:
  /// Reads and writes nothing yet.
  RunQueue(std::filesystem::path file, loop::Executor executor, loop::Pool& pool);

  /// In their order.
  std::vector<QueueEntry> entries() const;
  std::vector<QueueEntry> waiting(const ProjectIds& running) const;

  /// From one, among those that wait.
  std::optional<std::int64_t> position_of(std::string_view project_id, const ProjectIds& running) const;

  bool empty() const { return entries_.empty(); }

  // These two answer whether that has changed anything.
  bool add(const QueueEntry& entry);
  bool remove(std::string_view project_id);
  void mark_active(std::string_view project_id);

  void clear();

  /// Waits until the file holds all that was changed by now. That never fails: a queue that can't be written is lost
  /// if the core is killed, which is the lesser harm.
  awaitable<void> until_saved() { return saving_.until_written(); }

  /// For when the disk may have room again: has it written if the last time has failed.
  void save_if_owed();

  awaitable<void> close();

 private:
  std::string to_text() const;

  std::map<std::string, QueueEntry, std::less<>> entries_;
  bool is_owed_ = false;  ///< the file holds an earlier queue
  WriteBehind saving_;
};

/// A line of the file that an earlier launch has left.
struct SavedEntry {
  std::string project_id;
  bool resume = false;
  bool was_active = false;
};

/// What can't be read is no saved queue.
std::vector<SavedEntry> read_saved(const std::filesystem::path& file);

}  // namespace qv_core::run
