#pragma once

#include <array>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "qv_sdk/http/client.hpp"
#include "qv_sdk/http/curl.hpp"
#include "qv_sdk/http/response_head.hpp"
#include "qv_sdk/loop/condition.hpp"

namespace qv_sdk::http {

/// An address as parsed by curl itself: another parser might see another host in it than the one that curl connects to.
using ParsedAddress = std::unique_ptr<CURLU, FreeWith<&Curl::url_cleanup>>;

/// Returns the address as it goes to the server, with blanks and foreign letters encoded. Throws RequestError unless it
/// is an http or https one. Defined in `address.cpp`, like all that takes addresses apart.
ParsedAddress checked_address(std::string_view text);

/// One request and its response: the callbacks of curl write the response here, and a coroutine reads it. Belongs to
/// the loop's thread.
class Exchange {
 public:
  /// The headers of a request as curl takes them. Many requests of a run may have the same.
  using RequestHeaders = std::shared_ptr<curl_slist>;
  static RequestHeaders header_list(const std::vector<Header>& headers, bool has_body);

  /// This and `header_list` throw RequestError for a request that can't be made.
  Exchange(EasyHandle transfer, Request request, RequestHeaders headers);
  Exchange(const Exchange&) = delete;
  Exchange& operator=(const Exchange&) = delete;
  ~Exchange() = default;

  /// Returns a new transfer of curl, set up for any exchange. All of them share what `shared` holds.
  static EasyHandle new_transfer(CURLSH* shared);

  /// Returns the exchange that owns the transfer.
  static Exchange& of(CURL* transfer);

  CURL* transfer() const { return transfer_.get(); }
  EasyHandle take_transfer() { return std::move(transfer_); }

  /// Waits for the final headers. This and `read` throw RequestError.
  awaitable<void> wait_for_headers();
  awaitable<std::string> read();

  const ResponseHead& head() const { return head_; }
  std::optional<std::int64_t> length() const;

  /// Called when curl has ended the transfer.
  void end(CURLcode result);
  bool is_over() const { return is_over_; }
  bool is_read() const { return is_over_ && unread_.empty() && !failure_; }

  /// Called when the body is no longer wanted. Returns whether to read the rest all the same, which keeps the
  /// connection: if it is short, and the reader wasn't cancelled in the middle of a wait.
  bool stop_reading();

  /// Must be called before a transfer is removed from curl that isn't over.
  void abandon();

 private:
  static std::size_t on_header(char* line, std::size_t one, std::size_t size, void* self) noexcept;
  static std::size_t on_body(char* bytes, std::size_t one, std::size_t size, void* self) noexcept;
  static int on_connected(void* self, char*, char*, int, int) noexcept;
  static int on_progress(void* self, curl_off_t, curl_off_t, curl_off_t, curl_off_t) noexcept;

  std::size_t take_body(std::string_view bytes);
  void reserve_buffer();
  void resume();
  std::optional<RequestError> failure_of(CURLcode result) const;

  EasyHandle transfer_;
  ParsedAddress address_;  ///< curl reads it from here
  RequestHeaders request_headers_;
  std::optional<std::string> request_body_;         ///< curl reads it from here
  std::array<char, CURL_ERROR_SIZE> error_text_{};  ///< in curl's words
  RealSeconds read_timeout_;
  std::optional<loop::Deadline> response_deadline_;  ///< unset until there is a connection
  loop::Condition changed_;

  ResponseHead head_;
  std::size_t headers_size_ = 0;  ///< of all lines, also of interim responses
  std::int64_t received_ = 0;
  std::string unread_;
  std::size_t last_read_size_ = 0;  ///< the size of what `read` has returned last
  std::optional<RequestError> failure_;

  /// Only the end of the connection marks the end of the body, and its TLS isn't closed as of the last progress call.
  /// Once the transfer is over, this means that the connection was cut.
  bool is_cut_ = false;
  bool is_paused_ = false;
  bool is_reader_gone_ = false;
  bool is_abandoned_ = false;
  bool is_over_ = false;
};

}  // namespace qv_sdk::http
