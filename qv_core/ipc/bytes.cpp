#include "qv_core/ipc/bytes.hpp"

#include <algorithm>
#include <array>
#include <span>

#include "qv_sdk/loop/condition.hpp"
#include "qv_sdk/platform/pipe.hpp"

namespace qv_core::ipc {
namespace {

/// Returns the bytes that have come, `std::nullopt` if there are none yet, or an empty string at the end of the stream.
std::optional<std::string> read_present(loop::AsyncDescriptor& pipe, std::size_t most) {
  std::array<char, qv_sdk::platform::PIPE_CAPACITY> room;  // NOLINT(cppcoreguidelines-pro-type-member-init)
  const auto bytes = qv_sdk::platform::read_some(pipe.descriptor(), std::span(room).first(std::min(room.size(), most)));
  return bytes ? std::optional<std::string>(*bytes) : std::nullopt;
}

}  // namespace

awaitable<void> write_bytes(loop::AsyncDescriptor& pipe, std::string_view bytes) {
  while (!bytes.empty()) {
    const std::size_t taken =
        qv_sdk::platform::write_some(pipe.descriptor(), bytes.substr(0, qv_sdk::platform::PIPE_CAPACITY));
    bytes.remove_prefix(taken);
    co_await (taken == 0 ? pipe.until_writable() : loop::yield());
  }
}

awaitable<std::string> read_bytes(loop::AsyncDescriptor& pipe, std::size_t count) {
  std::string bytes;
  while (bytes.size() < count) {
    const auto some = read_present(pipe, count - bytes.size());
    if (!some) {
      co_await pipe.until_readable();
    } else if (some->empty()) {
      break;
    } else {
      bytes += *some;
      co_await loop::yield();
    }
  }
  co_return bytes;
}

awaitable<void> read_last(loop::AsyncDescriptor& pipe, std::string& last, std::size_t most) {
  while (true) {
    const auto some = read_present(pipe, qv_sdk::platform::PIPE_CAPACITY);
    if (!some) {
      co_await pipe.until_readable();
      continue;
    }
    if (some->empty()) {
      break;
    }
    last += *some;
    if (last.size() > 2 * most) {
      last.erase(0, last.size() - most);
    }
    co_await loop::yield();
  }
}

}  // namespace qv_core::ipc
