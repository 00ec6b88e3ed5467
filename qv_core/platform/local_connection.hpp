#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "qv_sdk/platform/descriptor.hpp"
#include "qv_sdk/support/real_time.hpp"

namespace qv_core::platform {

/// A connection to a port of this machine where this process's own user listens, for a process that has no event loop.
/// A wait that takes longer than `patience` is a failure, as is all that the system refuses.
class LocalConnection {
 public:
  /// The server may listen on either loopback address. Another user's counts as none: anybody may take a port that has
  /// been left. Throws std::system_error.
  LocalConnection(std::uint16_t port, qv_sdk::RealSeconds patience);

  /// Answers whether all went out. If not, the server may have refused it in time, and its answer can still be read.
  bool send(std::string_view bytes);

  /// The bytes that came, in `room`: none at all once the other side has finished. Throws std::system_error.
  std::string_view receive(std::span<char> room);

 private:
  qv_sdk::platform::Descriptor socket_;
};

}  // namespace qv_core::platform
