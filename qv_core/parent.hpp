#pragma once

#include <functional>
#include <thread>

#include "qv_core/platform/parent_pipe.hpp"

/// Tells the core when the process that has started it is gone. A parent that is killed runs no code, but the system
/// closes its end of a pipe all the same. A core that stayed would hold the port and the database.
namespace qv_core {

using platform::ParentPipe;

/// Takes the parent's pipe from standard input. Call this before the process opens a pipe or a socket that it keeps: if
/// standard input is closed, that would get its number, and pass for the parent's. Throws platform::ParentPipeRefused.
ParentPipe pipe_from_stdin();

/// Calls `on_gone` once, on a thread of its own, when the pipe closes. Destroy the returned thread to stop watching.
[[nodiscard]] std::jthread end_when_pipe_closes(ParentPipe pipe, std::function<void()> on_gone);

}  // namespace qv_core
