#pragma once

#include <functional>
#include <thread>

#include "qv_core/platform/parent_pipe.hpp"

/// How the core learns that the process which started it is gone. A parent that is killed runs no code, but the system
/// closes its end of a pipe all the same; a core that stayed would hold the port and the database.
namespace qv_core {

using platform::ParentPipe;

/// To be called before the process keeps anything open: with standard input closed, that would have its number.
ParentPipe pipe_from_stdin();

/// Calls `on_gone` once, on a thread of its own, when the pipe closes. The watch ends with the answer's scope.
[[nodiscard]] std::jthread end_when_pipe_closes(ParentPipe pipe, std::function<void()> on_gone);

}  // namespace qv_core
