/*
 * Moves raw bytes through pipes in coroutines, one piece per turn of the loop. Each function tries
 * the pipe first and waits for readiness only if nothing could be moved; otherwise it yields, so
 * that a pipe that is always ready can't starve other tasks.
 */
#include "qv_core/ipc/bytes.hpp"

#include <algorithm>
#include <array>
#include <span>

#include "qv_sdk/loop/condition.hpp"
#include "qv_sdk/platform/pipe.hpp"

namespace qv_core::ipc {
namespace {

/// Returns the bytes that have come, `std::nullopt` if there are none yet, or an empty string at the end of the stream.
std::optional<std::string> read_available(loop::AsyncDescriptor& pipe, std::size_t max_bytes) {
  std::array<char, qv_sdk::platform::PIPE_CAPACITY> buffer;  // NOLINT(cppcoreguidelines-pro-type-member-init)
  const auto bytes =
      qv_sdk::platform::read_some(pipe.descriptor(), std::span(buffer).first(std::min(buffer.size(), max_bytes)));
  // Copied into a string, since `buffer` ends with this call.
  return bytes ? std::optional<std::string>(*bytes) : std::nullopt;
}

}  // namespace

awaitable<void> write_bytes(loop::AsyncDescriptor& pipe, std::string_view bytes) {
  while (!bytes.empty()) {
    const std::size_t written =
        qv_sdk::platform::write_some(pipe.descriptor(), bytes.substr(0, qv_sdk::platform::PIPE_CAPACITY));
    bytes.remove_prefix(written);
    co_await (written == 0 ? pipe.until_writable() : loop::yield());
  }
}

awaitable<std::string> read_bytes(loop::AsyncDescriptor& pipe, std::size_t count) {
  std::string bytes;
  while (bytes.size() < count) {
    // Asks only for what is missing, so that bytes after the first `count` stay in the pipe.
    const auto piece = read_available(pipe, count - bytes.size());
    if (!piece) {
      co_await pipe.until_readable();
    } else if (piece->empty()) {
      break;
    } else {
      bytes += *piece;
      co_await loop::yield();
    }
  }
  co_return bytes;
}

awaitable<void> read_last(loop::AsyncDescriptor& pipe, std::string& last, std::size_t max_bytes) {
  while (true) {
    const auto piece = read_available(pipe, qv_sdk::platform::PIPE_CAPACITY);
    if (!piece) {
      co_await pipe.until_readable();
      continue;
    }
    if (piece->empty()) {
      break;
    }
    last += *piece;
    // With `max_bytes` = 100, 200 bytes stay whole and 201 are cut to the latest 100. Trimming
    // this late saves moving the kept bytes after each piece.
    if (last.size() > 2 * max_bytes) {
      last.erase(0, last.size() - max_bytes);
    }
    co_await loop::yield();
  }
}

}  // namespace qv_core::ipc
