#pragma once

#include "qv_sdk/clock_scale.hpp"
#include "qv_sdk/loop/awaitable.hpp"
#include "qv_sdk/support/real_time.hpp"

/// The SDK's loop is the core's too, and its names stand in nearly every signature here.
namespace qv_core {

namespace loop = qv_sdk::loop;  // NOLINT(misc-unused-alias-decls)

using qv_sdk::awaitable;
using qv_sdk::ClockSeconds;
using qv_sdk::RealSeconds;
using qv_sdk::USE_AWAITABLE;

}  // namespace qv_core
