#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "qv_core/http/headers.hpp"
#include "qv_sdk/platform/descriptor.hpp"

struct HttpResponse {
  int status = 0;
  qv_core::http::Headers headers;
  std::string body;  ///< empty for a stream, which `Client::chunk` reads

  std::string header(std::string_view name) const { return std::string(headers.find(name).value_or("(none)")); }

  /// "404 {"detail":"Not Found"}"
  std::string summary() const { return std::to_string(status) + ' ' + body; }
};

/// One connection to a loopback port. Sends exactly the given bytes, and throws after a timeout of 30 s.
class Client {
 public:
  /// `headers` are sent with every request. Each needs its line end.
  explicit Client(std::uint16_t port, std::string headers = "");

  /// `request` is a method and a target: "GET /api/health".
  HttpResponse ask(std::string_view request, std::string_view headers = "", std::string_view body = "");

  /// Sends a request without waiting for the response, which `receive` returns.
  void send_request(std::string_view request, std::string_view headers = "", std::string_view body = "");

  void send(std::string_view bytes);
  void finish();  ///< sends nothing more, as when the client goes away; responses can still be read
  HttpResponse receive(bool with_body = true);

  /// Returns the next piece of a stream, or `std::nullopt` after its last.
  std::optional<std::string> chunk();

  /// Returns all that comes until the server closes the connection.
  std::string read_to_end();

 private:
  bool fill();
  std::string read(std::size_t count);
  std::string read_line();

  qv_sdk::platform::Descriptor socket_;
  std::string headers_;
  std::string unread_;
};
