#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <stdexcept>
#include <string>
#include <string_view>

#include "qv_core/http/headers.hpp"
#include "qv_core/support/loop.hpp"
#include "qv_sdk/text/json.hpp"
#include "qv_sdk/text/json_writer.hpp"

namespace qv_core::http {

/// Sends the client the next piece of a body, and waits while the client doesn't read.
using Send = std::function<awaitable<void>(std::string_view piece)>;

/// A body that is made while it is sent. `write` is cancelled when the server stops, and also when the client goes if
/// `length` is unknown. If it is known, a later `send` throws then.
struct Stream {
  std::function<awaitable<void>(const Send& send)> write;
  std::optional<std::uint64_t> length{};
};

/// The server adds the headers for the date, the length and the connection.
struct Response {
  unsigned status = 200;
  Headers headers{};
  std::string body{};
  std::optional<Stream> stream{};  ///< in place of `body`
};

Response json_response(const qv_sdk::text::Json& value, unsigned status = 200);

/// Like `json_response`, for JSON that is written already.
Response written_json_response(std::string json, unsigned status = 200);

/// An exception that is sent as a response with its status and {"detail": ...}. The detail is a sentence where a
/// developer reads it, and an object with `code` and `message` where the interface finds its own words.
class HttpError : public std::runtime_error {
 public:
  HttpError(unsigned status, qv_sdk::text::Json detail)
      : std::runtime_error(to_text(detail)), status_(status), detail_(std::move(detail)) {}

  unsigned status() const { return status_; }
  Response response() const;

 private:
  unsigned status_;
  qv_sdk::text::Json detail_;
};

}  // namespace qv_core::http
