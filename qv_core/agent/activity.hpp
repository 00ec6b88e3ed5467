#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "qv_core/events.hpp"
#include "qv_core/storage/database.hpp"
#include "qv_sdk/text/enumeration.hpp"
#include "qv_sdk/text/json.hpp"

namespace qv_core::agent {

inline constexpr std::int64_t CEILING = 5000;  ///< most rows that are kept, and that `rows_since` returns
inline constexpr std::int64_t PAGE = 500;      ///< rows that it returns by default

/// How a call of a tool has ended.
enum class Outcome { OK, ERROR, CRASH, TIMEOUT, STOPPED };
constexpr auto texts_of(Outcome) {
  return std::to_array<std::string_view>({"ok", "error", "crash", "timeout", "stopped"});
}

/// One call of a tool, for a person to read: a sentence instead of the arguments and the result.
struct ActivityRow {
  std::string tool;
  Outcome outcome = Outcome::OK;
  std::string line_key;
  qv_sdk::text::JsonObject line_params{};
  std::optional<std::string> plugin{};  ///< empty for a tool of the core's, or one that doesn't exist
  std::string client{};
  std::optional<std::string> code{};  ///< of a refusal
  std::optional<std::string> site{};
  bool off_site = false;
  std::optional<std::string> page{};
  std::optional<std::string> ask{};

  bool operator==(const ActivityRow&) const = default;
};

struct StoredRow {
  std::int64_t seq;
  std::string at;
  ActivityRow row;
};

/// What the agent has done, for a person to read. An event says only up to which number there are rows, since a client
/// may miss one. The client then asks for the rows that it lacks.
///
/// Belongs to the loop's thread. Throws as `storage::Database` does.
class AgentActivity {
 public:
  AgentActivity(storage::Database& core_db, Broadcaster& events, std::int64_t max_rows = CEILING)
      : db_(core_db), events_(events), max_rows_(max_rows) {}

  /// Returns the row's number, which no other row ever gets.
  std::int64_t add(const ActivityRow& row);

  /// Deletes all rows, and returns how many there were.
  std::int64_t clear();

  /// Returns the highest number of a row, or 0 if there is none.
  std::int64_t up_to() const;

  /// Returns the first rows after the number `since`, or the latest ones without it. The oldest row comes first.
  std::vector<StoredRow> rows_since(std::optional<std::int64_t> since, std::int64_t limit = PAGE) const;

 private:
  storage::Database& db_;
  Broadcaster& events_;
  std::int64_t max_rows_;
};

}  // namespace qv_core::agent
