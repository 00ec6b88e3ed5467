/*
 * Posts two kinds of JSON messages about recipes: a signal about an entry's version, and a request
 * for a recipe for a site. Both end in `post`, which logs the outcome and turns a failed request
 * or an unexpected status into SubmitFailed. `request` first checks and shortens what a person
 * typed, and throws BadRequest before anything is sent.
 */
#include "qv_core/catalog/submit.hpp"

#include <fmt/core.h>

#include "qv_core/outside.hpp"
#include "qv_sdk/domains.hpp"
#include "qv_sdk/http/fetch.hpp"
#include "qv_sdk/support/logger.hpp"
#include "qv_sdk/text/json_writer.hpp"
#include "qv_sdk/text/quote.hpp"
#include "qv_sdk/text/utf8.hpp"

namespace qv_core::catalog {
namespace {

namespace http = qv_sdk::http;
namespace text = qv_sdk::text;

constexpr qv_sdk::Logger LOG("qv_core.catalog.submit");

constexpr std::size_t MAX_DESCRIPTION = 2000;

[[noreturn]] void throw_bad_address(std::string_view typed) {
  throw BadRequest("not a web address: " + text::quote(typed));
}

/// Returns the address without the parts that may hold a person's logins: the name and password before the host, the
/// query and the fragment.
std::string site_address(std::string_view typed) {
  const std::string address = qv_sdk::tidy_address(typed);
  const auto web = qv_sdk::read_web_address(address);
  if (!web) {
    throw_bad_address(typed);
  }
  return fmt::format("{}://{}{}", web->scheme, web->host_and_port, web->path);
}

}  // namespace

awaitable<void> Submitter::signal(std::string plugin_id, std::string entry, std::int64_t version,
                                  std::optional<std::int64_t> landed) {
  // Built first, since the message below moves `plugin_id` and `entry` away.
  std::string label = fmt::format("signal: {} entry {} v{}", plugin_id, entry, version);
  co_await post(
      "/api/signal",
      {{"plugin", std::move(plugin_id)}, {"entry", std::move(entry)}, {"version", version}, {"landed", landed}},
      std::move(label));
}

awaitable<void> Submitter::request(std::string url, std::optional<std::string> description) {
  const std::string address = site_address(url);
  const std::optional<std::string> site = qv_sdk::domain_of(address);
  if (!site) {  // its host is nothing but dots
    throw_bad_address(url);
  }
  // A description of exactly 2000 characters still passes. An empty one is treated like none and
  // left out of the message.
  if (description && text::length(*description) > MAX_DESCRIPTION) {
    throw BadRequest(fmt::format("the description is longer than {} characters", MAX_DESCRIPTION));
  }
  text::JsonObject message{{"url", address}, {"site", *site}};
  if (description && !description->empty()) {
    message.set("description", *std::move(description));
  }
  // The label ends up in the log and in the text of SubmitFailed. It names only the site, without
  // the path or the description.
  co_await post("/api/request", std::move(message), "request: a recipe for " + *site);
}

awaitable<void> Submitter::post(std::string_view path, text::JsonObject message, std::string label) {
  // Declared outside the `try`, so that the status is judged after the handler, which translates
  // only a RequestError.
  int status = 0;
  try {
    http::Request request = outside::request(base_url_ + std::string(path));
    request.headers.push_back({"Content-Type", "application/json"});
    request.body = text::write_any_json(std::move(message), text::COMPACT);
    status = (co_await http::follow(client_, std::move(request), http::Redirects::STAY_SECURE)).response.status();
  } catch (const http::RequestError& failure) {
    LOG.warning("catalogue {} not sent: {}", label, failure.what());
    throw SubmitFailed(fmt::format("{}: {}", label, failure.what()));
  }
  // Only 204 counts as accepted: even a 200 is reported as refused. The body of the answer isn't
  // read.
  if (status != 204) {
    LOG.warning("catalogue {} refused: HTTP {}", label, status);
    throw SubmitFailed(fmt::format("{}: HTTP {}", label, status));
  }
  LOG.info("catalogue {} sent", label);
}

std::string submit_url() { return outside::service_url("QV_SUBMIT_URL", QV_SUBMIT_URL); }

}  // namespace qv_core::catalog
