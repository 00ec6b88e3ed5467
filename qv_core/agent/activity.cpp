/*
 * Keeps a bounded record of what agents did, in one table ordered by a growing number, `seq`.
 * Adding a row hides logins, shortens long texts, drops the oldest rows and then publishes the new
 * number. Readers name the last number they have and get what came after it, or name none and get
 * the newest rows. Clearing publishes an event of the same kind, with a mark of its own.
 */
#include "qv_core/agent/activity.hpp"

#include <algorithm>

#include "qv_core/agent/state.hpp"
#include "qv_core/isotime.hpp"
#include "qv_core/sources.hpp"
#include "qv_core/storage/stored_json.hpp"
#include "qv_sdk/support/logger.hpp"
#include "qv_sdk/text/utf8.hpp"

namespace qv_core::agent {
namespace {

namespace text = qv_sdk::text;
using storage::Row;

constexpr qv_sdk::Logger LOG("qv_core.agent.activity");

// In characters. An agent may have sent megabytes, and a person reads the rows by the thousand.
constexpr std::size_t MAX_TOOL_LENGTH = 64;
constexpr std::size_t MAX_PARAMETER_LENGTH = 1000;

// The length is that of the value as text. A longer value becomes a string, even if it was a list
// or an object; a shorter one keeps its type.
text::Json shorten(const text::Json& value) {
  const std::string words = to_text(value);
  return text::length(words) > MAX_PARAMETER_LENGTH ? text::Json(text::truncated(words, MAX_PARAMETER_LENGTH)) : value;
}

// Logins are hidden before the cut, which might otherwise leave part of one that is no longer
// recognized.
std::optional<std::string> shorten(const std::optional<std::string>& words) {
  return words ? std::optional<std::string>(text::truncated(hide_logins(*words), MAX_PARAMETER_LENGTH)) : std::nullopt;
}

StoredRow read_row(const Row& row) {
  return {.seq = row.get<std::int64_t>("seq"),
          .at = row.get<std::string>("at"),
          .row = {.tool = row.get<std::string>("tool"),
                  .outcome = row.get<Outcome>("outcome"),
                  .line_key = row.get<std::string>("line_key"),
                  .line_params = storage::read_stored_object(row, "line_params", "the agent's activity"),
                  .plugin = row.get<std::optional<std::string>>("plugin"),
                  .client = row.get<std::string>("client"),
                  .code = row.get<std::optional<std::string>>("code"),
                  .site = row.get<std::optional<std::string>>("site"),
                  .off_site = row.get<bool>("off_site"),
                  .page = row.get<std::optional<std::string>>("page"),
                  .ask = row.get<std::optional<std::string>>("ask")}};
}

}  // namespace

std::int64_t AgentActivity::add(const ActivityRow& row) {
  // Logins are hidden in the whole object first, and then each of its values is shortened by
  // itself.
  const auto params = text::object_of(hide_logins(row.line_params),
                                      [](const auto& /*name*/, const text::Json& value) { return shorten(value); });
  db_.execute(
      "INSERT INTO agent_activity (at, client, plugin, tool, outcome, code, line_key, line_params, site, off_site, "
      "page, ask) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)",
      iso_now<std::chrono::microseconds>(), text::truncated(row.client, MAX_CLIENT_LENGTH), row.plugin,
      text::truncated(row.tool, MAX_TOOL_LENGTH), row.outcome, row.code, row.line_key, storage::stored_text(params),
      shorten(row.site), row.off_site, shorten(row.page), shorten(row.ask));
  // Must follow the insertion directly, before another one changes the last number.
  const std::int64_t seq = db_.last_row_id();
  // With room for 1000 rows and a new number 1500, rows up to 500 go and 501 to 1500 stay. Until
  // the numbers exceed the room, nothing is deleted.
  db_.execute("DELETE FROM agent_activity WHERE seq <= ?", seq - max_rows_);
  events_.publish(AGENT_ACTIVITY, {{"up_to", seq}});
  return seq;
}

std::int64_t AgentActivity::clear() {
  const std::int64_t count = db_.execute("DELETE FROM agent_activity");
  // The number is read after the deletion, when an empty table gives 0. The mark tells readers to
  // drop the rows they hold.
  events_.publish(AGENT_ACTIVITY, {{"up_to", up_to()}, {"cleared", true}});
  return count;
}

std::int64_t AgentActivity::up_to() const {
  // MAX gives NULL for an empty table, which wouldn't fit the integer.
  return db_.value<std::int64_t>("SELECT IFNULL(MAX(seq), 0) FROM agent_activity");
}

std::vector<StoredRow> AgentActivity::rows_since(std::optional<std::int64_t> since, std::int64_t limit) const {
  // A limit of zero or less still gives one row. The clamp needs `max_rows_` to be at least 1.
  const std::int64_t count = std::clamp<std::int64_t>(limit, 1, max_rows_);
  std::vector<StoredRow> rows;
  const auto add = [&](storage::Database::Rows found) {
    for (const Row& row : found) {
      // The attempt is made for each row, so that one bad row costs only itself.
      try {
        rows.push_back(read_row(row));
      } catch (const storage::DatabaseError& error) {  // written by a later version; the others are still of use
        LOG.warning("a row of the agent's activity can't be read: {}", error.what());
      }
    }
  };
  if (since) {
    // The oldest come first, so a reader that is far behind can go on from the last number it got
    // without skipping any.
    add(db_.query("SELECT * FROM agent_activity WHERE seq > ? ORDER BY seq LIMIT ?", *since, count));
  } else {
    // The inner query picks the newest rows and the outer one puts them in rising order: of rows 1
    // to 10, a count of 3 gives 8, 9, 10.
    add(db_.query("SELECT * FROM (SELECT * FROM agent_activity ORDER BY seq DESC LIMIT ?) ORDER BY seq", count));
  }
  return rows;
}

}  // namespace qv_core::agent
