#pragma once

#include <cstddef>
#include <string>
#include <string_view>

#include "qv_core/support/loop.hpp"
#include "qv_sdk/loop/watched.hpp"

/// Plain bytes through a pipe, where no frames travel. However many they are, the loop goes on. A broken pipe is a
/// std::system_error.
namespace qv_core::ipc {

awaitable<void> write_bytes(loop::Watched& pipe, std::string_view bytes);

/// So many bytes, or fewer when the other end closes before.
awaitable<std::string> read_bytes(loop::Watched& pipe, std::size_t count);

/// Reads to the end, and keeps the last `most` bytes or more in `last`. When it is cancelled, they are there too.
awaitable<void> read_last(loop::Watched& pipe, std::string& last, std::size_t most);

}  // namespace qv_core::ipc
