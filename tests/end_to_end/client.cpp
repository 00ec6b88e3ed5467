/*
 * Speaks HTTP/1.1 as plain text over one blocking loopback socket. Requests go out through `send`;
 * answers are cut from the front of `unread_`, which `fill` extends from the socket. Bytes that
 * come after one answer stay there for the next call, so answers must be received in the order of
 * their requests, and a body must be read before the next answer.
 */
#include "tests/end_to_end/client.hpp"

#include <fmt/core.h>
#include <netinet/in.h>
#include <sys/socket.h>

#include <array>
#include <system_error>

#include "qv_sdk/text/split.hpp"
#include "qv_sdk/text/trim.hpp"

namespace {

namespace text = qv_sdk::text;

std::size_t checked(ssize_t result, const char* what) {
  if (result < 0) {
    throw std::system_error(errno, std::generic_category(), what);
  }
  return static_cast<std::size_t>(result);
}

}  // namespace

Client::Client(std::uint16_t port, std::string headers)
    : socket_(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)),
      headers_(fmt::format("Host: 127.0.0.1:{}\r\n", port) + std::move(headers)) {
  const timeval timeout{.tv_sec = 30, .tv_usec = 0};
  // The limit holds for a single `recv`, so a slow answer that keeps coming can take longer in
  // total.
  setsockopt(socket_.number(), SOL_SOCKET, SO_RCVTIMEO, &timeout, sizeof timeout);
  const sockaddr_in address{AF_INET, htons(port), {htonl(INADDR_LOOPBACK)}, {}};
  checked(connect(socket_.number(), reinterpret_cast<const sockaddr*>(&address), sizeof address), "connect");
}

HttpResponse Client::ask(std::string_view request, std::string_view headers, std::string_view body) {
  send_request(request, headers, body);
  // An answer to HEAD may state a length, but no body follows, and `receive` would wait for it in
  // vain.
  return receive(!request.starts_with("HEAD "));
}

void Client::send_request(std::string_view request, std::string_view headers, std::string_view body) {
  const std::string length = body.empty() ? "" : fmt::format("Content-Length: {}\r\n", body.size());
  send(fmt::format("{} HTTP/1.1\r\n{}{}{}\r\n{}", request, headers_, headers, length, body));
}

void Client::send(std::string_view bytes) {
  while (!bytes.empty()) {
    // The kernel may take a part of the bytes, so the loop goes on with the rest. MSG_NOSIGNAL
    // turns a closed connection into an exception instead of a deadly SIGPIPE.
    bytes.remove_prefix(checked(::send(socket_.number(), bytes.data(), bytes.size(), MSG_NOSIGNAL), "send"));
  }
}

void Client::finish() { checked(shutdown(socket_.number(), SHUT_WR), "shutdown"); }

HttpResponse Client::receive(bool with_body) {
  const std::string first = read_line();
  if (!first.starts_with("HTTP/1.1 ")) {
    throw std::runtime_error("not the beginning of an answer: " + first);
  }
  // The 9 characters are "HTTP/1.1 "; `stoi` stops at the blank, so "404 Not Found" gives 404.
  HttpResponse response{std::stoi(first.substr(9)), {}, ""};
  for (std::string line; !(line = read_line()).empty();) {
    std::string_view value = line;
    const std::string name(text::consume_until(value, ":"));
    response.headers.add(name, std::string(text::trim(value)));
  }
  // Without a length, the body stays unread for `chunk` or `read_to_end`.
  if (with_body && response.headers.find("content-length")) {
    response.body = read(std::stoul(response.header("content-length")));
  }
  return response;
}

// A size line of "1a" stands for 26 bytes, and a line end follows them. The last piece has size 0:
// `read(0)` takes nothing, and the second `read_line` removes the closing blank line.
std::optional<std::string> Client::chunk() {
  std::string piece = read(std::stoul(read_line(), nullptr, 16));
  read_line();
  return piece.empty() ? std::nullopt : std::optional(std::move(piece));
}

std::string Client::read_to_end() {
  while (fill()) {
  }
  return std::exchange(unread_, "");
}

bool Client::fill() {
  std::array<char, 16384> bytes{};
  const std::size_t count = checked(recv(socket_.number(), bytes.data(), bytes.size(), 0), "receive");
  unread_.append(bytes.data(), count);
  return count > 0;
}

std::string Client::read(std::size_t count) {
  while (unread_.size() < count) {
    if (!fill()) {
      throw std::runtime_error("the server has closed the connection");
    }
  }
  std::string taken = unread_.substr(0, count);
  unread_.erase(0, count);
  return taken;
}

std::string Client::read_line() {
  std::string line;
  while (!line.ends_with("\r\n")) {
    line += read(1);
  }
  return line.substr(0, line.size() - 2);
}
