#include "qv_core/run/groups.hpp"

#include <set>

#include "qv_sdk/support/logger.hpp"
#include "qv_sdk/text/quote.hpp"
#include "qv_sdk/text/trim.hpp"

namespace qv_core::run {
namespace {

using namespace qv_sdk::text;

constexpr qv_sdk::Logger LOG("qv_core.run.registry");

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

void store_group(storage::Database& project_db, std::string_view plugin_id, const JsonObject& record) {
  const std::string given = optional_text(record["id"]).value_or("");
  const std::string_view id = trim(given);
  if (id.empty()) {
    LOG.warning("ignoring a group with no id");
    return;
  }
  std::optional<std::string> parent = optional_text(record["parent"]);
  if (parent) {
    parent = trim(*parent);
  }
  if (would_cycle(project_db, id, parent)) {
    LOG.warning("ignoring group {}: parent {} would make a cycle", quote(id), quote(*parent));
    parent.reset();
  }
  project_db.execute(
      "INSERT INTO item_group (id, parent_id, name, plugin_id) VALUES (?,?,?,?) "
      "ON CONFLICT(id) DO UPDATE SET name = excluded.name, parent_id = excluded.parent_id",
      id, parent, optional_text(record["name"]).value_or(std::string(id)), plugin_id);
}

}  // namespace qv_core::run
