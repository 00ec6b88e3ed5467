#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "qv_sdk/platform/descriptor.hpp"
#include "qv_sdk/support/real_time.hpp"

namespace qv_core::platform {

/// A connection to a port of this machine, for a process that has no event loop. Every failure is a std::system_error,
/// and so is a wait that takes longer than `patience`.
class LocalConnection {
 public:
  /// The server may listen on either loopback address.
  LocalConnection(std::uint16_t port, qv_sdk::RealSeconds patience);

  void send(std::string_view bytes);

  /// The bytes that came, in `room`: none at all once the other side has finished.
  std::string_view receive(std::span<char> room);

 private:
  qv_sdk::platform::Descriptor socket_;
};

}  // namespace qv_core::platform
