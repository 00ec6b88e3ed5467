#pragma once

#include <string>
#include <string_view>

#include "qv_core/engines/leases.hpp"
#include "qv_core/ipc/session.hpp"

namespace qv_core::plugins {

/// What a person reads of a plug-in that has failed. It takes "error", in a word or two, and "detail".
inline constexpr std::string_view CRASHED = "plugin.crashed";

/// The parameters of `CRASHED` for a script that didn't start.
qv_sdk::text::JsonObject crash_params(const ipc::NotStarted& failure);

/// Starts a worker with the plug-in's script, as `ipc::open_session` does. Its environment and its `on_close` are those
/// of the engines that it runs on.
awaitable<ipc::WorkerSession> open_worker(const qv_sdk::Manifest& manifest, std::string address,
                                          engines::Leases& engines, ipc::SessionOptions options);

}  // namespace qv_core::plugins
