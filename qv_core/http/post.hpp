#pragma once

#include <cstdint>
#include <stdexcept>
#include <string>
#include <string_view>

#include "qv_core/http/headers.hpp"
#include "qv_sdk/support/real_time.hpp"

namespace qv_core::http {

/// Nobody listens on the port, and nothing was sent.
class NotConnected : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
};

/// The connection broke, or was silent for too long, after the request had begun: it may have been carried out.
class ConnectionLost : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
};

struct PostResponse {
  unsigned status;
  std::string body;
};

/// Sends one request to a server of this machine, and blocks until the whole response has come. For a process that has
/// no event loop. `timeout` is for each wait, so a long response may take longer. Throws the two errors above, and
/// std::runtime_error for a response that isn't HTTP, or ends too soon.
PostResponse post(std::uint16_t port, std::string_view target, const Headers& headers, std::string_view body,
                  qv_sdk::RealSeconds timeout);

}  // namespace qv_core::http
