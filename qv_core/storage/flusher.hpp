#pragma once

#include <cstdint>
#include <memory>

#include "qv_core/storage/database.hpp"
#include "qv_core/support/write_behind.hpp"
#include "qv_sdk/loop/background.hpp"
#include "qv_sdk/loop/pool.hpp"
#include "qv_sdk/platform/file.hpp"

namespace qv_core::storage {

/// Lets the loop commit to its own database without waiting for the disk.
///
/// SQLite writes each commit to a log beside the database, and would then wait until that is on the disk. Here the pool
/// does so, at once and for all commits that have come by then. A power cut can take the last commits, in the order in
/// which they came, and never harms the database. So two kinds of steps await `until_flushed` first: an answer that
/// confirms a change, and whatever can't be undone once the change is lost.
///
/// When the log has become long, the pool moves it into the database and begins a new one. That is the one moment in
/// which a commit may have to wait for the disk after all, so it is rare, and comes when nobody has committed for a
/// while, unless the log has become far too long.
class Flusher {
 public:
  /// In pages of 4 KB, of which a run takes some ten.
  static constexpr std::int64_t LONG_LOG = 16'384;

  Flusher(Database& db, loop::Executor executor, loop::Pool& pool, qv_sdk::Clock& clock,
          std::int64_t long_log = LONG_LOG);

  /// Until then, commits wait for the disk.
  void start();

  /// Waits until all that is committed by now is on the disk. Once that has failed, it fails until the next start.
  awaitable<void> until_flushed() { return flushing_.until_written(); }

  /// Flushes what is left. The database can be closed then.
  awaitable<void> close();

 private:
  awaitable<ClockSeconds> keep_log_short();

  Database& db_;
  loop::Executor executor_;
  loop::Pool& pool_;
  qv_sdk::Clock& clock_;
  const std::int64_t long_log_;
  std::shared_ptr<qv_sdk::platform::File> log_;
  std::int64_t log_pages_ = 0;
  ClockSeconds last_commit_{0.0};
  WriteBehind flushing_;
  loop::BackgroundLoop shortening_;
};

}  // namespace qv_core::storage
