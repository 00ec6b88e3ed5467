#include "qv_core/run/run_records.hpp"

#include "qv_sdk/support/logger.hpp"

namespace qv_core::run {
namespace {

constexpr qv_sdk::Logger LOG("qv_core.run.open_records");

}  // namespace

awaitable<ApplyResult> RunRecords::apply(std::vector<qv_sdk::text::JsonArray> frames) {
  const auto shared = std::make_shared<const std::vector<qv_sdk::text::JsonArray>>(std::move(frames));
  const FoundFiles found = co_await disk_->run([shared, destination = state_->destination, mount = mount_] {
    return find_files_of(*shared, destination, mount);
  });
  co_return co_await with([shared, found](ProjectRegistry& project) { return project.apply(*shared, found); });
}

/// The callback may refer to `held`, which owns this object.
RunRecords::Connection::Connection(State& held)
    : db(storage::open_project_db(held.project_dir, {.keeps_waiting = [&held] { return held.keeps_waiting(); }})),
      registry(db, held.plugin_id, held.destination, held.run_began) {}

bool RunRecords::State::keeps_waiting() {
  if (is_patient && !std::exchange(has_told_of_lock, true)) {
    LOG.warning("a run waits for the records in {}, which another program has locked", project_dir.string());
  }
  return is_patient;
}

ProjectRegistry& RunRecords::State::registry() {
  if (!open) {
    open.emplace(*this);
  }
  open->db.take_over();
  return open->registry;
}

}  // namespace qv_core::run
