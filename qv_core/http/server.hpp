#pragma once

#include <boost/asio/ip/tcp.hpp>
#include <cstdint>
#include <optional>
#include <system_error>
#include <vector>

#include "qv_core/http/connection.hpp"
#include "qv_core/support/loop.hpp"
#include "qv_sdk/loop/task_group.hpp"

namespace qv_core::http {

/// Another process has the port.
class PortInUse : public std::system_error {
 public:
  using std::system_error::system_error;
};

/// An HTTP/1.1 server on one port. Belongs to the loop's thread.
class Server {
 public:
  /// Binds the port, or any free one for 0. Clients may connect from now on, and wait for `accept`. Throws PortInUse if
  /// another process has the port, since a second core must notice the first before it touches anything, and
  /// std::system_error if the port can't be bound for another reason.
  Server(const loop::Executor& executor, const boost::asio::ip::tcp::endpoint& endpoint, Handler handler,
         Limits limits = {});

  /// Binds the same port of a further address, which must happen before `accept`. Throws std::system_error if it can't.
  void listen_at(const boost::asio::ip::address& address);

  /// The address and port that the constructor has bound.
  const boost::asio::ip::tcp::endpoint& endpoint() const { return endpoint_; }
  std::uint16_t port() const { return endpoint_.port(); }

  void accept();

  /// Closes the port, and ends streams and idle connections at once. A request that is being handled may finish within
  /// `Limits::grace`, and is cancelled then.
  awaitable<void> stop();

 private:
  awaitable<void> accept_all(boost::asio::ip::tcp::acceptor& acceptor);
  awaitable<void> limit_connections();

  std::vector<boost::asio::ip::tcp::acceptor> acceptors_;
  boost::asio::ip::tcp::endpoint endpoint_;
  ServerState state_;
  loop::TaskGroup tasks_;  ///< one for each acceptor, and one for each connection
  bool was_crowded_ = false;
};

}  // namespace qv_core::http
