#include "qv_core/http/connection.hpp"

#include <fmt/format.h>

#include <array>
#include <boost/asio/as_tuple.hpp>
#include <boost/asio/write.hpp>
#include <boost/beast/core/flat_buffer.hpp>
#include <boost/beast/http/parser.hpp>
#include <boost/beast/http/read.hpp>
#include <boost/beast/http/string_body.hpp>
#include <limits>

#include "qv_sdk/loop/race.hpp"
#include "qv_sdk/support/logger.hpp"
#include "qv_sdk/text/dates.hpp"

namespace qv_core::http {
namespace {

namespace asio = boost::asio;
namespace beast = boost::beast;
using asio::ip::tcp;

constexpr qv_sdk::Logger LOG("qv_core.http.connection");

/// Has a wait return its error instead of throwing it: a client that goes away is nothing exceptional.
constexpr auto WITH_ERROR = asio::as_tuple(USE_AWAITABLE);

/// An unwanted body of up to this length is read and dropped, so that the connection can be used again.
constexpr std::uint64_t MAX_DROPPED = 64UL * 1024;

const std::string& date_now() {
  thread_local std::chrono::sys_seconds second;
  thread_local std::string text;
  if (const auto now = std::chrono::floor<std::chrono::seconds>(std::chrono::system_clock::now()); now != second) {
    second = now;
    text = qv_sdk::text::write_http_date(now);
  }
  return text;
}

bool has_body(unsigned status) { return status != 204 && status != 304; }

/// How the client learns where a response ends, and whether it may send another request.
struct Framing {
  std::optional<std::uint64_t> length;
  bool chunked = false;
  bool keep_alive = false;
};

std::string head_of(const Response& response, const Framing& framing) {
  const auto reason = beast::http::obsolete_reason(beast::http::int_to_status(response.status));
  std::string head;
  head.reserve(256);
  const auto out = std::back_inserter(head);
  fmt::format_to(out, "HTTP/1.1 {} {}\r\nDate: {}\r\n", response.status, std::string_view(reason), date_now());
  for (const Header& header : response.headers) {
    head.append(header.name).append(": ").append(header.value).append("\r\n");
  }
  if (framing.length && has_body(response.status)) {
    fmt::format_to(out, "Content-Length: {}\r\n", *framing.length);
  }
  head += framing.chunked ? "Transfer-Encoding: chunked\r\n" : "";
  head += framing.keep_alive ? "\r\n" : "Connection: close\r\n\r\n";
  return head;
}

class Connection {
 public:
  Connection(tcp::socket socket, ServerState& state)
      : socket_(std::move(socket)), state_(state), buffer_(state.limits.header_bytes) {
    boost::system::error_code gone;  // ignored, since the first read fails then too
    socket_.set_option(tcp::no_delay(true), gone);
  }

  awaitable<void> serve();

  /// Returns when the connection must be cut off. One timer for the connection costs less than one for each wait.
  awaitable<void> watch();

 private:
  awaitable<Response> handle_request();
  Request make_request();
  awaitable<std::string> read_body(std::uint64_t max_bytes);
  awaitable<void> drop_unwanted_body();
  awaitable<bool> send(const Response& response);
  awaitable<bool> send_stream(const Stream& stream, bool chunked);
  awaitable<void> write(std::string_view first, std::string_view second = "", std::string_view third = "");
  awaitable<void> until_client_closes();
  awaitable<void> until_client_leaves();
  awaitable<void> until_server_stops();

  void wait_for_client();
  void stop_waiting_for_client();
  void end_work();
  bool is_http_1_1() const { return parser_->get().version() >= 11; }
  bool expects_continue() const { return same_word(parser_->get()[beast::http::field::expect], "100-continue"); }

