/*
 * Searches the destination before it queues the work that locks the records, and opens their
 * database on demand.
 */
#include "qv_core/run/open_records.hpp"

namespace qv_core::run {

awaitable<Written> OpenRecords::apply(std::vector<qv_sdk::text::JsonArray> frames) {
  // Owned jointly, since work in the pool may outlive a cancelled call.
  const auto shared = std::make_shared<const std::vector<qv_sdk::text::JsonArray>>(std::move(frames));
  const FoundFiles found =
      co_await pool_.run([shared, destination = held_->destination] { return find_files_of(*shared, destination); });
  co_return co_await with([shared, found](ProjectRegistry& project) { return project.apply(*shared, found); });
}

ProjectRegistry& OpenRecords::Held::registry() {
  // Empty again once work has failed or `close` has run, so this reopens it. The caller must hold
  // `mutex`.
  if (!open) {
    open.emplace(project_dir, plugin_id, destination);
  }
  open->db.take_over();
  return open->registry;
}

}  // namespace qv_core::run
