/*
 * Asks the feed over HTTP for the newest version and turns every foreseen outcome into a
 * `CheckResult`. The address is put together once, in the constructor; a request adds at most the
 * mark of a new installation. `latest` then goes through three stages, the transfer, the status
 * and the body, and a failure in one of them ends the check with a result instead of an exception.
 * `UpdateInfo` is both what is read from the feed and what the state file stores.
 */
#include "qv_core/updates/client.hpp"

#include <fmt/core.h>

#include <algorithm>
#include <utility>

#include "qv_core/outside.hpp"
#include "qv_sdk/http/fetch.hpp"
#include "qv_sdk/platform/system.hpp"
#include "qv_sdk/support/logger.hpp"
#include "qv_sdk/text/json_reader.hpp"
#include "qv_sdk/text/percent.hpp"
#include "qv_sdk/text/unicode.hpp"
#include "qv_sdk/version.hpp"

namespace qv_core::updates {
namespace {

namespace http = qv_sdk::http;
namespace text = qv_sdk::text;
using text::Json;

constexpr qv_sdk::Logger LOG("qv_core.updates.client");

// The timeout is in seconds and is given separately for connecting and for reading. The size limit
// is 1,048,576 bytes; a longer body ends in a `RequestError`.
constexpr qv_sdk::RealSeconds TIMEOUT{10.0};
constexpr std::size_t MAX_RESPONSE_SIZE = 1 << 20;

/// The feed's words for systems and processors that report another name.
constexpr std::pair<std::string_view, std::string_view> FEED_NAMES[] = {
    {"windows", "win"}, {"darwin", "mac"}, {"amd64", "x64"}, {"x86_64", "x64"}, {"aarch64", "arm64"}};

// Lower case comes first, since the table is compared exactly: "AMD64" becomes "amd64" and then
// "x64". A name that isn't in the table, such as "linux", is passed on in lower case.
std::string feed_name(std::string_view own_name) {
  const std::string name = text::lower(own_name);
  const auto* const word = std::ranges::find(FEED_NAMES, name, &std::pair<std::string_view, std::string_view>::first);
  return text::percent_encode(word == std::end(FEED_NAMES) ? name : word->second);
}

// The query is never empty, so `latest` can append "&first=yes" without looking for a "?".
std::string feed_address(std::string_view base_url) {
  const qv_sdk::platform::SystemNames system = qv_sdk::platform::system_names();
  return fmt::format("{}/updates/quivane/latest?from={}&os={}&arch={}", base_url, text::percent_encode(qv_sdk::VERSION),
                     feed_name(system.name), feed_name(system.processor));
}

// Throws for an answer that can't be used, and relies on `latest` to catch that.
UpdateInfo read_offer(std::string body) {
  const Json offer = text::read_json(text::json_in_utf8(std::move(body)));
  if (!offer.is<text::JsonObject>()) {
    throw std::invalid_argument("the feed answered something that is not an object");
  }
  if (auto info = UpdateInfo::from_dict(offer)) {
    return *std::move(info);
  }
  throw std::invalid_argument("the feed answered without a version");
}

}  // namespace

// Only an empty version rejects the whole offer; the other members may be missing. The names must
// match those in `as_dict`, since the state file is written with that and read with this.
std::optional<UpdateInfo> UpdateInfo::from_dict(const Json& dict) {
  UpdateInfo info{.version = text_or_empty(dict["version"]),
                  .release_date = text_or_empty(dict["release_date"]),
                  .url = text_or_empty(dict["url"]),
                  .notes_url = text_or_empty(dict["notes_url"]),
                  .critical = is_true(dict["critical"])};
  return info.version.empty() ? std::nullopt : std::optional(std::move(info));
}

text::JsonObject UpdateInfo::as_dict() const {
  return {{"version", version},
          {"release_date", release_date},
          {"url", url},
          {"notes_url", notes_url},
          {"critical", critical}};
}

UpdateClient::UpdateClient(http::Client& client, std::string_view base_url)
    : client_(client), address_(feed_address(base_url)) {}

awaitable<CheckResult> UpdateClient::latest(bool is_new_installation) const {
  int status = 0;
  std::string body;
  try {  // without the headers of `outside::request`
    http::Response response = co_await client_.open({.url = address_ + (is_new_installation ? "&first=yes" : ""),
                                                     .connect_timeout = TIMEOUT,
                                                     .read_timeout = TIMEOUT,
                                                     .decodes = true});
    status = response.status();
    body = co_await http::read_all(std::move(response), MAX_RESPONSE_SIZE);
  } catch (const http::RequestError& failure) {
    LOG.debug("the update feed could not be reached: {}", failure.what());
    // A response that broke the rules still shows that the feed is there, so it counts as reached.
    // For other kinds of failure `reached` is false, and the checker then keeps its earlier offer
    // and goes on reporting a new installation if no check has succeeded in reaching the feed.
    co_return CheckResult{.reached = failure.kind() == http::ErrorKind::RESPONSE};  // the response was too long
  }
  // An error status counts as a response too, but its body is never read as an offer.
  if (status >= 400) {
    LOG.debug("the update feed answered {}", status);
    co_return CheckResult{.reached = true};
  }
  try {
    co_return CheckResult{.reached = true, .info = read_offer(std::move(body))};
  } catch (const std::exception& error) {
    // Catches all standard exceptions, because the JSON reader may throw others than the
    // `std::invalid_argument` of `read_offer`.
    LOG.debug("the update feed answered something unreadable: {}", error.what());
    co_return CheckResult{.reached = true};
  }
}

std::string feed_url() { return outside::service_url("QV_UPDATE_URL", QV_UPDATE_URL); }

}  // namespace qv_core::updates
