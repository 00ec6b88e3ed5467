/*
 * Finds the files that frames name on the threads of their disk, and only then writes the frames
 * to the records in the pool. Each piece of work there gets the registry from the shared state,
 * which opens the connection on first use and keeps it for later work. `with` holds the state's
 * mutex meanwhile, so the connection may change threads but serves one at a time.
 */
#include "qv_core/run/run_records.hpp"

#include "qv_sdk/support/logger.hpp"

namespace qv_core::run {
namespace {

constexpr qv_sdk::Logger LOG("qv_core.run.run_records");

}  // namespace

awaitable<ApplyResult> RunRecords::apply(std::vector<qv_sdk::text::JsonArray> frames) {
  // Both steps share one unchanging copy, which stays alive even if the caller is cancelled while
  // a step is running.
  const auto shared = std::make_shared<const std::vector<qv_sdk::text::JsonArray>>(std::move(frames));
  const FoundFiles found = co_await disk_threads_->run([shared, destination = state_->destination, mount = mount_] {
    return find_files_of(*shared, destination, mount);
  });
  co_return co_await with([shared, found](ProjectRegistry& project) { return project.apply(*shared, found); });
}

/// The callback may refer to `state`, which owns this object.
RunRecords::Connection::Connection(State& state)
    : db(storage::open_project_db(state.project_dir, {.keeps_waiting = [&state] { return state.keeps_waiting(); }})),
      registry(db, state.plugin_id, state.destination, state.run_began) {}

bool RunRecords::State::keeps_waiting() {
  // The flag is set only while waiting is allowed, so the warning is logged once, however often
  // the database asks.
  if (waits_for_locks && !std::exchange(has_logged_lock, true)) {
    LOG.warning("a run waits for the records in {}, which another program has locked", project_dir.string());
  }
  return waits_for_locks;
}

ProjectRegistry& RunRecords::State::registry() {
  if (!connection) {
    connection.emplace(*this);
  }
  // Successive pieces of work may run on different pool threads, so the connection is handed over
  // before each use.
  connection->db.move_to_this_thread();
  return connection->registry;
}

}  // namespace qv_core::run
