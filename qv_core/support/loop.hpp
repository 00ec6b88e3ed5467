#pragma once

#include "qv_sdk/clock_scale.hpp"
#include "qv_sdk/loop/awaitable.hpp"
#include "qv_sdk/support/real_time.hpp"

/// Brings in the names of the SDK's event loop, which the core uses in nearly every signature.
namespace qv_core {

namespace loop = qv_sdk::loop;  // NOLINT(misc-unused-alias-decls)

using qv_sdk::awaitable;
using qv_sdk::ClockSeconds;
using qv_sdk::RealSeconds;
using qv_sdk::USE_AWAITABLE;

}  // namespace qv_core
