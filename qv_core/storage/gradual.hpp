#pragma once

#include <fmt/format.h>

#include <chrono>
#include <cstdint>
#include <limits>
#include <span>
#include <string>
#include <thread>
#include <vector>

#include "qv_core/storage/database.hpp"

/// Changes to any number of rows, in short transactions. A single transaction for a million rows would block all other
/// writers for seconds, and its log would take as much disk as the database itself. After a failure, the rows that were
/// changed before it stay changed. Don't call these functions inside a transaction: all changes would become a part of
/// it.
namespace qv_core::storage {

inline constexpr std::chrono::milliseconds MAX_TRANSACTION_TIME(50);

/// Longer than a connection that has waited for one turn sleeps before it tries again, so that it gets the lock. See
/// `Database::wait_for_locks`.
inline constexpr std::chrono::milliseconds PAUSE_FOR_OTHERS(10);

/// Calls `change` with portions of `list`, each of which fits a statement, and returns the sum of what it returns.
template <class Element>
std::int64_t change_gradually(Database& db, const std::vector<Element>& list, const auto& change) {
  using Clock = std::chrono::steady_clock;
  const auto pieces = portions(list);
  std::int64_t changed = 0;
  for (auto piece = pieces.begin(); piece != pieces.end();) {
    if (piece != pieces.begin()) {
      std::this_thread::sleep_for(PAUSE_FOR_OTHERS);
    }
    db.transaction([&] {
      const Clock::time_point end = Clock::now() + MAX_TRANSACTION_TIME;
      do {
        changed += change(*piece);
      } while (++piece != pieces.end() && Clock::now() < end);
    });
  }
  return changed;
}

/// An UPDATE or DELETE that is made in pieces. Number its parameters, since both texts share one list of values, and
/// put the highest number into `where`, which is also used alone.
struct GradualChange {
  std::string table;
  std::string what;   ///< "UPDATE item SET state = ?1"
  std::string where;  ///< "state = ?2"
};

/// Returns the number of rows that were changed. The search for them doesn't block writers, so a row that begins to
/// match meanwhile may stay as it is.
template <class... Values>
std::int64_t change_gradually(Database& db, const GradualChange& change, const Values&... values) {
  constexpr std::size_t BATCH_SIZE = 20'000;
  const std::string search =
      fmt::format("SELECT rowid FROM {} WHERE ({}) AND rowid > ? ORDER BY rowid LIMIT ?", change.table, change.where);
  std::int64_t changed = 0;
  std::int64_t last = std::numeric_limits<std::int64_t>::min();
  while (true) {
    std::vector<std::int64_t> found;
    for (const Row& row : db.query(search, values..., last, BATCH_SIZE)) {
      found.push_back(row.get<std::int64_t>(0));
    }
    changed += change_gradually(db, found, [&](const auto& some) {
      return db.execute(
          fmt::format("{} WHERE ({}) AND rowid IN ({})", change.what, change.where, placeholders(some.size())),
          values..., some);
    });
    if (found.size() < BATCH_SIZE) {
      return changed;
    }
    last = found.back();
    std::this_thread::sleep_for(PAUSE_FOR_OTHERS);
  }
}

}  // namespace qv_core::storage
