#include "qv_core/http/post.hpp"

#include <fmt/core.h>

#include <boost/beast/http/parser.hpp>
#include <boost/beast/http/string_body.hpp>
#include <limits>
#include <vector>

#include "qv_core/http/request.hpp"
#include "qv_core/platform/local_connection.hpp"

namespace qv_core::http {
namespace {

namespace asio = boost::asio;
namespace beast = boost::beast;
using platform::LocalConnection;

constexpr std::size_t BUFFER_SIZE = 256UL * 1024;

std::string head_of(std::uint16_t port, std::string_view target, const Headers& headers, std::size_t length) {
  std::string head = fmt::format("POST {} HTTP/1.1\r\nHost: {}\r\nContent-Length: {}\r\nConnection: close\r\n", target,
                                 authority("127.0.0.1", port), length);
  for (const auto& [name, value] : headers) {
    head += fmt::format("{}: {}\r\n", name, value);
  }
  return head + "\r\n";
}

LocalConnection connect(std::uint16_t port, qv_sdk::RealSeconds timeout) {
  try {
    return {port, timeout};
  } catch (const std::system_error& error) {
    throw NotConnected(error.what());
  }
}

void check(const beast::error_code& error) {
  // `need_more` only says that the bytes so far end in the middle of something; the next piece
  // continues it.
  if (error && error != beast::http::error::need_more) {
    throw std::runtime_error("not a whole answer in HTTP: " + error.message());
  }
}

PostResponse receive(LocalConnection& connection) {
  beast::http::response_parser<beast::http::string_body> parser;
  // Beast refuses bodies over a default limit, which would break a long response.
  parser.body_limit(std::numeric_limits<std::uint64_t>::max());
  // Lets one `put` go on from the head into the body, instead of stopping after the head.
  parser.eager(true);
  std::vector<char> buffer(BUFFER_SIZE);
  std::string unread;  // a piece of the head, which is read whole
  while (!parser.is_done()) {
    beast::error_code error;
    const std::string_view received = connection.receive(buffer);
    if (received.empty()) {
      if (!parser.got_some()) {
        throw ConnectionLost("closed without an answer");
      }
      // A body without a declared length ends with the connection, and this completes it. If a
      // declared length isn't reached, it sets an error, which `check` throws.
      parser.put_eof(error);
      check(error);
      break;
    }
    unread += received;
    // `put` returns how many bytes it has used, and only those are removed. Of a head of 300 bytes
    // that comes as 200 and 100, it uses none at first, then all 300.
    unread.erase(0, parser.put(asio::buffer(unread), error));
    check(error);
  }
  return {parser.get().result_int(), std::move(parser.get().body())};
}

}  // namespace

PostResponse post(std::uint16_t port, std::string_view target, const Headers& headers, std::string_view body,
                  qv_sdk::RealSeconds timeout) {
  LocalConnection connection = connect(port, timeout);
  try {
    // If the head's `send` returns false, the body is skipped, but the answer is still read.
    if (connection.send(head_of(port, target, headers, body.size()))) {
      connection.send(body);
    }
    return receive(connection);
  } catch (const std::system_error& error) {
    throw ConnectionLost(error.what());
  }
}

}  // namespace qv_core::http
