#include "qv_core/engines/index.hpp"

#include <fmt/core.h>

#include <algorithm>

#include "qv_core/isotime.hpp"
#include "qv_core/outside.hpp"
#include "qv_sdk/http/fetch.hpp"
#include "qv_sdk/packaging/name.hpp"
#include "qv_sdk/packaging/specifiers.hpp"
#include "qv_sdk/packaging/wheel_name.hpp"
#include "qv_sdk/shipped_python.hpp"
#include "qv_sdk/support/logger.hpp"
#include "qv_sdk/text/json_reader.hpp"
#include "qv_sdk/text/quote.hpp"
#include "qv_sdk/text/trim.hpp"
#include "qv_sdk/text/unicode.hpp"

namespace qv_core::engines {
namespace {

namespace http = qv_sdk::http;
namespace text = qv_sdk::text;
using qv_sdk::packaging::Specifiers;
using qv_sdk::packaging::Version;
using text::Json;

constexpr qv_sdk::Logger LOG("qv_core.engines.index");

constexpr std::string_view PUBLIC_INDEX = "https://pypi.org/simple";
constexpr std::string_view SIMPLE_JSON = "application/vnd.pypi.simple.v1+json";
constexpr std::chrono::hours HOLD(24);

/// In bytes. The listing of a package with a release a day has a few megabytes.
constexpr std::size_t MAX_LISTING = 32 << 20;

bool is_yanked(const Json& yanked) {  // true, or the reason
  return yanked == Json(true) || (yanked.is<std::string>() && yanked != Json(""));
}

std::optional<WheelFile> wheel_from(const Json& entry, std::string_view package, const std::string& page) try {
  const auto* const file_name = entry["filename"].get_if<std::string>();
  const auto* const url = entry["url"].get_if<std::string>();
  const auto* const sha256 = entry["hashes"]["sha256"].get_if<std::string>();
  const auto uploaded_at = parse_iso(entry["upload-time"]);
  if (file_name == nullptr || url == nullptr || sha256 == nullptr || sha256->empty() || !uploaded_at) {
    return std::nullopt;
  }
  const auto name = qv_sdk::packaging::read_wheel_name(*file_name);
  if (!name || name->distribution != package) {
    return std::nullopt;
  }
  const auto* const requires_python = entry["requires-python"].get_if<std::string>();
  const auto* const size = entry["size"].get_if<std::int64_t>();
  return WheelFile{.url = http::resolve(page, *url),
                   .sha256 = text::lower(*sha256),
                   .version = name->version,
                   .uploaded_at = *uploaded_at,
                   .yanked = is_yanked(entry["yanked"]),
                   .requires_python = requires_python == nullptr || text::is_blank(*requires_python)
                                          ? std::nullopt
                                          : std::optional(*requires_python),
                   .pure = name->is_pure,
                   .size = size == nullptr ? std::nullopt : std::optional(*size)};
} catch (const http::RequestError&) {  // its address isn't valid
  return std::nullopt;
}

/// Returns whether the interpreter that ships is among the versions that the file requires.
bool supports_shipped_python(const std::optional<std::string>& requires_python) {
  static const Version shipped(qv_sdk::shipped_python::VERSION);
  try {
    return !requires_python || Specifiers(*requires_python).contain(shipped);
  } catch (const qv_sdk::packaging::InvalidSpecifier&) {
    LOG.debug("an unreadable requires-python on the index: {}", text::quote(*requires_python));
    return false;
  }
}

std::vector<Version> parse_versions(const std::vector<std::string>& texts) {
  std::vector<Version> versions;
  for (const std::string& each : texts) {
    try {
      versions.emplace_back(each);
    } catch (const qv_sdk::packaging::InvalidVersion&) {
      LOG.debug("{} was refused once, and is no version", text::quote(each));
    }
  }
  return versions;
}

}  // namespace

std::string index_url() { return outside::service_url(INDEX_URL_ENV, PUBLIC_INDEX); }

awaitable<Listing> fetch_listing(http::Client& client, loop::ThreadPool& pool, std::string index, std::string package) {
  package = qv_sdk::packaging::canonical_package(package);
  const std::string page = fmt::format("{}/{}/", text::trim_end(index, "/"), package);
  try {
    http::Request request = outside::request(page);
    request.headers.push_back({"Accept", std::string(SIMPLE_JSON)});
    http::FinalResponse final_response =
        co_await http::follow(client, std::move(request), http::Redirects::STAY_SECURE);
    const int status = final_response.response.status();
    if (status == 404) {
      throw PackageNotListed(fmt::format("{}: the index has no {}", page, package));
    }
    if (status >= 400) {
      throw http::RequestError(http::ErrorKind::RESPONSE, fmt::format("the index answered {}", status));
    }
    std::string body = co_await http::read_all(std::move(final_response.response), MAX_LISTING);
    co_return co_await pool.run([body = std::move(body), package, base = std::move(final_response.url)]() mutable {
      return read_listing(std::move(body), package, base);
    });
  } catch (const http::RequestError& failure) {
    throw IndexUnreachable(fmt::format("{}: {}", page, failure.what()));
  }
}

Listing read_listing(std::string body, std::string_view package, const std::string& url) {
  Json response;
  try {
    response = text::read_json(text::json_in_utf8(std::move(body)));
  } catch (const text::JsonError& error) {
    throw http::RequestError(http::ErrorKind::RESPONSE, fmt::format("not JSON ({})", error.what()));
  }
  const auto* const entries = response["files"].get_if<text::JsonArray>();
  if (entries == nullptr) {
    throw http::RequestError(http::ErrorKind::RESPONSE, "no list of files in the answer");
  }
  Listing listing;
  for (const Json& entry : *entries) {
    if (auto wheel = wheel_from(entry, package, url)) {
      listing.files.push_back(*std::move(wheel));
    }
  }
  return listing;
}

std::optional<WheelFile> newest(const Listing& listing, const Wanted& wanted) {
  Version newest_used(wanted.floor);
  if (wanted.active) {
    newest_used = std::max(newest_used, Version(*wanted.active));
  }
  const std::vector<Version> rejected = parse_versions(wanted.rejected);
  const bool takes_prereleases = wanted.channel == qv_sdk::EngineChannel::NIGHTLY;

  const WheelFile* found = nullptr;
  for (const WheelFile& file : listing.files) {
    if (file.pure && !file.yanked && file.uploaded_at <= wanted.now - HOLD &&
        (takes_prereleases || !file.version.is_prerelease()) &&
        file.version > (found == nullptr ? newest_used : found->version) &&
        std::ranges::find(rejected, file.version) == rejected.end() && supports_shipped_python(file.requires_python)) {
      found = &file;
    }
  }
  return found == nullptr ? std::nullopt : std::optional(*found);
}

bool offered(const Listing& listing, std::string_view sha256) {
  return std::ranges::any_of(listing.files,
                             [&](const WheelFile& file) { return file.sha256 == sha256 && !file.yanked; });
}

}  // namespace qv_core::engines
