#include "qv_core/http/server.hpp"

#include <fmt/core.h>

#include <boost/asio/as_tuple.hpp>
#include <boost/asio/use_awaitable.hpp>
#include <system_error>

#include "qv_core/background.hpp"
#include "qv_sdk/logger.hpp"

namespace qv_core::http {
namespace {

namespace asio = boost::asio;
using asio::ip::tcp;

constexpr qv_sdk::Logger LOG("qv_core.http.server");

constexpr std::chrono::milliseconds PAUSE_AFTER_FAILURE(100);

/// Connections of the port's last owner linger for a minute, and only a socket that offers to share gets past them.
/// But two such sockets may both be bound while neither listens, and two cores that start together would then both go
/// on. So the offer is made only where it is needed, and taken back until the listening begins.
tcp::acceptor bound_to(const loop::Executor& executor, const tcp::endpoint& place) {
  tcp::acceptor acceptor(executor, place.protocol());
  boost::system::error_code error;
  acceptor.bind(place, error);
  if (error == asio::error::address_in_use) {
    acceptor.set_option(tcp::acceptor::reuse_address(true));
    acceptor.bind(place, error);
    acceptor.set_option(tcp::acceptor::reuse_address(false));
  }
  if (error) {
    throw std::system_error(error,
                            fmt::format("cannot bind to port {} of {}", place.port(), place.address().to_string()));
  }
  return acceptor;
}

}  // namespace

Server::Server(const loop::Executor& executor, const tcp::endpoint& place, Handler handler, Limits limits)
    : acceptor_(bound_to(executor, place)),
      port_(acceptor_.local_endpoint().port()),
      service_{std::move(handler), limits},
      tasks_(executor, "http-server") {}

void Server::listen() {
  acceptor_.set_option(tcp::acceptor::reuse_address(true));
  acceptor_.listen();
  tasks_.start(accept_all());
}

awaitable<void> Server::stop() {
  acceptor_.close();
  service_.stopping = true;
  service_.changed.notify();
  co_await tasks_.wait(loop::now() + service_.limits.grace);
  co_await stop_background(tasks_);
}

awaitable<void> Server::accept_all() {
  bool was_failing = false;
  while (!service_.stopping) {
    auto [error, socket] = co_await acceptor_.async_accept(asio::as_tuple(asio::use_awaitable));
    if (!error) {
      was_failing = false;
      tasks_.start(serve_connection(std::move(socket), service_));
    } else if (!service_.stopping) {  // out of descriptors, most likely, until some connection ends
      if (!std::exchange(was_failing, true)) {
        LOG.warning("a connection could not be accepted: {}", error.message());
      }
      co_await loop::sleep(PAUSE_AFTER_FAILURE);
    }
  }
}

}  // namespace qv_core::http
