#pragma once

#include <cstddef>
#include <optional>
#include <string>
#include <vector>

#include "qv_core/support/loop.hpp"

namespace qv_core::ipc {

/// All that an outside program writes to its standard output. It runs in the background. Nothing when it fails, when it
/// isn't done after `limit`, and when it writes more than `most` bytes: it is killed then, as it is when the task that
/// waits is cancelled. Throws std::system_error when it can't be started.
awaitable<std::optional<std::string>> output_of(std::vector<std::string> command, std::size_t most, RealSeconds limit);

}  // namespace qv_core::ipc
