#pragma once

#include <boost/asio/ip/tcp.hpp>
#include <boost/intrusive/list.hpp>
#include <chrono>
#include <cstddef>
#include <cstdint>
#include <functional>

#include "qv_core/http/request.hpp"
#include "qv_core/http/response.hpp"
#include "qv_core/support/loop.hpp"
#include "qv_sdk/loop/condition.hpp"

namespace qv_core::http {

/// Returns the response to a request. An HttpError that it throws becomes the response; any other exception is logged,
/// and the response is a 500. A handler runs to its end even if the client has gone, so that work on a person's files
/// isn't left half done. Where nothing is lost, it may race with `Request::until_abandoned`.
using Handler = std::function<awaitable<Response>(const Request&)>;

struct Limits {
  /// Most bytes of a request's first line and headers. A browser sends the cookies of every server on this machine.
  std::uint32_t header_bytes = 64 * 1024;

  /// How long a client may take to begin and finish a request's head, to send a body, or to read a piece of a response.
  RealSeconds timeout = std::chrono::seconds(60);

  /// How long the requests that are being handled may hold up the server's stop.
  RealSeconds grace = std::chrono::seconds(5);

  /// Most open connections. A further one takes the place of the one that has been idle longest: anybody can connect
  /// without a token, and must not be able to lock others out or use up the process's descriptors.
  std::size_t connections = 4096;
};

/// A connection that waits for its client, in the list of all of them. Leaves the list when it is destroyed.
struct IdleConnection : boost::intrusive::list_base_hook<boost::intrusive::link_mode<boost::intrusive::auto_unlink>> {
  boost::asio::ip::tcp::socket& socket;
};

/// What the connections of one server share.
struct ServerState {
  Handler handler;
  Limits limits;
  bool stopping = false;
  loop::Condition changed{};
  boost::intrusive::list<IdleConnection, boost::intrusive::constant_time_size<false>> idle{};  ///< the longest first

  /// Closes the connection that has been idle longest. Returns false if none is idle. The descriptor is free a few
  /// turns of the loop later.
  bool drop_longest_idle();
};

/// Handles one client's requests in their order, until the client leaves or exceeds `timeout`, or the server stops.
awaitable<void> serve_connection(boost::asio::ip::tcp::socket socket, ServerState& state);

}  // namespace qv_core::http
