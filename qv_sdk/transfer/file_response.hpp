#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <utility>

#include "qv_sdk/http/client.hpp"
#include "qv_sdk/transfer/gates.hpp"

namespace qv_sdk::transfer {

/// Throws the failure as a work::TransferError, whose key names the text for a person.
[[noreturn]] void throw_transfer_error(const http::RequestError& failure);

/// The response to a request for a file, and the bytes that it brings. While the server is silent, a task that waits
/// for them lends its permit to others. Calls throw work::TransientError if the response breaks off.
class FileResponse : private http::Response {
 public:
  /// `slot` is the one that the request holds.
  FileResponse(http::Response response, TransferGates& gates, TransferGates::Slot& slot)
      : http::Response(std::move(response)), gates_(gates), slot_(slot) {}

  using http::Response::header;
  using http::Response::headers;
  using http::Response::length;
  using http::Response::skip_rest;
  using http::Response::status;

  /// Says which part of the file the response brings: its first byte, and the size of the whole file if that is known.
  void set_range(std::int64_t first, std::optional<std::int64_t> total);

  /// Returns the place in the file of the byte that comes next.
  std::int64_t position() const { return position_; }

  /// Waits until `next` returns at once.
  awaitable<void> wait_for_bytes();

  /// Returns the next bytes, or "" at the end.
  awaitable<std::string> next();

  /// Returns whether all bytes have been returned.
  bool is_over() const { return ahead_.empty() && is_read(); }

  /// Returns so many of the next bytes, or fewer at the end.
  awaitable<std::string> next(std::size_t size);

  /// Returns whether the body begins as a web page does. It also does so if nothing is in it.
  awaitable<bool> is_page();

 private:
  /// Waits for further bytes. Returns false at the end.
  awaitable<bool> read_ahead();

  TransferGates& gates_;
  TransferGates::Slot& slot_;
  std::int64_t position_ = 0;
  std::optional<std::int64_t> total_{};
  std::string ahead_;  ///< bytes that have come and weren't returned yet
};

}  // namespace qv_sdk::transfer
