#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

#include "qv_sdk/loop/awaitable.hpp"
#include "qv_sdk/support/real_time.hpp"

/// The one HTTP client, for the core and for transfers. It speaks http and https, checks every certificate, takes
/// proxies from the environment, and follows no redirect: each hop is its caller's decision.
///
///   Response response = co_await client.open({.url = address});
///   if (response.status() == 200) {
///     for (std::string some; !(some = co_await response.read()).empty();) file.write(some);
///   }
namespace qv_sdk::http {

enum class ErrorKind {
  ADDRESS,      ///< not a valid http or https address
  REQUEST,      ///< it can't be made, so it wasn't sent
  CONNECTION,   ///< none could be made, or it broke before the response
  CERTIFICATE,  ///< the other side can't prove who it is
  TIMEOUT,
  TRUNCATED,  ///< the body has ended too early
  RESPONSE,   ///< not what was asked for; the client itself never throws this
};

/// `what()` is the cause in a few words, for the end of a sentence.
class RequestError : public std::runtime_error {
 public:
  RequestError(ErrorKind kind, const std::string& cause) : std::runtime_error(cause), kind_(kind) {}

  ErrorKind kind() const { return kind_; }

 private:
  ErrorKind kind_;
};

/// The headers of an answer, by their names in small letters. If a name comes again, its values are joined by ", ".
using Headers = std::map<std::string, std::string, std::less<>>;

std::optional<std::string_view> value_of(const Headers& headers, std::string_view name);

struct Header {
  std::string name;
  std::string value;

  bool operator==(const Header&) const = default;
};

struct Request {
  std::string url;
  std::vector<Header> headers{};

  /// The body of a POST, which is sent only once. `headers` must have its Content-Type. If a server hangs up in the
  /// middle of a large body, its response may be lost. Without a body, the request is a GET.
  std::optional<std::string> body{};

  RealSeconds connect_timeout{15.0};
  RealSeconds read_timeout{60.0};  ///< to send the body and get the headers, then for each further piece that comes

  /// Whether to decode a body with the Content-Encoding gzip. No server is asked for one, but some send it all the
  /// same. For a person's files this must stay off: some servers declare the compression of a .gz file this way.
  bool decodes = false;
};

class Exchange;
class Gunzip;

/// A response whose headers are here and whose body is still coming. At most MAX_BUFFERED bytes are buffered, so a
/// reader with a slow disk slows the sender.
///
/// Destroying it gives the connection back to the client. A short rest of the body is read for that; with any other,
/// the connection is closed.
class Response {
 public:
  static constexpr std::size_t MAX_BUFFERED = 1 << 20;

  Response(Response&&) = default;
  Response& operator=(Response&&) = default;
  Response(const Response&) = delete;
  Response& operator=(const Response&) = delete;
  ~Response() = default;

  int status() const;
  const Headers& headers() const;
  std::optional<std::string_view> header(std::string_view name) const;

  /// Returns the size of the body as the server has declared it. Returns `std::nullopt` if it hasn't, or if the body is
  /// decoded.
  std::optional<std::int64_t> length() const;

  /// Waits for a part of the body, and returns all that has come since the last call. Returns "" at the end.
  awaitable<std::string> read();

  /// Returns true if `read` would return "" at once, which saves the caller a wait at the end of the body. Always false
  /// for a body that is decoded.
  bool is_read() const;

  /// Reads a short rest of the body, for callers that count connections: this one is free when it returns. Does nothing
  /// if the rest is long, or if its length isn't known. The caller mustn't read afterwards. Doesn't throw if the body
  /// breaks off.
  awaitable<void> skip_rest();

 private:
  friend class Client;
  Response(std::shared_ptr<Exchange> exchange, bool decodes);
  awaitable<std::string> read_decoded();

  std::shared_ptr<Exchange> exchange_;
  std::shared_ptr<Gunzip> gunzip_;  ///< for a body that is decoded
};

/// Keeps connections for further requests to the same hosts. Belongs to one loop and its thread. Doesn't limit the
/// number of connections: that is up to the caller.
class Client {
 public:
  explicit Client(loop::Executor executor) : executor_(std::move(executor)) {}
  Client(const Client&) = delete;
  Client& operator=(const Client&) = delete;
  ~Client();

  /// Sends a request, and waits for the headers of the final response. Throws RequestError, as `Response::read` does. A
  /// task that is cancelled leaves at once, and its connection is closed.
  awaitable<Response> open(Request request);

 private:
  class ExchangePool;

  loop::Executor executor_;
  std::shared_ptr<ExchangePool> exchanges_;  ///< made for the first request
};

/// Returns whether a response with this status names another address in its Location.
bool is_redirect(int status);

/// Returns the address that `link` names in a response from `base`, since a Location may be relative. It keeps the
/// login in `base` where `may_take_logins` allows that, unless it has its own. Throws RequestError if `link` isn't an
/// address.
std::string resolve(std::string_view base, std::string_view link);

/// Returns whether a login for `from` may also be sent after a redirect to `to`: only to the same host and port, and
/// never from https to http. The usual ports of http and https count as the same port when a site changes to https.
bool may_take_logins(std::string_view from, std::string_view to);

}  // namespace qv_sdk::http
