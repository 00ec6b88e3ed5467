/*
 * Fetches the catalogue's index and the files of its entries over HTTP, with a size limit on each
 * body. Both methods of the client build a request, send it and read the body through one helper,
 * which turns an oversized response into DamagedDownload. An index request can be conditional, so
 * an unchanged index costs no download. Signatures and hashes are not compared here: that is left
 * to the code that receives the bytes.
 */
#include "qv_core/catalog/client.hpp"

#include <fmt/core.h>

#include "qv_core/catalog/index.hpp"
#include "qv_core/outside.hpp"
#include "qv_sdk/http/fetch.hpp"
#include "qv_sdk/transport.hpp"

namespace qv_core::catalog {
namespace {

namespace http = qv_sdk::http;

constexpr std::size_t MAX_FILE = 1 << 20;

/// Returns whether a request can carry this ETag. A request with an invalid one couldn't be made at all, and a server
/// may refuse a long one.
bool is_valid_etag(const std::string& etag) {
  return !etag.empty() && etag.size() <= 1024 && qv_sdk::is_header_value(etag);
}

// Takes its arguments by value, because a coroutine can outlive the caller's temporaries. Only a
// failure of kind RESPONSE becomes DamagedDownload; the others go up as they are.
awaitable<std::string> read_limited(http::Response response, std::size_t max_size, std::string name) {
  try {
    co_return co_await http::read_all(std::move(response), max_size);
  } catch (const http::RequestError& failure) {
    if (failure.kind() != http::ErrorKind::RESPONSE) {
      throw;
    }
  }
  throw DamagedDownload(fmt::format("{} is over {} bytes", name, max_size));
}

}  // namespace

awaitable<std::optional<CatalogClient::Envelope>> CatalogClient::index(std::optional<std::string> etag) const {
  http::Request request = outside::request(base_url_ + "/index.json");
  // An ETag that can't be sent is dropped, which makes the request unconditional and brings the
  // whole index.
  const bool is_conditional = etag && is_valid_etag(*etag);
  if (is_conditional) {
    request.headers.push_back({"If-None-Match", *etag});
  }
  http::Response response = (co_await http::follow(client_, std::move(request))).response;
  // Comes before require_success, since 304 is not a success status. It counts as "unchanged" only
  // if an ETag was sent.
  if (is_conditional && response.status() == 304) {
    co_return std::nullopt;
  }
  response = http::require_success(std::move(response));
  // The ETag is copied into the envelope before the response is moved away to read its body.
  const auto etag_header = response.header("etag");
  Envelope envelope{.etag = etag_header ? std::optional<std::string>(*etag_header) : std::nullopt};
  envelope.bytes = co_await read_limited(std::move(response), MAX_ENVELOPE, "the index");
  co_return envelope;
}

awaitable<std::string> CatalogClient::file(std::string entry, std::string sha256, std::string name) const {
  http::Request request = outside::request(fmt::format("{}/{}", base_url_, file_path(entry, sha256)));
  co_return co_await read_limited(co_await http::get(client_, std::move(request)), MAX_FILE, std::move(name));
}

std::string file_path(std::string_view entry, std::string_view sha256) {
  return fmt::format("files/{}/{}", entry, sha256);
}

std::string catalog_url() { return outside::service_url("QV_CATALOG_URL", QV_CATALOG_URL); }

}  // namespace qv_core::catalog
