/*
 * Hands out the body of a response piece by piece, and turns failures of the connection into
 * errors that are either permanent or worth another attempt. Bytes pass through one buffer, which
 * `read_ahead` fills and both forms of `next` empty. The position counts only what has been handed
 * out, so what was received is the position plus the buffer.
 */
#include "qv_sdk/transfer/incoming.hpp"

#include <utility>

#include "qv_sdk/transfer/answers.hpp"
#include "qv_sdk/work.hpp"

namespace qv_sdk::transfer {

using text::JsonObject;
using work::PermanentError;
using work::TransientError;

// Throws on every path: `read_ahead` relies on that, as it returns nothing after this call.
void fail_as(const http::Failure& failure) {
  const JsonObject detail{{"detail", failure.what()}};
  switch (failure.trouble()) {
    case http::Trouble::ADDRESS:
      throw PermanentError("download.bad_url", detail);
    case http::Trouble::REQUEST:
      throw PermanentError("download.bad_request", detail);
    case http::Trouble::CERTIFICATE:
      throw PermanentError("download.connection", detail);
    case http::Trouble::TIMEOUT:
      throw TransientError("download.timeout");
    case http::Trouble::CONNECTION:
    case http::Trouble::CUT_SHORT:
    case http::Trouble::ANSWER:
      break;
  }
  throw TransientError("download.connection", detail);
}

void Incoming::begin_at(std::int64_t first, std::optional<std::int64_t> total) {
  position_ = first;
  total_ = total;
}

awaitable<std::string> Incoming::next() {
  if (ahead_.empty()) {
    co_await read_ahead();
  }
  position_ += static_cast<std::int64_t>(ahead_.size());
  co_return std::exchange(ahead_, {});
}

// Returns fewer bytes than asked for only at the end of the body. With 3 bytes buffered and 5 more
// read, a call for 4 returns 4 and keeps 4.
awaitable<std::string> Incoming::next(std::size_t size) {
  while (ahead_.size() < size && co_await read_ahead()) {
  }
  std::string bytes = ahead_.substr(0, size);
  ahead_.erase(0, size);
  position_ += static_cast<std::int64_t>(bytes.size());
  co_return bytes;
}

// Takes nothing out of the buffer, so `next` still returns the bytes looked at here.
awaitable<bool> Incoming::is_page() {
  constexpr std::size_t MOST_BLANKS = 64 << 10;
  while (!first_visible(ahead_) && ahead_.size() < MOST_BLANKS && co_await read_ahead()) {
  }
  co_return begins_as_page(ahead_);
}

awaitable<bool> Incoming::read_ahead() {
  if (is_read()) {
    co_return false;
  }
  TransferGates::Silence silence(gates_, slot_);
  try {
    std::string some = co_await read();
    silence.end();
    const bool is_end = some.empty();
    ahead_ = ahead_.empty() ? std::move(some) : ahead_.append(some);
    co_return !is_end;
  } catch (const http::Failure& failure) {
    // At position 100 with 20 bytes buffered, 120 are reported as written.
    if (total_ && failure.trouble() == http::Trouble::CUT_SHORT) {
      const std::int64_t received = position_ + static_cast<std::int64_t>(ahead_.size());
      throw TransientError("download.body_truncated", {{"written", received}, {"expected", *total_}});
    }
    fail_as(failure);
  }
}

}  // namespace qv_sdk::transfer
