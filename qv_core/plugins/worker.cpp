/*
 * Opens a session for a plug-in's script in a loop, with a fresh lease for each try, and leaves
 * out one more engine copy after each early exit from the second on.
 */
#include "qv_core/plugins/worker.hpp"

#include "qv_sdk/manifest.hpp"

namespace qv_core::plugins {

awaitable<ipc::WorkerSession> open_worker(const qv_sdk::Manifest& manifest, std::string address,
                                          engines::Leases& engines, ipc::SessionOptions options) {
  std::vector<std::filesystem::path> excluded;
  std::string first_error;
  while (true) {
    const engines::Lease lease = engines.lease(manifest, excluded);
    options.env_extra = lease.env();
    options.on_close = [lease] { lease.release(); };
    try {
      ipc::WorkerSession session =
          co_await ipc::open_session(ipc::python_worker_command(manifest.entry_path()), address, options);
      // Only the last exclusion made the difference. If tries 1 to 3 fail, the second excludes
      // copy A and the third copy B; when try 4 works, B alone is refused.
      if (!excluded.empty()) {
        engines.refuse(manifest, excluded.back(), first_error);
      }
      co_return session;
    } catch (const ipc::WorkerNotStarted& failure) {
      if (!failure.has_exited() || lease.newest().empty()) {
        throw;
      }
      if (first_error.empty()) {  // the same copies get another chance, since the reason may have been a passing one
        first_error = failure.what();
      } else {
        excluded.push_back(lease.newest());
      }
    }
  }
}

}  // namespace qv_core::plugins
