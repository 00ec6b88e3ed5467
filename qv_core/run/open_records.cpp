#include "qv_core/run/open_records.hpp"

namespace qv_core::run {

ProjectRegistry& OpenRecords::Held::registry() {
  if (!open) {
    open.emplace(project_dir, plugin_id, destination);
  }
  open->db.take_over();
  return open->registry;
}

}  // namespace qv_core::run
