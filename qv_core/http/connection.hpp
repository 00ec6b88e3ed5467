#pragma once

#include <boost/asio/ip/tcp.hpp>
#include <chrono>
#include <cstdint>
#include <functional>

#include "qv_core/http/request.hpp"
#include "qv_core/http/response.hpp"
#include "qv_core/loop/condition.hpp"

namespace qv_core::http {

/// An HttpError that it throws is answered as it says, and any other failure is logged and answered with 500. It runs
/// to its end also when the client has gone: work on a person's files isn't left half done for that.
using Handler = std::function<awaitable<Response>(const Request&)>;

struct Limits {
  /// Of a request's first line and headers. A browser sends the cookies of every program on the loopback address.
  std::uint32_t header_bytes = 64 * 1024;

  /// How long a client may take to begin and finish a request's head, to send a body, or to read a piece of an answer.
  loop::Duration patience = std::chrono::seconds(60);

  /// How long the requests that are being handled may hold up the server's stop.
  loop::Duration grace = std::chrono::seconds(5);
};

/// What the connections of one server share.
struct Service {
  Handler handler;
  Limits limits;
  bool stopping = false;
  loop::Condition changed{};
};

/// Answers one client's requests in their order, until it goes, has tried the server's patience, or the server stops.
awaitable<void> serve_connection(boost::asio::ip::tcp::socket socket, Service& service);

}  // namespace qv_core::http
