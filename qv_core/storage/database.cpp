#include "qv_core/storage/database.hpp"

#include <sqlite3.h>

#include <algorithm>
#include <thread>
#include <unordered_map>

#include "qv_sdk/platform/private_files.hpp"
#include "qv_sdk/support/logger.hpp"
#include "qv_sdk/text/percent.hpp"

namespace qv_core::storage {
namespace {

constexpr qv_sdk::Logger LOG("qv_core.storage.database");

/// Statements whose text is put together for each call would otherwise pile up for the life of the core.
constexpr std::size_t MAX_CACHED = 128;

struct Close {
  void operator()(sqlite3* handle) const { sqlite3_close_v2(handle); }
};

struct HashOfText : std::hash<std::string_view> {
  using is_transparent = void;
};

/// SQLite counts every allocation of the process under one lock, for numbers that nobody here reads. This must be the
/// first call to SQLite.
void switch_off_statistics() { [[maybe_unused]] static const int result = sqlite3_config(SQLITE_CONFIG_MEMSTATUS, 0); }

void call_text_function(sqlite3_context* call, int /*count*/, sqlite3_value** arguments) {
  if (sqlite3_value_type(*arguments) == SQLITE_NULL) {
    return;
  }
  const auto function = reinterpret_cast<Database::TextFunction>(sqlite3_user_data(call));
  const auto* first = reinterpret_cast<const char*>(sqlite3_value_text(*arguments));
  try {
    const std::string result = function({first, static_cast<std::size_t>(sqlite3_value_bytes(*arguments))});
    sqlite3_result_text64(call, result.data(), result.size(), SQLITE_TRANSIENT, SQLITE_UTF8);
  } catch (const std::exception& error) {  // an exception must not pass through SQLite's C code
    sqlite3_result_error(call, error.what(), -1);
  }
}

}  // namespace

struct Database::CachedStatement {
  Statement statement;
  std::uint64_t last_use = 0;
  bool is_running = false;
};

struct Database::Connection {
  std::thread::id owner = std::this_thread::get_id();
  std::unique_ptr<sqlite3, Close> handle;
  /// By SQL text. One text has two statements if it was run again while its rows were still being read.
  std::unordered_multimap<std::string, CachedStatement, HashOfText, std::equal_to<>> cached;
  std::uint64_t uses = 0;
  OnCommit on_commit;
  IsWorthWaiting is_worth_waiting;
  std::chrono::steady_clock::time_point waiting_since;

  bool wait(bool has_waited) {
    using namespace std::chrono;
    const steady_clock::time_point now = steady_clock::now();
    if (!has_waited) {
      waiting_since = now;
    }
    const auto waited = duration_cast<milliseconds>(now - waiting_since);
    if (!is_worth_waiting(waited)) {
      return false;
    }
    std::this_thread::sleep_for(std::clamp(waited / 50, 1ms, 50ms));
    return true;
  }