  tcp::socket socket_;
  ServerState& state_;
  beast::flat_buffer buffer_;
  std::optional<beast::http::request_parser<beast::http::string_body>> parser_;
  loop::Deadline deadline_ = loop::NEVER;
  IdleConnection idle_{{}, socket_};
  bool at_work_ = false;            ///< on a request that the server's stop should wait for
  bool is_body_requested_ = false;  ///< somebody has begun to read the request's body
  bool is_broken_ = false;          ///< a write is under way, or never ended
};

awaitable<void> Connection::watch() {
  const auto must_stop = [this] { return state_.stopping && !at_work_; };
  // No deadline that is set during a wait can come before that wait's end.
  while (loop::now() < deadline_ && !must_stop()) {
    co_await state_.changed.wait(must_stop, std::min(deadline_, loop::after(state_.limits.timeout)));
  }
}

void Connection::wait_for_client() {
  deadline_ = loop::after(state_.limits.timeout);
  idle_.unlink();
  state_.idle.push_back(idle_);
}

void Connection::stop_waiting_for_client() {
  deadline_ = loop::NEVER;
  idle_.unlink();
}

void Connection::end_work() {
  at_work_ = false;
  if (state_.stopping) {
    state_.changed.notify();
  }
}

awaitable<void> Connection::serve() {
  try {
    for (bool keeps_alive = true; keeps_alive;) {
      parser_.emplace();
      parser_->header_limit(state_.limits.header_bytes);
      parser_->body_limit(std::numeric_limits<std::uint64_t>::max());  // `read_body` sets the real one
      is_body_requested_ = false;
      wait_for_client();
      const auto [error, count] = co_await beast::http::async_read_header(socket_, buffer_, *parser_, WITH_ERROR);
      if (error == beast::http::error::header_limit || error == beast::http::error::buffer_overflow) {
        keeps_alive = co_await send(HttpError(431, "the request's headers are too large").response());
      } else if (error == beast::http::error::end_of_stream ||
                 (error && error.category() == boost::system::system_category())) {
        co_return;
      } else if (error) {
        keeps_alive = co_await send(HttpError(400, "not an HTTP request").response());
      } else {
        at_work_ = true;
        stop_waiting_for_client();
        const Response response = co_await handle_request();
        if (!parser_->is_done()) {
          co_await drop_unwanted_body();
        }
        keeps_alive = co_await send(response);
      }
    }
  } catch (...) {
    if (!is_broken_) {
      throw;
    }
  }
  // Closing while bytes of the client's are unread would reset the connection, and the client might lose the response.
  if (!is_broken_ && !parser_->is_done()) {
    boost::system::error_code gone;
    socket_.shutdown(tcp::socket::shutdown_send, gone);
    wait_for_client();
    co_await until_client_closes();
  }
}

awaitable<Response> Connection::handle_request() {
  const std::string_view method = parser_->get().method_string();
  const std::string_view target = parser_->get().target();
  // For the log, and so without the query, which may hold the access token.
  const std::string what = fmt::format("{} {}", method, target.substr(0, target.find('?')));
  Response response;
  std::exception_ptr failure;
  try {
    response = co_await state_.handler(make_request());
  } catch (const HttpError& refusal) {
    response = refusal.response();
  } catch (...) {
    failure = std::current_exception();
  }
  if (failure) {
    if (is_broken_ || loop::is_cancelled(co_await asio::this_coro::cancellation_state)) {
      std::rethrow_exception(failure);  // nobody is left who waits for a response
    }
    LOG.because(failure).error("{} failed", what);
    response = HttpError(500, "Internal Server Error").response();
  }
  LOG.debug("{} {}", what, response.status);
  co_return response;
}

Request Connection::make_request() {
  const auto& message = parser_->get();
  Request request{message.method_string(), Target(message.target())};
  for (const auto& field : message) {
    request.headers.add(field.name_string(), field.value());
  }
  if (!request.headers.find("host")) {  // HTTP/1.0 needs none
    const tcp::endpoint here = socket_.local_endpoint();
    request.headers.add("Host", authority(here.address().to_string(), here.port()));
  }
  request.read_body = std::bind_front(&Connection::read_body, this);
  request.until_abandoned = [this] { return loop::race(until_client_leaves(), until_server_stops()); };
  return request;
}

awaitable<std::string> Connection::read_body(std::uint64_t max_bytes) {
  const auto too_large = [max_bytes] {
    return HttpError(413, fmt::format("the body is longer than {} bytes", max_bytes));
  };
  is_body_requested_ = true;
  if (parser_->is_done()) {
    co_return std::move(parser_->get().body());
  }
  if (parser_->content_length().value_or(0) > max_bytes) {
    throw too_large();
  }
  if (expects_continue()) {
    co_await write("HTTP/1.1 100 Continue\r\n\r\n");
  }
  parser_->body_limit(max_bytes);
  buffer_.reserve(buffer_.max_size());  // Beast reads as much at a time as there is room for
  wait_for_client();
  end_work();  // nothing has begun that a stop would cut in half
  const auto [error, count] = co_await beast::http::async_read(socket_, buffer_, *parser_, WITH_ERROR);
  at_work_ = true;
  stop_waiting_for_client();
  if (error) {
    throw error == beast::http::error::body_limit ? too_large() : HttpError(400, "the body did not arrive whole");
  }
  co_return std::move(parser_->get().body());
}

awaitable<void> Connection::drop_unwanted_body() {
  if (!is_body_requested_ && !expects_continue() &&
      parser_->content_length().value_or(MAX_DROPPED + 1) <= MAX_DROPPED) {
    wait_for_client();
    co_await beast::http::async_read(socket_, buffer_, *parser_, WITH_ERROR);  // `send` sees whether it came
  }
}

/// Returns whether another request may follow.
awaitable<bool> Connection::send(const Response& response) {
  const std::optional<std::uint64_t> length = response.stream ? response.stream->length : response.body.size();
  const Framing framing{
      .length = length,
      .chunked = !length && is_http_1_1(),
      .keep_alive = length && parser_->is_done() && parser_->keep_alive() && is_http_1_1() && !state_.stopping,
  };
  const bool with_body = has_body(response.status) && parser_->get().method() != beast::http::verb::head;
  co_await write(head_of(response, framing), with_body ? std::string_view(response.body) : "");
  const bool is_whole = !with_body || !response.stream || co_await send_stream(*response.stream, framing.chunked);
  end_work();
  co_return (is_whole && framing.keep_alive);
}

/// Returns whether the client has got all that it was promised.
awaitable<bool> Connection::send_stream(const Stream& stream, bool chunked) {
  std::uint64_t sent = 0;
  const Send send = [&](std::string_view piece) -> awaitable<void> {
    if (!chunked) {
      co_await write(piece);
    } else if (!piece.empty()) {  // an empty chunk would end the body
      co_await write(fmt::format("{:x}\r\n", piece.size()), piece, "\r\n");
    }
    sent += piece.size();
  };
  if (stream.length) {
    end_work();  // the stream may be a film that somebody has paused
    co_await stream.write(send);
    co_return sent == *stream.length;
  }
  // A stream without a length may be silent for long, so no failing write would tell that the client has gone.
  co_await loop::race(stream.write(send), loop::race(until_client_closes(), until_server_stops()));
  if (chunked && !is_broken_) {
    co_await write("0\r\n\r\n");
  }
  co_return !is_broken_;
}

awaitable<void> Connection::write(std::string_view first, std::string_view second, std::string_view third) {
  const std::array pieces{asio::buffer(first), asio::buffer(second), asio::buffer(third)};
  is_broken_ = true;
  wait_for_client();
  co_await asio::async_write(socket_, pieces, USE_AWAITABLE);
  stop_waiting_for_client();
  is_broken_ = false;
}

awaitable<void> Connection::until_client_closes() {
  for (boost::system::error_code ended; !ended;) {
    buffer_.clear();
    const auto room = buffer_.prepare(std::max<std::size_t>(buffer_.capacity(), 512));
    ended = std::get<0>(co_await socket_.async_read_some(room, WITH_ERROR));
  }
}

/// Like `until_client_closes`, but reads nothing, since that may be the client's next request. Once a request has come,
/// this never returns: nobody can tell without reading on whether the client has gone.
awaitable<void> Connection::until_client_leaves() {
  boost::system::error_code gone = std::get<0>(co_await socket_.async_wait(tcp::socket::wait_read, WITH_ERROR));
  if (!gone && socket_.available(gone) > 0) {
    co_await loop::Condition().wait([] { return false; });
  }
}

awaitable<void> Connection::until_server_stops() {
  co_await state_.changed.wait([this] { return state_.stopping; });
}

}  // namespace

bool ServerState::drop_longest_idle() {
  if (idle.empty()) {
    return false;
  }
  // To its task, this looks like a client that has gone; every wait of a connection is prepared for that.
  boost::system::error_code gone;
  idle.front().socket.shutdown(tcp::socket::shutdown_both, gone);
  idle.pop_front();
  return true;
}

awaitable<void> serve_connection(tcp::socket socket, ServerState& state) {
  Connection connection(std::move(socket), state);
  co_await loop::race(connection.serve(), connection.watch());
}

}  // namespace qv_core::http
