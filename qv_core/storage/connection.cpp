#include "qv_core/storage/connection.hpp"

#include <fmt/core.h>

#include <chrono>
#include <mutex>
#include <thread>

#include "qv_core/support/path_mutex.hpp"
#include "qv_sdk/platform/private_files.hpp"
#include "qv_sdk/text/unicode.hpp"

namespace qv_core::storage {
namespace {

constexpr std::chrono::milliseconds RETRY_INTERVAL(2);

/// Retries while the database is busy. The switch reads the file and then writes it, and SQLite's own time-out doesn't
/// cover that step: it fails at once if another connection is opening the same new file.
void set_journal_mode(Database& db, const Database::IsWorthWaiting& is_worth_waiting) {
  using namespace std::chrono;
  const steady_clock::time_point began = steady_clock::now();
  while (true) {
    try {
      db.execute(fmt::format("PRAGMA journal_mode = {}", JOURNAL_MODE));
      return;
    } catch (const DatabaseError& error) {
      if (!error.is_busy() || !is_worth_waiting(duration_cast<milliseconds>(steady_clock::now() - began))) {
        throw;
      }
    }
    std::this_thread::sleep_for(RETRY_INTERVAL);
  }
}

Database open(const std::filesystem::path& path, std::span<const Migration> migrations, const OpenOptions& options,
              bool is_exclusive) {
  const auto is_worth_waiting = [keeps_waiting = options.keeps_waiting](std::chrono::milliseconds waited) {
    return waited.count() < BUSY_TIMEOUT_MS || (keeps_waiting && keeps_waiting());
  };
  Database db(path);
  db.wait_for_locks(is_worth_waiting);  // first: all that follows may meet a lock
  if (is_exclusive) {
    db.execute("PRAGMA locking_mode = EXCLUSIVE");
  }
  check_version(db, migrations);  // before the journal mode, which is written into the file
  set_journal_mode(db, is_worth_waiting);
  db.execute("PRAGMA foreign_keys = ON");
  db.define_function("qv_fold", qv_sdk::text::casefold);
  db.define_function("qv_search_form", qv_sdk::text::search_form);
  migrate(db, migrations);
  return db;
}

}  // namespace

Database open_database(const std::filesystem::path& path, std::span<const Migration> migrations,
                       const OpenOptions& options) {
  if (options.create_parents && path.has_parent_path()) {
    qv_sdk::platform::create_private_folder(path.parent_path());
  }
  try {
    return open(path, migrations, options, /*is_exclusive=*/false);
  } catch (const DatabaseError& error) {
    if (!options.allow_exclusive_mode || !error.is_out_of_space()) {
      throw;
    }
  }
  // Two connections that open it at once in exclusive mode would each keep a lock, and wait for the other's until both
  // give up.
  const std::lock_guard lock(mutex_for(path));
  return open(path, migrations, options, /*is_exclusive=*/true);
}

}  // namespace qv_core::storage
