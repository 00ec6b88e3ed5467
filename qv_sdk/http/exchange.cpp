#include "qv_sdk/http/exchange.hpp"

#include <fmt/core.h>

#include <algorithm>

#include "qv_sdk/platform/environment.hpp"
#include "qv_sdk/text/quote.hpp"
#include "qv_sdk/text/trim.hpp"
#include "qv_sdk/transport.hpp"

namespace qv_sdk::http {
namespace {

/// What curl reads at once. With its usual 16 KB, most of a fast transfer's time would go into asking for more.
constexpr std::size_t READ_SIZE = 64 << 10;

/// Reading so much takes less time than a new connection.
constexpr std::int64_t MAX_DRAINED = 64 << 10;

/// Far more than any server needs. Not every version of curl has a limit of its own.
constexpr std::size_t MAX_HEADERS = 1 << 20;

/// Without this, a server may compress as it likes, and a range of its response would be no range of the file.
const Header IDENTITY_ENCODING{"Accept-Encoding", "identity"};

/// Headers that curl would add to a body: the type of a form, and for a large body "Expect", which costs a second if
/// the server doesn't respond to it. A line without a value leaves the header out.
constexpr const char* SUPPRESSED_HEADERS[] = {"Content-Type:", "Expect:"};

void append(HeaderList& list, const char* line) {
  curl_slist* const longer = curl().slist_append(list.get(), line);
  if (longer == nullptr) {
    throw std::bad_alloc();
  }
  if (!list) {  // otherwise, the list has the same head as before
    list.reset(longer);
  }
}

void add(HeaderList& list, const Header& header) {
  if (!is_header_name(header.name) || !is_header_value(header.value)) {
    throw RequestError(ErrorKind::REQUEST, "no request can carry the header " + text::quote(header.name));
  }
  // "Name:" would tell curl to leave that header out.
  const std::string line = text::is_blank(header.value) ? header.name + ';' : header.name + ": " + header.value;
  append(list, line.c_str());
}

/// Returns at least 1, since 0 stands for curl's own default.
long in_milliseconds(RealSeconds time) {
  return std::max(1L, static_cast<long>(std::chrono::ceil<std::chrono::milliseconds>(to_duration(time)).count()));
}

ErrorKind error_kind_of(CURLcode result, bool has_response) {
  switch (result) {
    case CURLE_URL_MALFORMAT:
      return ErrorKind::ADDRESS;
    case CURLE_PEER_FAILED_VERIFICATION:
    case CURLE_SSL_CACERT_BADFILE:
      return ErrorKind::CERTIFICATE;
    case CURLE_OPERATION_TIMEDOUT:
      return ErrorKind::TIMEOUT;
    default:
      return has_response ? ErrorKind::TRUNCATED : ErrorKind::CONNECTION;
  }
}

/// Returns whether the transfer has a TLS connection that the other side hasn't closed properly. Curl 7.88 itself takes
/// a connection that was cut for one that was closed.
bool lacks_tls_shutdown(CURL* transfer) {
  const curl_tlssessioninfo* session = nullptr;
  curl().easy_getinfo(transfer, CURLINFO_TLS_SSL_PTR, &session);
  const auto* const tls = static_cast<const SSL*>(session->internals);
  return tls != nullptr && (curl().tls_get_shutdown(tls) & SSL_RECEIVED_SHUTDOWN) == 0;
}

}  // namespace

EasyHandle Exchange::new_transfer(CURLSH* shared) {
  EasyHandle easy(curl().easy_init());
  CURL* const transfer = easy.get();
  set(transfer, CURLOPT_SHARE, shared);
  set(transfer, CURLOPT_PROTOCOLS_STR, "http,https");
  set(transfer, CURLOPT_BUFFERSIZE, long{READ_SIZE});
  set(transfer, CURLOPT_NOSIGNAL, 1L);
  set(transfer, CURLOPT_QUICK_EXIT, 1L);  // or cancelling would wait for the system's resolver
  set(transfer, CURLOPT_SUPPRESS_CONNECT_HEADERS, 1L);
  if (const std::string ca_file = platform::environment_value("SSL_CERT_FILE"); !ca_file.empty()) {
    set(transfer, CURLOPT_CAINFO, ca_file.c_str());
    set(transfer, CURLOPT_PROXY_CAINFO, ca_file.c_str());
  }
  // A folder of certificates would be searched for each connection, 20 ms long, and keeps curl from sharing the file's.
  set(transfer, CURLOPT_CAPATH, nullptr);
  set(transfer, CURLOPT_PROXY_CAPATH, nullptr);

  set(transfer, CURLOPT_HEADERFUNCTION, &Exchange::on_header);
  set(transfer, CURLOPT_WRITEFUNCTION, &Exchange::on_body);
  set(transfer, CURLOPT_PREREQFUNCTION, &Exchange::on_connected);
  set(transfer, CURLOPT_XFERINFOFUNCTION, &Exchange::on_progress);
  set(transfer, CURLOPT_NOPROGRESS, 0L);
  return easy;
}

Exchange::RequestHeaders Exchange::header_list(const std::vector<Header>& headers, bool has_body) {
  HeaderList list;
  if (has_body) {
    std::ranges::for_each(SUPPRESSED_HEADERS, [&](const char* line) { append(list, line); });
  }
  add(list, IDENTITY_ENCODING);
  for (const Header& header : headers) {
    add(list, header);
  }
  return list;
}

Exchange::Exchange(EasyHandle transfer, Request request, RequestHeaders headers)
    : transfer_(std::move(transfer)),
      address_(checked_address(request.url)),
      request_headers_(std::move(headers)),
      request_body_(std::move(request.body)),
      read_timeout_(request.read_timeout) {
  CURL* const easy = transfer_.get();
  set(easy, CURLOPT_ERRORBUFFER, error_text_.data());
  for (const CURLoption to_this :
       {CURLOPT_PRIVATE, CURLOPT_HEADERDATA, CURLOPT_WRITEDATA, CURLOPT_PREREQDATA, CURLOPT_XFERINFODATA}) {
    set(easy, to_this, this);
  }
  set(easy, CURLOPT_CURLU, address_.get());
  set(easy, CURLOPT_URL, request.url.c_str());  // only to be shown; otherwise curl would compose it
  set(easy, CURLOPT_HTTPHEADER, request_headers_.get());
  set(easy, CURLOPT_CONNECTTIMEOUT_MS, in_milliseconds(request.connect_timeout));
  if (request_body_) {
    set(easy, CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t>(request_body_->size()));
    set(easy, CURLOPT_POSTFIELDS, request_body_->data());
  } else {
    set(easy, CURLOPT_HTTPGET, 1L);  // the transfer may have been a POST before
  }
  // On a connection that the server has just closed, curl would send the request again, and nobody can tell whether the
  // first was heard. Only a GET may come twice.
  set(easy, CURLOPT_FRESH_CONNECT, request_body_ ? 1L : 0L);
}

Exchange& Exchange::of(CURL* transfer) {
  Exchange* exchange = nullptr;
  curl().easy_getinfo(transfer, CURLINFO_PRIVATE, &exchange);
  return *exchange;
}

std::optional<std::int64_t> Exchange::length() const {
  curl_off_t declared = -1;
  curl().easy_getinfo(transfer(), CURLINFO_CONTENT_LENGTH_DOWNLOAD_T, &declared);
  return declared < 0 ? std::nullopt : std::optional<std::int64_t>(declared);
}

awaitable<void> Exchange::wait_for_headers() {
  // Until there is a connection, curl limits the time.
  const auto deadline = [this] { return response_deadline_.value_or(loop::after(read_timeout_)); };
  while (!co_await changed_.wait([this] { return head_.is_whole() || is_over_; }, deadline())) {
    if (deadline() <= loop::now()) {
      throw RequestError(ErrorKind::TIMEOUT, fmt::format("no answer within {} s", read_timeout_.count()));
    }
  }
  if (!head_.is_whole()) {
    throw *failure_;
  }
}

awaitable<std::string> Exchange::read() {
  is_reader_gone_ = true;  // stays so if the wait is cancelled or runs out
  if (!co_await changed_.wait([this] { return !unread_.empty() || is_over_; }, loop::after(read_timeout_))) {
    throw RequestError(ErrorKind::TIMEOUT, fmt::format("nothing has come for {} s", read_timeout_.count()));
  }
  is_reader_gone_ = false;
  if (unread_.empty() && failure_) {
    throw *failure_;
  }
  last_read_size_ = unread_.size();
  std::string piece = std::exchange(unread_, {});
  if (is_paused_) {
    resume();  // so that more comes while the reader puts this piece away
  }
  co_return piece;
}

void Exchange::end(CURLcode result) {
  is_over_ = true;
  is_paused_ = false;
  failure_ = failure_of(result);
  changed_.notify();
}

std::optional<RequestError> Exchange::failure_of(CURLcode result) const {
  if (headers_size_ > MAX_HEADERS) {
    return RequestError(ErrorKind::CONNECTION, "the headers of the answer don't end");
  }
  if (result != CURLE_OK) {
    return RequestError(error_kind_of(result, head_.is_whole()),
                        error_text_[0] == '\0' ? curl().easy_strerror(result) : error_text_.data());
  }
  if (!head_.is_whole()) {  // curl accepts headers that break off
    return RequestError(ErrorKind::CONNECTION, "the answer broke off");
  }
  if (is_cut_) {
    return RequestError(ErrorKind::TRUNCATED, "the connection was cut");
  }
  return std::nullopt;
}

bool Exchange::stop_reading() {
  const bool was_reader_gone = std::exchange(is_reader_gone_, true);
  const std::optional<std::int64_t> declared = length();
  return !was_reader_gone && head_.is_whole() && !is_over_ && declared && *declared - received_ <= MAX_DRAINED;
}

void Exchange::abandon() {
  is_abandoned_ = true;
  if (is_paused_) {
    // Curl 7.88 never frees what it has put by for a paused transfer, if others still use its HTTP/2 connection.
    curl().easy_pause(transfer(), CURLPAUSE_CONT);
  }
}

void Exchange::resume() {
  is_paused_ = false;  // before the call, in which curl may hand over enough to be paused again
  check(curl().easy_pause(transfer_.get(), CURLPAUSE_CONT));
}

std::size_t Exchange::on_header(char* line, std::size_t, std::size_t size, void* self) noexcept {
  auto& exchange = *static_cast<Exchange*>(self);
  exchange.headers_size_ += size;
  if (exchange.headers_size_ > MAX_HEADERS) {
    return 0;  // which ends the transfer
  }
  exchange.head_.parse_line({line, size});
  if (exchange.head_.is_whole()) {
    exchange.changed_.notify();
  }
  return size;
}

std::size_t Exchange::on_body(char* bytes, std::size_t, std::size_t size, void* self) noexcept {
  return static_cast<Exchange*>(self)->take_body({bytes, size});
}

int Exchange::on_connected(void* self, char*, char*, int, int) noexcept {
  auto& exchange = *static_cast<Exchange*>(self);
  exchange.response_deadline_ = loop::after(exchange.read_timeout_);
  return CURL_PREREQFUNC_OK;
}

/// Curl makes this call a last time when it has seen the end and still holds the connection.
int Exchange::on_progress(void* self, curl_off_t, curl_off_t, curl_off_t, curl_off_t) noexcept {
  auto& exchange = *static_cast<Exchange*>(self);
  exchange.is_cut_ = exchange.head_.ends_with_connection() && lacks_tls_shutdown(exchange.transfer());
  return 0;
}

std::size_t Exchange::take_body(std::string_view bytes) {
  if (is_abandoned_) {
    return bytes.size();
  }
  if (unread_.size() + bytes.size() > Response::MAX_BUFFERED) {
    is_paused_ = true;
    return CURL_WRITEFUNC_PAUSE;
  }
  if (unread_.empty()) {
    reserve_buffer();
    changed_.notify();
  }
  unread_ += bytes;
  received_ += static_cast<std::int64_t>(bytes.size());
  return bytes.size();
}

/// Curl reads on for as long as anything comes, and hands it over in small pieces. For a fast transfer, a string that
/// grows with them would cost more than all the rest.
void Exchange::reserve_buffer() {
  std::size_t capacity = std::clamp(2 * last_read_size_, READ_SIZE, Response::MAX_BUFFERED);
  if (const std::optional<std::int64_t> declared = length()) {
    capacity = std::min(capacity, static_cast<std::size_t>(std::max<std::int64_t>(*declared - received_, 0)));
  }
  unread_.reserve(capacity);
}

}  // namespace qv_sdk::http
