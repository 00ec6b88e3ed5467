#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "qv_sdk/platform/descriptor.hpp"
#include "qv_sdk/support/real_time.hpp"

namespace qv_core::platform {

/// A connection to a port of this machine, for a process that has no event loop: everything here blocks. A single wait
/// fails after `timeout`.
class LocalConnection {
 public:
  /// Connects to a server on either loopback address. Throws std::system_error if there is none, or only one of another
  /// user: anybody may take a port that the core has left.
  LocalConnection(std::uint16_t port, qv_sdk::RealSeconds timeout);

  /// Returns whether all bytes were sent. If not, the server may have refused them early, and its response can be read.
  bool send(std::string_view bytes);

  /// Returns the bytes that came, in `buffer`, or none once the other side has finished. Throws std::system_error.
  std::string_view receive(std::span<char> buffer);

 private:
  qv_sdk::platform::Descriptor socket_;
};

}  // namespace qv_core::platform
