/*
 * Downloads the catalogue's index and single recipe files over HTTP. Both go through
 * `read_capped`, so neither is read beyond its size limit. The index can be asked for with the
 * ETag of an earlier answer, and then a 304 comes back as `std::nullopt` instead of an envelope.
 */
#include "qv_core/catalog/service.hpp"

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
bool can_be_sent(const std::string& etag) {
  return !etag.empty() && etag.size() <= 1024 && qv_sdk::is_header_value(etag);
}

awaitable<std::string> read_capped(http::Response answer, std::size_t most, std::string what) {
  try {
    co_return co_await http::read_all(std::move(answer), most);
  } catch (const http::RequestError& failure) {
    if (failure.trouble() != http::ErrorKind::RESPONSE) {
      throw;
    }
  }
  // Reached only for a RESPONSE error, which is reported as a body over the limit. Other kinds are
  // rethrown unchanged.
  throw DamagedDownload(fmt::format("{} is over {} bytes", what, most));
}

}  // namespace

awaitable<std::optional<CatalogService::Envelope>> CatalogService::index(std::optional<std::string> etag) const {
  http::Request request = outside::request(base_url_ + "/index.json");
  const bool is_conditional = etag && can_be_sent(*etag);
  if (is_conditional) {
    request.headers.push_back({"If-None-Match", *etag});
  }
  http::Response answer = (co_await http::follow(client_, std::move(request))).response;
  // A 304 means "unchanged" only if a tag was sent. Without one, it goes on to `require_success`
  // like other statuses.
  if (is_conditional && answer.status() == 304) {
    co_return std::nullopt;
  }
  answer = http::require_success(std::move(answer));
  // The tag is copied into the envelope first, because reading the body moves the answer away.
  const auto tag = answer.header("etag");
  Envelope envelope{.etag = tag ? std::optional<std::string>(*tag) : std::nullopt};
  envelope.bytes = co_await read_capped(std::move(answer), MAX_ENVELOPE, "the index");
  co_return envelope;
}

// The hash only forms the path and isn't compared with the bytes here. `name` serves only the
// error for an oversized file.
awaitable<std::string> CatalogService::file(std::string entry, std::string sha256, std::string name) const {
  http::Request request = outside::request(fmt::format("{}/{}", base_url_, file_path(entry, sha256)));
  co_return co_await read_capped(co_await http::get(client_, std::move(request)), MAX_FILE, std::move(name));
}

std::string file_path(std::string_view entry, std::string_view sha256) {
  return fmt::format("files/{}/{}", entry, sha256);
}

std::string catalog_url() { return outside::service_url("QV_CATALOG_URL", QV_CATALOG_URL); }

}  // namespace qv_core::catalog
