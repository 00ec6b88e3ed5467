#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "qv_core/http/headers.hpp"
#include "qv_core/support/loop.hpp"

namespace qv_core::http {

/// The path and query of a request. Decoded once, here, so that guards, routes and files can't read them differently.
class Target {
 public:
  /// Throws HttpError 400 unless it is a path, and for a path that holds a NUL or a step "..", however it is written.
  explicit Target(std::string_view as_sent);

  const std::string& path() const { return path_; }

  /// Returns the decoded value of the last query parameter of that name.
  std::optional<std::string> parameter(std::string_view name) const;

  /// Returns the target as it was sent, without the query parameters of that name.
  std::string without_parameter(std::string_view name) const;

 private:
  std::string_view path_as_sent() const;
  std::string_view query() const;

  std::string as_sent_;
  std::string path_;
};

/// Returns a host and a port as they stand in an address: "127.0.0.1:80", "[::1]:80".
std::string authority(std::string_view host, std::uint16_t port);

struct Request {
  std::string method;
  Target target;
  Headers headers{};

  /// Reads the body, which stays with the client until then, so a request that is refused costs no memory. Call it
  /// once. Throws HttpError 413 for a body that is longer than `max_bytes`; when its length is declared, before it is
  /// read. Throws HttpError 400 for a body that doesn't arrive whole.
  std::function<awaitable<std::string>(std::uint64_t max_bytes)> read_body{};

  /// Returns when nobody waits for the response any more, since the client has gone or the server stops. Call it once
  /// the body is read. A client that has sent its next request already is taken to be there.
  std::function<awaitable<void>()> until_abandoned{};

  std::optional<std::string_view> cookie(std::string_view name) const;
};

}  // namespace qv_core::http
