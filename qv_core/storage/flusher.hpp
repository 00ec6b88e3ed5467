#pragma once

#include <cstdint>
#include <memory>

#include "qv_core/storage/database.hpp"
#include "qv_core/support/write_behind.hpp"
#include "qv_sdk/loop/background.hpp"
#include "qv_sdk/loop/thread_pool.hpp"
#include "qv_sdk/platform/file.hpp"

namespace qv_core::storage {

/// Lets the loop commit to the core's database without waiting for the disk. Belongs to the loop's thread.
///
/// SQLite writes each commit to a log beside the database, and by default waits until that is on the disk. Here the
/// pool waits instead: it flushes the log right away, for all commits that have come by then. A power cut can lose the
/// latest commits, but never one without those after it, and never harms the database. So await `until_flushed` before
/// a response that confirms a change, and before a step that can't be undone if the change is lost.
///
/// When the log has become long, the pool moves it into the database and begins a new one. Only then may a commit have
/// to wait for the disk after all. So this is done rarely, and only after a lull in the commits, unless the log has
/// become far too long.
class Flusher {
 public:
  /// In pages of 4 KB. A run writes some ten of them.
  static constexpr std::int64_t LONG_LOG = 16'384;

  Flusher(Database& db, loop::Executor executor, loop::ThreadPool& pool, qv_sdk::Clock& clock,
          std::int64_t long_log = LONG_LOG);

  /// Starts the flushing. Before this call, commits wait for the disk.
  void start();

  /// Returns once all that is committed by now is on the disk. Throws if flushing has failed, and from then on until
  /// the core is started again.
  awaitable<void> until_flushed() { return flushing_.until_written(); }

  /// Flushes what is left. Call this before the database is closed.
  awaitable<void> close();

 private:
  awaitable<ClockSeconds> keep_log_short();

  Database& db_;
  loop::Executor executor_;
  loop::ThreadPool& pool_;
  qv_sdk::Clock& clock_;
  const std::int64_t long_log_;
  std::shared_ptr<qv_sdk::platform::File> log_;
  std::int64_t log_pages_ = 0;
  ClockSeconds last_commit_{0.0};
  WriteBehind flushing_;
  loop::PeriodicTask shortening_;
};

}  // namespace qv_core::storage
