#pragma once

#include <optional>
#include <string>

#include "qv_core/api/router.hpp"

namespace qv_core::api {

inline constexpr std::size_t ASKED_BY_LIMIT = 64;  ///< characters
inline constexpr ClockSeconds RELAY_PING_SECONDS{15.0};

/// Answers with the run if it has begun, and otherwise with status 202 and the project's place in the queue.
http::Response start_run(const Call& call, const std::string& project_id,
                         const std::optional<qv_sdk::text::JsonObject>& body, const std::string& locale);

/// Takes a project out that waits. One that runs is stopped through its run.
http::Response leave_queue(const Call& call, const std::string& project_id);

// What the last launch of the core has left.
qv_sdk::text::JsonObject accept_restore(const Call& call);
http::Response decline_restore(const Call& call);

/// Those that are going.
qv_sdk::text::JsonObject list_runs(const Call& call, const std::string& locale);
qv_sdk::text::JsonObject get_run(const Call& call, const std::string& run_id, const std::string& locale);
qv_sdk::text::JsonObject stop_run(const Call& call, const std::string& run_id, const std::string& locale);

// Between a run's plug-in and those who watch it. The core reads none of it.
http::Response watch_run(const Call& call, const std::string& run_id);
http::Response relay_to_run(const Call& call, const std::string& run_id, qv_sdk::text::JsonObject body);

}  // namespace qv_core::api
