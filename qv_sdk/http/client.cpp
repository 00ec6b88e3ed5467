#include "qv_sdk/http/client.hpp"

#include <boost/asio/co_spawn.hpp>
#include <boost/asio/detached.hpp>

#include "qv_sdk/http/exchange.hpp"
#include "qv_sdk/http/gunzip.hpp"
#include "qv_sdk/http/multi.hpp"
#include "qv_sdk/loop/condition.hpp"
#include "qv_sdk/loop/race.hpp"
#include "qv_sdk/text/unicode.hpp"

namespace qv_sdk::http {
namespace {

/// The longest wait for the rest of a response that is no longer read.
constexpr std::chrono::seconds DRAIN_TIMEOUT(5);

/// The share of a request's read time-out after which a silent connection is given up. If it were given up no sooner
/// than its requests, the next attempts would be made on it, too.
constexpr double CONNECTION_TIMEOUT_SHARE = 0.9;

/// The most transfers that are kept for further requests. Each takes some 10 KB.
constexpr std::size_t MAX_SPARE_TRANSFERS = 64;

awaitable<void> drain(std::shared_ptr<Exchange> exchange) {
  const auto read_all = [&]() -> awaitable<void> {
    while (!(co_await exchange->read()).empty()) {
    }
  };
  co_await loop::with_timeout(read_all(), DRAIN_TIMEOUT);
}

}  // namespace

/// Owned by the client and by its responses, which may outlive the client.
class Client::ExchangePool : public std::enable_shared_from_this<ExchangePool> {
 public:
  explicit ExchangePool(const loop::Executor& executor);

  /// Throws RequestError for a request that can't be made. The transfer ends when the last owner lets go of the
  /// exchange.
  std::shared_ptr<Exchange> start(Request request);

 private:
  Exchange::RequestHeaders headers_of(const Request& request);
  std::shared_ptr<Exchange> share(std::unique_ptr<Exchange> exchange);
  void recycle(std::unique_ptr<Exchange> exchange);
  EasyHandle acquire_transfer();

  loop::Executor executor_;
  std::unique_ptr<CURLSH, FreeWith<&Curl::share_cleanup>> curl_share_{curl().share_init()};
  std::shared_ptr<Multi> multi_;
  std::vector<EasyHandle> spare_transfers_;

  // Of the last GET. Most files of a run are requested alike.
  std::vector<Header> last_headers_;
  Exchange::RequestHeaders last_sent_;
};

Client::ExchangePool::ExchangePool(const loop::Executor& executor)
    : executor_(executor), multi_(std::make_shared<Multi>(executor, [](CURL* transfer, CURLcode result) {
        Exchange::of(transfer).end(result);
      })) {
  curl().share_setopt(curl_share_.get(), CURLSHOPT_SHARE, CURL_LOCK_DATA_SSL_SESSION);
}

std::shared_ptr<Exchange> Client::ExchangePool::start(Request request) {
  const RealSeconds timeout = CONNECTION_TIMEOUT_SHARE * request.read_timeout;
  Exchange::RequestHeaders headers = headers_of(request);
  auto exchange = std::make_unique<Exchange>(acquire_transfer(), std::move(request), std::move(headers));
  multi_->add(exchange->transfer(), timeout);
  return share(std::move(exchange));
}

Exchange::RequestHeaders Client::ExchangePool::headers_of(const Request& request) {
  if (request.body) {
    return Exchange::header_list(request.headers, true);
  }
  if (!last_sent_ || last_headers_ != request.headers) {
    last_sent_ = Exchange::header_list(request.headers, false);
    last_headers_ = request.headers;
  }
  return last_sent_;
}

std::shared_ptr<Exchange> Client::ExchangePool::share(std::unique_ptr<Exchange> exchange) {
  return {exchange.release(),
          [self = shared_from_this()](Exchange* returned) { self->recycle(std::unique_ptr<Exchange>(returned)); }};
}

void Client::ExchangePool::recycle(std::unique_ptr<Exchange> exchange) {
  if (exchange->stop_reading()) {
    co_spawn(executor_, drain(share(std::move(exchange))), boost::asio::detached);
    return;
  }
  if (!exchange->is_over()) {
    exchange->abandon();
    multi_->remove(exchange->transfer());
  }
  if (spare_transfers_.size() < MAX_SPARE_TRANSFERS) {
    spare_transfers_.push_back(exchange->take_transfer());
  }
}

EasyHandle Client::ExchangePool::acquire_transfer() {
  if (spare_transfers_.empty()) {
    return Exchange::new_transfer(curl_share_.get());
  }
  EasyHandle spare = std::move(spare_transfers_.back());
  spare_transfers_.pop_back();
  return spare;
}

std::optional<std::string_view> value_of(const Headers& headers, std::string_view name) {
  const auto found = headers.find(name);
  return found == headers.end() ? std::nullopt : std::optional<std::string_view>(found->second);
}

bool is_redirect(int status) {
  return status == 301 || status == 302 || status == 303 || status == 307 || status == 308;
}

Client::~Client() = default;

awaitable<Response> Client::open(Request request) {
  if (!exchanges_) {
    exchanges_ = std::make_shared<ExchangePool>(executor_);
  }
  const bool decodes = request.decodes;
  std::shared_ptr<Exchange> exchange = exchanges_->start(std::move(request));
  co_await exchange->wait_for_headers();
  co_return Response(std::move(exchange), decodes);
}

Response::Response(std::shared_ptr<Exchange> exchange, bool decodes) : exchange_(std::move(exchange)) {
  if (decodes && text::lower(header("content-encoding").value_or("")) == "gzip") {
    gunzip_ = std::make_shared<Gunzip>();
  }
}

int Response::status() const { return exchange_->head().status(); }

const Headers& Response::headers() const { return exchange_->head().headers(); }

std::optional<std::string_view> Response::header(std::string_view name) const { return value_of(headers(), name); }

std::optional<std::int64_t> Response::length() const { return gunzip_ ? std::nullopt : exchange_->length(); }

bool Response::is_read() const { return !gunzip_ && exchange_->is_read(); }

awaitable<std::string> Response::read() { return gunzip_ ? read_decoded() : exchange_->read(); }

awaitable<std::string> Response::read_decoded() {
  while (true) {
    co_await loop::yield();  // or a body that grows a thousandfold would keep the loop to itself
    if (std::string piece = gunzip_->next(); !piece.empty()) {
      co_return piece;
    }
    std::string encoded = co_await exchange_->read();
    if (encoded.empty()) {
      if (!gunzip_->is_complete()) {
        throw RequestError(ErrorKind::TRUNCATED, "its gzip encoding breaks off");
      }
      co_return encoded;
    }
    gunzip_->add(std::move(encoded));
  }
}

awaitable<void> Response::skip_rest() {
  if (exchange_->stop_reading()) {
    try {
      co_await drain(exchange_);
    } catch (const RequestError&) {  // then the connection is closed  NOLINT(bugprone-empty-catch)
    }
  }
}

}  // namespace qv_sdk::http
