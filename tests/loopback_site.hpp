#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

/// A web site on a loopback address that sends exactly what a test says, byte by byte, and records all requests.
///
///   LoopbackSite site([](LoopbackSite::Visit& visit) { visit.answer("200 OK", "", "hello"); });
///   get(site.address("/greeting"));
class LoopbackSite {
 public:
  using Clock = std::chrono::steady_clock;

  struct Request {
    std::string method;
    std::string target;                                        ///< "/photo.jpg?large"
    std::vector<std::pair<std::string, std::string>> headers;  ///< names and values, as they were sent
    Clock::time_point received_at;
    int concurrent = 1;  ///< requests that were being handled when this one came, with itself
    int connection = 0;  ///< the number of its connection, from 1

    /// Returns the value of the first header of that name, or "". The case of ASCII letters is ignored.
    std::string header(const char* name) const;
  };

  /// One request and the connection that it came on. These functions throw if the visitor is gone, which ends the
  /// visit.
  class Visit {
   public:
    const Request& request() const;

    /// Returns the request's body. Without this call, no other request can be read from the connection.
    std::string read_body();

    /// Sends a whole response. `headers` has a line end after each; a Content-Length is added.
    void respond(std::string_view status, std::string_view headers = "", std::string_view body = "");

    void send(std::string_view bytes);
    void wait(std::chrono::milliseconds time);  ///< throws at once if the visitor goes or the site is closed

    /// Closes the connection, after all that was sent has gone out.
    void hang_up();

    /// Like `hang_up`, but without the message by which TLS tells an end from a lost connection.
    void abort_connection();

    /// Drops all that the visitor sends from now on without notice, as after a change of network.
    void lose_connection();

   private:
    friend class LoopbackSite;
    struct Connection;
    explicit Visit(Connection& connection) : connection_(connection) {}

    Connection& connection_;
  };

  /// Returns whether `Visit::lose_connection` works. Some systems allow it to root only.
  static bool can_lose_connections();

  /// Called for each request on a thread of its connection, so several may run at once.
  using Handler = std::function<void(Visit&)>;

  /// Listens on a free port of any address in 127.0.0.0/8. With `certificate`, a file as
  /// `write_certificate` makes one, it speaks TLS.
  explicit LoopbackSite(Handler handler, const std::string& host = "127.0.0.1", const std::string& certificate = "");
  LoopbackSite(const LoopbackSite&) = delete;
  LoopbackSite& operator=(const LoopbackSite&) = delete;
  ~LoopbackSite();

  /// Returns the address of something on the site: "http://127.0.0.1:40123/photo.jpg".
  std::string address(std::string_view target = "/") const;
  std::uint16_t port() const;

  /// Returns all requests so far.
  std::vector<Request> requests() const;

 private:
  struct State;

  std::unique_ptr<State> state_;
};
