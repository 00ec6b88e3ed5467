#pragma once

#include <string>

#include "qv_core/engines/leases.hpp"
#include "qv_core/ipc/session.hpp"

namespace qv_core::plugins {

/// Like `ipc::open_session`, for the plug-in's script. `env_extra` and `on_close` of the options are replaced: they
/// pass the worker its engines, and release their lease.
///
/// A newer copy of an engine may lack what the script imports from it. So if the script fails twice before it greets,
/// it is started again without the newest copy, and so on. The copy whose absence has helped isn't used any more.
/// Nothing runs twice by that: a worker gets its first command only after its greeting.
awaitable<ipc::WorkerSession> open_worker(const qv_sdk::Manifest& manifest, std::string address,
                                          engines::Leases& engines, ipc::SessionOptions options);

}  // namespace qv_core::plugins
