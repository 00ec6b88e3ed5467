/*
 * Keeps the tree of groups in the project's database sound, whatever order its records come in. A
 * mention and an announcement are both inserts that allow for an existing row, so either can come
 * first: a mention leaves a row that belongs to `NOBODY`, and the announcement takes it over.
 * Before a parent is stored, its chain of ancestors is walked to keep cycles out. Rows that still
 * belong to `NOBODY` are the ones that get a warning.
 */
#include "qv_core/run/groups.hpp"

#include <set>

#include "qv_sdk/support/logger.hpp"
#include "qv_sdk/text/quote.hpp"
#include "qv_sdk/text/trim.hpp"

namespace qv_core::run {
namespace {

using namespace qv_sdk::text;

constexpr qv_sdk::Logger LOG("qv_core.run.registry");

constexpr std::string_view NOBODY;  ///< stands for the plug-in of a group that was never announced

// Climbs from `parent` towards the root until an id turns up twice. `seen` starts with the group
// itself: if a has the parent b and b is now announced with the parent a, the climb from a reaches
// b, which is in `seen` already. As each step has to add a new id, the loop ends even on a table
// that holds a cycle.
bool would_cycle(storage::Database& db, std::string_view group, std::optional<std::string> parent) {
  std::set<std::string, std::less<>> seen{std::string(group)};
  while (parent) {
    if (!seen.insert(*parent).second) {
      return true;
    }
    parent = db.value<std::optional<std::string>>("SELECT parent_id FROM item_group WHERE id = ?", *parent);
  }
  return false;
}

}  // namespace

std::optional<std::string> parent_in(const JsonObject& record) {
  const std::string text = optional_text(record["parent"]).value_or("");
  // A view into `text`, so `text` has to outlive it; the return below makes a copy.
  const std::string_view id = trim(text);
  return id.empty() ? std::nullopt : std::optional<std::string>(id);
}

void expect_group(storage::Database& project_db, std::string_view id) {
  // `?1` serves as id and as name. A row that exists keeps its name, parent and plug-in.
  project_db.execute("INSERT INTO item_group (id, name, plugin_id) VALUES (?1, ?1, ?2) ON CONFLICT(id) DO NOTHING", id,
                     NOBODY);
}

void store_group(storage::Database& project_db, std::string_view plugin_id, const JsonObject& record) {
  const std::string text = optional_text(record["id"]).value_or("");
  const std::string_view id = trim(text);
  if (id.empty()) {
    LOG.warning("ignoring a group with no id");
    return;
  }
  std::optional<std::string> parent = parent_in(record);
  if (would_cycle(project_db, id, parent)) {
    LOG.warning("ignoring group {}: parent {} would make a cycle", quote(id), quote(*parent));
    parent.reset();
  }
  if (parent) {
    expect_group(project_db, *parent);
  }
  // The plug-in is replaced only while it is `NOBODY`, so the first plug-in to announce a group
  // stays its owner. Name and parent follow the latest announcement.
  project_db.execute(
      "INSERT INTO item_group (id, parent_id, name, plugin_id) VALUES (?1, ?2, ?3, ?4) "
      "ON CONFLICT(id) DO UPDATE SET name = excluded.name, parent_id = excluded.parent_id, "
      "plugin_id = IIF(plugin_id = ?5, excluded.plugin_id, plugin_id)",
      id, parent, optional_text(record["name"]).value_or(std::string(id)), plugin_id, NOBODY);
}

void warn_of_missing_groups(storage::Database& project_db, std::string_view run_id) {
  constexpr std::int64_t MAX_LOGGED = 100;  // each file may name one of its own, and the log has to hold more than that
  const qv_sdk::Logger log = LOG.of_run(run_id);
  std::int64_t groups = 0;
  for (const storage::Row& row : project_db.query("SELECT id FROM item_group WHERE plugin_id = ?", NOBODY)) {
    // Beyond the limit the loop only counts: of 130 groups, 100 get a line each, and the last line
    // says 30 more.
    if (++groups > MAX_LOGGED) {
      continue;
    }
    const auto id = row.get<std::string>(0);
    const auto files = project_db.value<std::int64_t>("SELECT COUNT(*) FROM item WHERE group_id = ?", id);
    // A group that only other groups name has no file to show as an example.
    const auto file =
        project_db.value<std::optional<std::string>>("SELECT key FROM item WHERE group_id = ? LIMIT 1", id);
    log.warning("group {} was never announced. Files that name it: {}{}", quote(id), files,
                file ? ", such as " + quote(*file) : "");
  }
  if (groups > MAX_LOGGED) {
    log.warning("{} more groups were never announced", groups - MAX_LOGGED);
  }
}

}  // namespace qv_core::run
