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
tcp::acceptor listening_at(const asio::any_io_executor& executor, const tcp::endpoint& place) {
  tcp::acceptor acceptor(executor);
  boost::system::error_code error;
  acceptor.open(place.protocol(), error);
  if (!error) {
    acceptor.set_option(tcp::acceptor::reuse_address(true));
    acceptor.bind(place, error);
  }
  if (!error) {
    acceptor.listen(tcp::acceptor::max_listen_connections, error);
  }
  if (error) {
    const std::string what = fmt::format("cannot bind to port {} of {}", place.port(), place.address().to_string());
    if (error == asio::error::address_in_use) {
      throw PortInUse(error, what);
    }
    throw std::system_error(error, what);
  }
  return acceptor;
}

}  // namespace

Server::Server(const loop::Executor& executor, const tcp::endpoint& place, Handler handler, Limits limits)
    : service_{std::move(handler), limits}, tasks_(executor, "http-server") {
  endpoint_ = acceptors_.emplace_back(listening_at(executor, place)).local_endpoint();
}

void Server::listen_at(const asio::ip::address& address) {
  acceptors_.push_back(listening_at(acceptors_.front().get_executor(), {address, port()}));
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
  service_.stopping = true;
  service_.changed.notify();
  co_await tasks_.wait(loop::after(service_.limits.grace));
  co_await loop::stop_background(tasks_);
}

awaitable<void> Server::accept_all(tcp::acceptor& acceptor) {
  bool was_failing = false;
  while (!service_.stopping) {
    auto [error, socket] = co_await acceptor.async_accept(asio::as_tuple(USE_AWAITABLE));
    if (!error) {
      was_failing = false;
      co_await make_room();
      tasks_.start(serve_connection(std::move(socket), service_));
    } else if (!service_.stopping) {  // out of descriptors, most likely, until some connection ends
      if (!std::exchange(was_failing, true)) {
        LOG.warning("a connection could not be accepted: {}", error.message());
      }
      co_await loop::sleep(PAUSE);
    }
  }
}

/// Waits until there is room for the connection that was just accepted, and drops the one that has been idle longest if
/// necessary. While all are at work, further clients wait in the system's queue.
awaitable<void> Server::make_room() {
  const auto connections = [this] { return tasks_.size() - acceptors_.size(); };
  const std::size_t most = service_.limits.connections;
  if (connections() < most / 2) {
    was_crowded_ = false;
  } else if (connections() >= most && !std::exchange(was_crowded_, true)) {
    LOG.warning("{} connections are open; those that have been idle longest are dropped for new ones", most);
  }
  while (connections() >= most && !service_.stopping && !service_.drop_longest_idle()) {
    co_await loop::sleep(PAUSE);
  }
}

}  // namespace qv_core::http
