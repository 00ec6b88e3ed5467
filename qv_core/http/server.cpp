#include "qv_core/http/server.hpp"

#include <fmt/core.h>

#include <boost/asio/as_tuple.hpp>
#include <system_error>

#include "qv_sdk/loop/background.hpp"
#include "qv_sdk/support/logger.hpp"

namespace qv_core::http {
namespace {

namespace asio = boost::asio;
using asio::ip::tcp;

constexpr qv_sdk::Logger LOG("qv_core.http.server");

/// Between two tries to accept a connection.
constexpr std::chrono::milliseconds PAUSE(100);

/// Connections of the port's last owner linger for a minute, and only a socket that offers to share the port can bind
/// it then. Two such sockets may both be bound, as those of two cores that start together are; only one can listen.
tcp::acceptor listen_on(const asio::any_io_executor& executor, const tcp::endpoint& endpoint) {
  tcp::acceptor acceptor(executor);
  boost::system::error_code error;
  acceptor.open(endpoint.protocol(), error);
  if (!error) {
    acceptor.set_option(tcp::acceptor::reuse_address(true));
    acceptor.bind(endpoint, error);
  }
  if (!error) {
    acceptor.listen(tcp::acceptor::max_listen_connections, error);
  }
  if (error) {
    const std::string what =
        fmt::format("cannot bind to port {} of {}", endpoint.port(), endpoint.address().to_string());
    if (error == asio::error::address_in_use) {
      throw PortInUse(error, what);
    }
    throw std::system_error(error, what);
  }
  return acceptor;
}

}  // namespace

Server::Server(const loop::Executor& executor, const tcp::endpoint& endpoint, Handler handler, Limits limits)
    : state_{std::move(handler), limits}, tasks_(executor, "http-server") {
  endpoint_ = acceptors_.emplace_back(listen_on(executor, endpoint)).local_endpoint();
}

void Server::listen_at(const asio::ip::address& address) {
  acceptors_.push_back(listen_on(acceptors_.front().get_executor(), {address, port()}));
}

void Server::accept() {
  for (tcp::acceptor& acceptor : acceptors_) {
    tasks_.start(accept_all(acceptor));
  }
}

awaitable<void> Server::stop() {
  for (tcp::acceptor& acceptor : acceptors_) {
    acceptor.close();
  }
  tasks_.close();
  state_.stopping = true;
  state_.changed.notify();
  co_await tasks_.wait(loop::after(state_.limits.grace));
  co_await loop::stop_background(tasks_);
}

awaitable<void> Server::accept_all(tcp::acceptor& acceptor) {
  bool was_failing = false;
  while (!state_.stopping) {
    auto [error, socket] = co_await acceptor.async_accept(asio::as_tuple(USE_AWAITABLE));
    if (!error) {
      was_failing = false;
      co_await limit_connections();
      tasks_.start(serve_connection(std::move(socket), state_));
    } else if (!state_.stopping) {  // out of descriptors, most likely, until some connection ends
      if (!std::exchange(was_failing, true)) {
        LOG.warning("a connection could not be accepted: {}", error.message());
      }
      co_await loop::sleep(PAUSE);
    }
  }
}

/// Waits until the limit allows the connection that was just accepted, and drops the one that has been idle longest if
/// necessary. While all are at work, further clients wait in the system's queue.
awaitable<void> Server::limit_connections() {
  const auto connections = [this] { return tasks_.size() - acceptors_.size(); };
  const std::size_t limit = state_.limits.connections;
  if (connections() < limit / 2) {
    was_crowded_ = false;
  } else if (connections() >= limit && !std::exchange(was_crowded_, true)) {
    LOG.warning("{} connections are open; those that have been idle longest are dropped for new ones", limit);
  }
  while (connections() >= limit && !state_.stopping && !state_.drop_longest_idle()) {
    co_await loop::sleep(PAUSE);
  }
}

}  // namespace qv_core::http
