#pragma once

#include <functional>
#include <string>

#include "qv_core/api/router.hpp"

namespace qv_core::api {

inline constexpr ClockSeconds EVENTS_PING_SECONDS{20.0};

/// An answer of server-sent events, which `write` makes.
http::Response event_stream(std::function<awaitable<void>(const http::Send& send)> write);

/// Server-sent events: the present state, and then all that is published, for as long as the client stays and keeps
/// up. One that falls behind is closed rather than shown a picture with a hole; it connects again, and starts afresh.
http::Response stream_events(const Call& call, std::string locale);

}  // namespace qv_core::api
