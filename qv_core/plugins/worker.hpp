#pragma once

#include <string>

#include "qv_core/engines/leases.hpp"
#include "qv_core/ipc/session.hpp"

namespace qv_core::plugins {

/// Starts a worker with the plug-in's script, as `ipc::open_session` does. Its environment and its `on_close` are those
/// of the engines that it runs on.
awaitable<ipc::WorkerSession> open_worker(const qv_sdk::Manifest& manifest, std::string address,
                                          engines::Leases& engines, ipc::SessionOptions options);

}  // namespace qv_core::plugins
