#include "qv_core/plugins/worker.hpp"

#include "qv_sdk/manifest.hpp"

namespace qv_core::plugins {

qv_sdk::text::JsonObject crash_params(const ipc::NotStarted& failure) {
  return {{"error", "did not start"}, {"detail", failure.what()}};
}

awaitable<ipc::WorkerSession> open_worker(const qv_sdk::Manifest& manifest, std::string address,
                                          engines::Leases& engines, ipc::SessionOptions options) {
  const engines::Lease lease = engines.lease(manifest);
  options.env_extra = lease.env();
  options.on_close = [lease] { lease.release(); };
  co_return co_await ipc::open_session(ipc::python_worker_command(manifest.entry_path()), std::move(address),
                                       std::move(options));
}

}  // namespace qv_core::plugins
