#include "qv_core/storage/flusher.hpp"

#include <fmt/core.h>

#include "qv_core/storage/connection.hpp"
#include "qv_core/storage/migrations.hpp"
#include "qv_sdk/loop/closing.hpp"

namespace qv_core::storage {
namespace {

namespace fs = std::filesystem;

constexpr ClockSeconds CHECK_INTERVAL{60.0};
constexpr ClockSeconds QUIET_TIME{10.0};
constexpr std::int64_t FORCE_FACTOR = 4;  // how many times longer the log may become while commits keep coming

/// Makes the first commit of a new log, which changes nothing. Even with `synchronous = NORMAL`, SQLite makes that
/// commit wait for the disk, since remains of the old log could otherwise pass for a part of the new one.
void begin_log(Database& db) { db.execute(fmt::format("PRAGMA user_version = {}", current_version(db))); }

bool move_log(Database& db, std::string_view mode) {
  for (const Row& row : db.query(fmt::format("PRAGMA wal_checkpoint({})", mode))) {
    return row.get<std::int64_t>("log") == row.get<std::int64_t>("checkpointed");
  }
  return false;
}

/// Moves the log into the database and begins a new one. Uses a connection of its own, so that the loop's stays free.
/// `is_forced` blocks writers, so that the checkpoint finishes although commits keep coming.
void start_log_over(const fs::path& file, bool is_forced) {
  Database db(file);
  db.execute(fmt::format("PRAGMA busy_timeout = {}", BUSY_TIMEOUT_MS));
  db.execute("PRAGMA synchronous = NORMAL");
  db.execute("PRAGMA journal_size_limit = 0");  // frees the disk space of the long log
  if (move_log(db, "PASSIVE") && (!is_forced || move_log(db, "TRUNCATE"))) {
    begin_log(db);
  }
}

}  // namespace

Flusher::Flusher(Database& db, loop::Executor executor, loop::ThreadPool& pool, qv_sdk::Clock& clock,
                 std::int64_t long_log)
    : db_(db),
      executor_(std::move(executor)),
      pool_(pool),
      clock_(clock),
      long_log_(long_log),
      flushing_(executor_, "the flushing of the core's database",
                [this] { return pool_.run([log = log_] { log->flush(); }); }),
      shortening_("the log of the core's database", clock_, [this] { return keep_log_short(); }) {}

void Flusher::start() {
  db_.execute("PRAGMA wal_autocheckpoint = 0");  // or a long log of a killed core would be moved right here
  begin_log(db_);
  log_ = std::make_shared<qv_sdk::platform::File>(fs::path(db_.file()) += "-wal", qv_sdk::platform::File::Use::READ);
  db_.delegate_flushing([this](std::int64_t pages) {
    log_pages_ = pages;
    last_commit_ = clock_.monotonic();
    flushing_.note_change();
  });
  shortening_.start(executor_);
}

/// Starts the log over only rarely: nobody else can commit while the new log's first commit waits for the disk.
awaitable<ClockSeconds> Flusher::keep_log_short() {
  const bool is_quiet = clock_.monotonic() - last_commit_ >= QUIET_TIME;
  if (log_pages_ >= long_log_ * (is_quiet ? 1 : FORCE_FACTOR)) {
    co_await until_flushed();  // throws if a flush has failed: a log with a gap on the disk could be left half moved
    log_pages_ = 0;            // until the next commit reports it
    co_await pool_.run([file = db_.file(), is_quiet] { start_log_over(file, !is_quiet); });
  }
  co_return CHECK_INTERVAL;
}

awaitable<void> Flusher::close() {
  return loop::close_in_order({
      {"the log of the core's database", [this] { return shortening_.stop(); }},
      {"the flushing of the core's database", [this] { return flushing_.close(); }},
  });
}

}  // namespace qv_core::storage
