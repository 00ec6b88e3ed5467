/*
 * Hands out the body of a response piece by piece and sorts what fails on the way into permanent
 * and transient errors. New bytes are appended to `ahead_` by `read_ahead`, and the other methods
 * serve themselves from there. Only the two forms of `next` move `position_` on, so a look at the
 * beginning uses up nothing.
 */
#include "qv_sdk/transfer/file_response.hpp"

#include <utility>

#include "qv_sdk/transfer/responses.hpp"
#include "qv_sdk/work.hpp"

namespace qv_sdk::transfer {

using text::JsonObject;
using work::PermanentError;
using work::TransientError;

void throw_transfer_error(const http::RequestError& failure) {
  const JsonObject detail{{"detail", failure.what()}};
  switch (failure.kind()) {
    case http::ErrorKind::ADDRESS:
      throw PermanentError("download.bad_url", detail);
    case http::ErrorKind::REQUEST:
      throw PermanentError("download.bad_request", detail);
    case http::ErrorKind::CERTIFICATE:
      throw PermanentError("download.connection", detail);
    case http::ErrorKind::TIMEOUT:
      throw TransientError("download.timeout");
    case http::ErrorKind::CONNECTION:
    case http::ErrorKind::TRUNCATED:
    case http::ErrorKind::RESPONSE:
      break;
  }
  throw TransientError("download.connection", detail);
}

void FileResponse::set_range(std::int64_t first, std::optional<std::int64_t> total) {
  position_ = first;
  total_ = total;
}

awaitable<void> FileResponse::wait_for_bytes() {
  if (ahead_.empty()) {
    co_await read_ahead();
  }
}

awaitable<std::string> FileResponse::next() {
  co_await wait_for_bytes();
  position_ += static_cast<std::int64_t>(ahead_.size());
  co_return std::exchange(ahead_, {});
}

awaitable<std::string> FileResponse::next(std::size_t size) {
  while (ahead_.size() < size && co_await read_ahead()) {
  }
  std::string bytes = ahead_.substr(0, size);
  ahead_.erase(0, size);
  position_ += static_cast<std::int64_t>(bytes.size());
  co_return bytes;
}

awaitable<bool> FileResponse::is_page() {
  constexpr std::size_t MAX_BLANKS = 64 << 10;
  // The size is checked between reads, so `ahead_` may outgrow the limit by one piece. All that
  // was read stays there for `next`.
  while (!first_visible(ahead_) && ahead_.size() < MAX_BLANKS && co_await read_ahead()) {
  }
  co_return begins_as_page(ahead_);
}

awaitable<bool> FileResponse::read_ahead() {
  if (is_read()) {
    co_return false;
  }
  // While `wait` is registered, the gates may take the overall permit out of the slot. `end` makes
  // sure that the slot has one again before the bytes are used.
  TransferGates::ServerWait wait(gates_, slot_);
  try {
    std::string some = co_await read();
    wait.end();
    const bool is_end = some.empty();
    ahead_ = ahead_.empty() ? std::move(some) : ahead_.append(some);
    co_return !is_end;
  } catch (const http::RequestError& failure) {
    if (total_ && failure.kind() == http::ErrorKind::TRUNCATED) {
      // Bytes in `ahead_` have come too, though `position_` doesn't count them yet: with 1200
      // returned and 50 ahead, 1250 were received.
      const std::int64_t received = position_ + static_cast<std::int64_t>(ahead_.size());
      throw TransientError("download.body_truncated", {{"written", received}, {"expected", *total_}});
    }
    throw_transfer_error(failure);
  }
}

}  // namespace qv_sdk::transfer
