#pragma once

#include <cstddef>
#include <string>
#include <string_view>

#include "qv_core/support/loop.hpp"
#include "qv_sdk/loop/async_descriptor.hpp"

/// Reads and writes the plain bytes of pipes that carry no frames. However many there are, other tasks of the loop run
/// in between. Everything here throws std::system_error if the pipe is broken.
namespace qv_core::ipc {

awaitable<void> write_bytes(loop::AsyncDescriptor& pipe, std::string_view bytes);

/// Returns `count` bytes, or fewer if the other end closes before.
awaitable<std::string> read_bytes(loop::AsyncDescriptor& pipe, std::size_t count);

/// Reads until the other end closes, and keeps the latest bytes in `last`: at least `max_bytes`, if there were so many.
/// If this is cancelled, `last` has what came until then.
awaitable<void> read_last(loop::AsyncDescriptor& pipe, std::string& last, std::size_t max_bytes);

}  // namespace qv_core::ipc
