#pragma once

#include "qv_core/loop/task.hpp"

namespace qv_core::loop {

/// For an ending that must run whatever becomes of its caller. `work` is on its way when this returns and is never
/// cancelled, so it owns all that it touches.
///
/// Awaiting the result waits for it and fails as it did. A cancelling that comes meanwhile is kept for the task's next
/// wait. A task that was cancelled before can't await anything; the work runs without it, and a failure is logged.
awaitable<void> shield(const Executor& executor, awaitable<void> work);

}  // namespace qv_core::loop
