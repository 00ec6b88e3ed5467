#pragma once

#include <cstddef>
#include <optional>
#include <string>
#include <vector>

#include "qv_core/support/loop.hpp"

namespace qv_core::ipc {

/// How far an outside program may go that opens a stranger's files.
struct Limits {
  std::size_t output;  ///< bytes
  std::size_t memory;  ///< bytes
  RealSeconds work;    ///< of a processor
};

/// All that it writes to its standard output, in the background. Nothing when it fails or goes too far: it is killed
/// then, as it is when the task that waits is cancelled. Throws a std::runtime_error when that isn't the program's
/// doing: it can't be started, somebody has ended it, or the machine has no time for it.
awaitable<std::optional<std::string>> output_of(std::vector<std::string> command, Limits limits);

}  // namespace qv_core::ipc
