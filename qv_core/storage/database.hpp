#pragma once

#include <chrono>
#include <concepts>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <iterator>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <type_traits>

#include "qv_core/storage/statement.hpp"
#include "qv_sdk/support/plain_function.hpp"

namespace qv_core::storage {

/// A connection to an SQLite file, for one thread at a time. Every function throws a DatabaseError if it fails.
///
///   db.transaction([&] { db.execute("UPDATE item SET state = ? WHERE key = ?", ItemState::DONE, key); });
///   for (const Row& row : db.query("SELECT key, size FROM item WHERE state = ?", ItemState::DONE)) {
///     total += row.get<std::optional<std::int64_t>>("size").value_or(0);
///   }
///
/// A statement outside a transaction commits by itself. Prepared statements are cached by their text, so write the SQL
/// where it is needed, and pass values only as parameters (see `Statement::bind`).
class Database {
  struct Connection;
  struct CachedStatement;

 public:
  /// The rows of a running statement, to be iterated once. The statement holds its snapshot of the database until the
  /// last row is read or this object is destroyed: keep it in one scope, and never across a `co_await`.
  class Rows {
   public:
    class Iterator {
     public:
      const Row& operator*() const { return statement_->row(); }
      void operator++() { statement_ = statement_->step() ? statement_ : nullptr; }
      bool operator==(std::default_sentinel_t /*end*/) const { return statement_ == nullptr; }

     private:
      friend Rows;
      explicit Iterator(Statement& statement) : statement_(&statement) { ++*this; }
      Statement* statement_;
    };

    Iterator begin() { return Iterator(statement()); }
    static std::default_sentinel_t end() { return {}; }

   private:
    friend Database;
    struct ReturnToCache {
      void operator()(CachedStatement* cached) const;
    };

    explicit Rows(CachedStatement& cached) : cached_(&cached) {}
    Statement& statement() const;

    std::unique_ptr<CachedStatement, ReturnToCache> cached_;
  };

  /// Opens the file with SQLite's defaults. Call `open_database` instead, which also applies the core's settings. A
  /// missing file is created, readable by its owner alone, and SQLite gives its side files the same permissions. If
  /// that fails, this throws a std::filesystem::filesystem_error.
  explicit Database(const std::filesystem::path& file);

  /// Opens a file for reading that nobody writes to meanwhile. Takes no locks, and creates no side files.
  static Database open_immutable(const std::filesystem::path& file);

  Database(Database&&) noexcept;
  Database& operator=(Database&&) noexcept;
  Database(const Database&) = delete;
  Database& operator=(const Database&) = delete;
  ~Database();

  /// Runs a statement to its end. After an INSERT, UPDATE or DELETE, returns the number of rows that it changed.
  template <class... Values>
  std::int64_t execute(std::string_view sql, const Values&... values) {
    const Rows run = start(sql, Statement::BindMode::BORROW, values...);
    while (run.statement().step()) {
    }
    return changed_rows();
  }

  template <class... Values>
  [[nodiscard]] Rows query(std::string_view sql, const Values&... values) {
    return start(sql, Statement::BindMode::COPY, values...);
  }

  /// Returns the first column of the first row. If there is no row, returns an empty optional, or throws if `T` isn't
  /// one.
  template <class T, class... Values>
    requires(!std::same_as<T, std::string_view> && !std::same_as<T, std::optional<std::string_view>>)
  T value(std::string_view sql, const Values&... values) {
    const Rows run = start(sql, Statement::BindMode::BORROW, values...);
    if (!run.statement().step()) {
      if constexpr (requires(T absent) { absent.has_value(); }) {
        return {};
      } else {
        throw DatabaseError("the statement gave no row");
      }
    }
    T first = run.statement().row().template get<T>(0);
    run.statement().finish();
    return first;
  }

  /// Runs `work` in a transaction. Commits when `work` returns, and rolls back if anything throws. `work` can't be a
  /// coroutine, which would only begin after the commit. So no transaction stays open across a `co_await`.
  ///
  /// Inside another transaction, `work` becomes a part of that one and has no rollback of its own: let what it throws
  /// end the outer transaction too.
  ///
  /// Takes the write lock at the start. Taking it at the first write would fail at once, whatever the time-out,
  /// whenever another connection has written since the first read.
  template <qv_sdk::PlainFunction Work>
  auto transaction(Work&& work) {
    if (in_transaction()) {
      return std::forward<Work>(work)();
    }
    execute("BEGIN IMMEDIATE");
    try {
      if constexpr (std::is_void_v<std::invoke_result_t<Work>>) {
        std::forward<Work>(work)();
        execute("COMMIT");
      } else {
        auto result = std::forward<Work>(work)();
        execute("COMMIT");
        return result;
      }
    } catch (...) {
      roll_back();
      throw;
    }
  }
  bool in_transaction() const;

  /// Returns the rowid of the latest INSERT.
  std::int64_t last_row_id() const;

  /// Defines an SQL function of one text. `function` must return the same for the same text every time. NULL gives
  /// NULL.
  using TextFunction = std::string (*)(std::string_view);
  void define_function(const char* name, TextFunction function);

  /// Returns the absolute path of the database file.
  std::filesystem::path file() const;

  /// Makes a statement that meets another connection's lock wait for as long as `is_worth_it` returns true, and then
  /// throw a DatabaseError. It tries again every millisecond at first, and later less often. SQLite's own time-out soon
  /// sleeps for 100 ms, and so misses the moments between the transactions of a busy writer.
  using IsWorthWaiting = std::function<bool(std::chrono::milliseconds waited)>;
  void wait_for_locks(IsWorthWaiting is_worth_it);

  /// Returns whether another connection is writing at this moment, so that a transaction would have to wait.
  bool is_locked();

  /// From now on, commits neither wait for the disk nor move the write-ahead log into the database file. `on_commit`,
  /// which is called with the log's length in pages, has to see to both, and must not throw. A commit that was made
  /// through `value`, with RETURNING, is only reported when a later statement ends. The first commit of a new log still
  /// waits for the disk.
  using OnCommit = std::function<void(std::int64_t log_pages)>;
  void delegate_flushing(OnCommit on_commit);

  /// Makes the calling thread the owner of the connection. At first, that is the thread that opened it. On any other
  /// thread, all functions but this one and `close` throw a DatabaseError. The previous owner must not be using the
  /// connection during this call, and the connection must be open.
  void move_to_this_thread();

  /// Makes this connection leave the write-ahead log as it is when it closes. By default, the last connection to close
  /// moves the log into the database file.
  void keep_log_on_close();

  /// Closes the connection before it is destroyed. Never throws. Later statements throw a DatabaseError.
  void close();

 private:
  Database();
  void open(const std::string& name, int flags);

  template <class... Values>
  Rows start(std::string_view sql, Statement::BindMode bind_mode, const Values&... values) {
    Rows rows(prepare(sql));
    rows.statement().bind(bind_mode, values...);
    return rows;
  }
  CachedStatement& prepare(std::string_view sql);
  Connection& connection() const;
  sqlite3* handle() const;
  std::int64_t changed_rows() const;
  void roll_back();

  std::unique_ptr<Connection> connection_;
};

}  // namespace qv_core::storage
