#include "qv_core/run/open_records.hpp"

namespace qv_core::run {

awaitable<Written> OpenRecords::apply(std::vector<qv_sdk::text::JsonArray> frames) {
  const auto shared = std::make_shared<const std::vector<qv_sdk::text::JsonArray>>(std::move(frames));
  const FileSizes sizes = co_await pool_.run(
      [shared, destination = held_->destination] { return sizes_of_files_in(*shared, destination); });
  co_return co_await with([shared, sizes](ProjectRegistry& project) { return project.apply(*shared, sizes); });
}

ProjectRegistry& OpenRecords::Held::registry() {
  if (!open) {
    open.emplace(project_dir, plugin_id, destination);
  }
  open->db.take_over();
  return open->registry;
}

}  // namespace qv_core::run
