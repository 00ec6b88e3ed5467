#include "qv_core/api/app.hpp"

#include <fmt/core.h>

#include "qv_core/api/routes.hpp"
#include "qv_core/api/security.hpp"
#include "qv_core/http/media_types.hpp"
#include "qv_core/http/served_file.hpp"
#include "qv_sdk/loop/finally.hpp"
#include "qv_sdk/paths.hpp"
#include "qv_sdk/text/split.hpp"
#include "qv_sdk/text/trim.hpp"

namespace qv_core::api {
namespace {

namespace fs = std::filesystem;
namespace text = qv_sdk::text;

constexpr std::string_view INDEX = "index.html";

/// The names of files in this folder contain a hash of their content. All other files change in place. A browser that
/// is told nothing makes up a lifetime for them, and would keep a page whose scripts an update has removed.
constexpr std::string_view ASSETS_DIR = "assets";
constexpr const char* KEEP_FOR_A_YEAR = "public, max-age=31536000, immutable";
constexpr const char* REVALIDATE = "no-cache";

/// For a person who opens the address that the core has printed.
constexpr const char* NO_INTERFACE =
    "The core is running. It has no interface of its own: start it with --spa-dir and the folder of an interface's "
    "files.";

/// The host name by which a browser has entered is a secret, so no other site may learn it from a link or a picture.
const http::Headers NO_REFERRER_ELSEWHERE = {{"Referrer-Policy", "same-origin"}};

struct SpaFile {
  http::ServedFile file;
  std::string_view media_type;
};

std::optional<SpaFile> open_within(const fs::path& folder, const std::string& path) {
  try {
    auto file = http::ServedFile::open(qv_sdk::resolve_within(folder, "./" + path));
    if (!file) {
      return std::nullopt;
    }
    return SpaFile{*std::move(file), http::media_type_of(path)};
  } catch (const qv_sdk::PathEscapeError&) {
    return std::nullopt;  // a link that leads out of the folder
  }
}

std::optional<SpaFile> find(const fs::path& folder, const std::string& path) {
  if (auto found = open_within(folder, path)) {
    return found;
  }
  if (auto found = open_within(folder, fmt::format("{}/{}", path, INDEX))) {
    return found;
  }
  const bool is_screen = qv_sdk::extension_of(text::after_last(path, "/")).empty();
  return is_screen ? open_within(folder, std::string(INDEX)) : std::nullopt;
}

bool opens_interface(const http::Request& request) {
  return request.target.path() == "/" && request.headers.find("sec-fetch-dest") == "document";
}

bool only_reads(const http::Request& request) { return request.method == "GET" || request.method == "HEAD"; }

}  // namespace

SpaFiles::SpaFiles(fs::path folder) : folder_(std::move(folder)) {
  if (std::error_code unknown; !fs::is_directory(folder_, unknown)) {
    throw std::runtime_error("SPA directory not found: " + folder_.string());
  }
}

awaitable<http::Response> SpaFiles::handle(const http::Request& request, loop::ThreadPool& pool) const {
  if (request.method != "GET" && request.method != "HEAD") {
    http::Response refusal = http::HttpError(405, "Method Not Allowed").response();
    refusal.headers.add("Allow", "GET, HEAD");
    co_return refusal;
  }
  const std::string path(text::trim_end(std::string_view(request.target.path()).substr(1), "/"));
  const std::optional<SpaFile> found = co_await pool.run([folder = folder_, path] { return find(folder, path); });
  if (!found) {
    throw http::HttpError(404, "Not Found");
  }
  const std::string_view charset = found->media_type.starts_with("text/") ? "; charset=utf-8" : "";
  http::Response response = found->file.is_unchanged(request)
                                ? http::Response{304, {{"ETag", found->file.etag()}}}
                                : found->file.response(request, fmt::format("{}{}", found->media_type, charset), pool);
  response.headers.add(NO_REFERRER_ELSEWHERE);
  if (response.status == 200) {
    const bool is_asset = text::before_first(path, "/") == ASSETS_DIR;
    response.headers.add("Cache-Control", is_asset ? KEEP_FOR_A_YEAR : REVALIDATE);
  }
  co_return response;
}

App::App(CoreContext context) : context_(std::move(context)), router_(build_router()), spa_(context_.spa_dir) {}

void App::start(loop::EventLoop& loop, std::uint16_t bound_port) {
  context_.port = bound_port;
  services_ = std::make_unique<CoreServices>(loop, context_);
  services_->start(loop.executor());
}

awaitable<http::Response> App::answer(const http::Request& request) {
  if (auto refusal = guard(request, context_.token, context_.port)) {
    co_return *std::move(refusal);
  }
  const Call call{request, context_, *services_};
  if (auto response = router_.dispatch(call)) {
    if (only_reads(request)) {
      co_return co_await *std::move(response);
    }
    // The response leaves only when the change is on the disk, so that no power cut undoes what a client was told.
    co_return co_await loop::finally(*std::move(response), [this] { return services_->until_durable(); });
  }
  if (spa_) {
    co_return co_await spa_->handle(request, services_->pool);
  }
  throw http::HttpError(404, opens_interface(request) ? NO_INTERFACE : "Not Found");
}

}  // namespace qv_core::api
