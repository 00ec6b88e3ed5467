#pragma once

#include <string>
#include <string_view>

#include "qv_core/engines/leases.hpp"
#include "qv_core/ipc/session.hpp"

namespace qv_core::plugins {

/// i18n key of the text for a plug-in that has failed. Its parameters are "error", in a word or two, and "detail".
inline constexpr std::string_view CRASHED = "plugin.crashed";

/// Returns the parameters of `CRASHED` for a script that didn't start.
qv_sdk::text::JsonObject crash_params(const ipc::NotStarted& failure);

/// Like `ipc::open_session`, for the plug-in's script. `env_extra` and `on_close` of the options are replaced: they
/// hand the worker its engines, and give them back.
///
/// A newer copy of an engine may lack what the script imports from it. So if the script fails twice before it greets,
/// it is started again without the newest copy, and so on. The copy whose absence has helped isn't used any more.
/// Nothing runs twice by that: a worker gets its first command only after its greeting.
awaitable<ipc::WorkerSession> open_worker(const qv_sdk::Manifest& manifest, std::string address,
                                          engines::Leases& engines, ipc::SessionOptions options);

}  // namespace qv_core::plugins