  CachedStatement& find_or_prepare(std::string_view sql) {
    for (auto [same, end] = cached.equal_range(sql); same != end; ++same) {
      if (!same->second.is_running) {
        return same->second;
      }
    }
    if (cached.size() >= MAX_CACHED) {
      const auto oldest = std::ranges::min_element(
          cached, {}, [](const auto& entry) { return std::pair(entry.second.is_running, entry.second.last_use); });
      if (!oldest->second.is_running) {
        cached.erase(oldest);
      }
    }
    return cached.emplace(sql, CachedStatement{Statement(handle.get(), sql)})->second;
  }
};

Statement& Database::Rows::statement() const { return cached_->statement; }

void Database::Rows::ReturnToCache::operator()(CachedStatement* cached) const {
  cached->statement.reset();
  cached->is_running = false;
}

Database::Database() : connection_(std::make_unique<Connection>()) { switch_off_statistics(); }

Database::Database(const std::filesystem::path& file) : Database() {
  // SQLite gives some relative names a meaning of their own: ":memory:", and all that begins with "file:".
  const std::filesystem::path absolute = std::filesystem::absolute(file);
  qv_sdk::platform::create_private_file(absolute);
  open(absolute, SQLITE_OPEN_READWRITE);
}

Database Database::open_immutable(const std::filesystem::path& file) {
  Database db;
  db.open("file:" + qv_sdk::text::percent_encode(std::filesystem::absolute(file).string()) + "?immutable=1",
          SQLITE_OPEN_READONLY | SQLITE_OPEN_URI);
  return db;
}

void Database::open(const std::string& name, int flags) {
  sqlite3* opened = nullptr;
  const int result = sqlite3_open_v2(name.c_str(), &opened, flags | SQLITE_OPEN_NOMUTEX, nullptr);
  connection_->handle.reset(opened);
  if (result != SQLITE_OK) {
    throw DatabaseError(sqlite3_errmsg(opened));
  }
  sqlite3_limit(opened, SQLITE_LIMIT_VARIABLE_NUMBER, MAX_PARAMETERS);
}

Database::Database(Database&&) noexcept = default;
Database& Database::operator=(Database&&) noexcept = default;
Database::~Database() = default;

bool Database::in_transaction() const { return sqlite3_get_autocommit(handle()) == 0; }
std::int64_t Database::last_row_id() const { return sqlite3_last_insert_rowid(handle()); }
std::int64_t Database::changed_rows() const { return sqlite3_changes(handle()); }

void Database::define_function(const char* name, TextFunction function) {
  if (sqlite3_create_function(handle(), name, 1, SQLITE_UTF8 | SQLITE_DETERMINISTIC, reinterpret_cast<void*>(function),
                              call_text_function, nullptr, nullptr) != SQLITE_OK) {
    throw DatabaseError(sqlite3_errmsg(handle()));
  }
}

std::filesystem::path Database::file() const { return sqlite3_db_filename(handle(), "main"); }

void Database::wait_for_locks(IsWorthWaiting is_worth_it) {
  connection().is_worth_waiting = std::move(is_worth_it);
  const auto wait = [](void* waiting, int times) noexcept -> int {
    return static_cast<Connection*>(waiting)->wait(times > 0) ? 1 : 0;
  };
  sqlite3_busy_handler(handle(), wait, connection_.get());
}

bool Database::is_locked() {
  const IsWorthWaiting previous = std::exchange(connection().is_worth_waiting, [](auto /*waited*/) { return false; });
  bool is_busy = false;
  try {
    transaction([] {});
  } catch (const DatabaseError& error) {
    is_busy = error.is_busy();
  }
  connection_->is_worth_waiting = previous;
  return is_busy;
}

void Database::delegate_flushing(OnCommit on_commit) {
  execute("PRAGMA synchronous = NORMAL");
  connection_->on_commit = std::move(on_commit);
  const auto report = [](void* listener, sqlite3* /*handle*/, const char* /*name*/, int log_pages) noexcept {
    (*static_cast<OnCommit*>(listener))(log_pages);
    return SQLITE_OK;
  };
  sqlite3_wal_hook(handle(), report, &connection_->on_commit);  // replaces SQLite's own hook, which moves the log
}

void Database::keep_log_on_close() {
  // If the log is empty, this connection has created it by reading. An ordinary close then removes it, and moves
  // nothing.
  std::error_code missing;
  const auto logged = std::filesystem::file_size(sqlite3_filename_wal(sqlite3_db_filename(handle(), "main")), missing);
  if (!missing && logged > 0) {
    sqlite3_db_config(handle(), SQLITE_DBCONFIG_NO_CKPT_ON_CLOSE, 1, nullptr);
  }
}

void Database::move_to_this_thread() { connection_->owner = std::this_thread::get_id(); }

void Database::close() { connection_.reset(); }

Database::Connection& Database::connection() const {
  if (!connection_) {
    throw DatabaseError("the database is closed");
  }
  if (std::this_thread::get_id() != connection_->owner) {
    throw DatabaseError("a database is used only on the thread that opened it, or has taken it over");
  }
  return *connection_;
}

sqlite3* Database::handle() const { return connection().handle.get(); }

Database::CachedStatement& Database::prepare(std::string_view sql) {
  CachedStatement& cached = connection().find_or_prepare(sql);
  cached.is_running = true;
  cached.last_use = ++connection_->uses;
  return cached;
}

void Database::roll_back() {
  try {
    if (in_transaction()) {  // some failures, a full disk among them, have ended it already
      execute("ROLLBACK");
    }
  } catch (const DatabaseError& error) {  // the caller gets the failure that led here
    LOG.warning("a transaction could not be rolled back: {}", error.what());
  }
}

}  // namespace qv_core::storage
