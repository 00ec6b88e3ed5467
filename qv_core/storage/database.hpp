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

/// One connection to an SQLite file, for one thread at a time. Every failure is a DatabaseError.
///
///   db.transaction([&] { db.execute("UPDATE item SET state = ? WHERE key = ?", ItemState::DONE, key); });
///   for (const Row& row : db.query("SELECT key, size FROM item WHERE state = ?", ItemState::DONE)) {
///     total += row.get<std::optional<std::int64_t>>("size").value_or(0);
///   }
///
/// A statement outside a transaction commits by itself. Statements are prepared once and kept by their text, so a
/// caller simply writes its SQL where it needs it; values are always parameters (see `Statement::bind`).
class Database {
  struct Connection;
  struct Kept;

 public:
  /// A statement under way: its rows, to be walked once. It holds the view of the database that it began with until it
  /// goes, so it lives in one scope, and never across a `co_await`.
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
    struct GiveBack {
      void operator()(Kept* kept) const;
    };

    explicit Rows(Kept& kept) : kept_(&kept) {}
    Statement& statement() const;

    std::unique_ptr<Kept, GiveBack> kept_;
  };

  /// Opens the file with none of the system's settings; `open_database` is the usual way. A file that is missing is
  /// created readable by its owner alone, and SQLite gives its side files the same.
  explicit Database(const std::filesystem::path& file);
  Database(Database&&) noexcept;
  Database& operator=(Database&&) noexcept;
  Database(const Database&) = delete;
  Database& operator=(const Database&) = delete;
  ~Database();

  /// Runs a statement to its end. For an INSERT, UPDATE or DELETE the answer is the number of rows that it changed.
  template <class... Values>
  std::int64_t execute(std::string_view sql, const Values&... values) {
    const Rows run = start(sql, Statement::Keeping::BORROW, values...);
    while (run.statement().step()) {
    }
    return changed_rows();
  }

  template <class... Values>
  [[nodiscard]] Rows query(std::string_view sql, const Values&... values) {
    return start(sql, Statement::Keeping::COPY, values...);
  }

  /// The first column of the first row. No row at all counts as NULL: only an optional takes it.
  template <class T, class... Values>
    requires(!std::same_as<T, std::string_view> && !std::same_as<T, std::optional<std::string_view>>)
  T value(std::string_view sql, const Values&... values) {
    const Rows run = start(sql, Statement::Keeping::BORROW, values...);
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

  /// Runs `work` in a transaction, which commits when `work` returns and is rolled back when anything throws. It can't
  /// be left open, not even for the length of a `co_await`: a coroutine is refused, since it would only
  /// begin after the commit.
  ///
  /// Inside another one, it is a part of that, which what it throws should end too.
  ///
  /// It takes the write lock at its start. One that took it at its first write would fail there at once, whatever the
  /// time-out, had another connection written since its first read.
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

  /// The id that the latest INSERT gave its row.
  std::int64_t last_row_id() const;

  /// Gives SQL a function of one text that always answers the same for the same text, and NULL for NULL.
  using TextFunction = std::string (*)(std::string_view);
  void define_function(const char* name, TextFunction function);

  /// Where it lies, as a whole path.
  std::filesystem::path file() const;

  /// A statement that meets another connection's lock waits for it as long as `is_worth_it` returns true, and throws a
  /// DatabaseError then. At first it looks for the lock every millisecond, later less often: SQLite's own time-out soon
  /// sleeps for 100 ms, so it misses the moments between the transactions of somebody who writes a lot.
  using IsWorthWaiting = std::function<bool(std::chrono::milliseconds waited)>;
  void wait_for_locks(IsWorthWaiting is_worth_it);

  /// Whether another connection is writing at this moment, so that a transaction would have to wait.
  bool is_locked();

  /// From now on, no commit waits for the disk, and none moves the write-ahead log into the file. Both is left to
  /// whoever hears of the commits, with the log's length in pages. One that was made through `value`, with RETURNING,
  /// is heard of only when a later statement ends.
  using OnCommit = std::function<void(std::int64_t log_pages)>;
  void leave_log_to(OnCommit on_commit);

  /// It is for the thread that opened it, until another one takes it over. Nobody else may be using it then.
  void take_over();

  /// The last connection to close moves the write-ahead log into the file. After this call, this one doesn't.
  void leave_as_found();

  /// Closes it ahead of its scope's end, and never fails. Every later use is a DatabaseError.
  void close();

 private:
  template <class... Values>
  Rows start(std::string_view sql, Statement::Keeping keeping, const Values&... values) {
    Rows rows(prepare(sql));
    rows.statement().bind(keeping, values...);
    return rows;
  }
  Kept& prepare(std::string_view sql);
  Connection& connection() const;
  sqlite3* handle() const;
  std::int64_t changed_rows() const;
  void roll_back();

  std::unique_ptr<Connection> connection_;
};

}  // namespace qv_core::storage
