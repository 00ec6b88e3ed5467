#include "qv_core/api/serving.hpp"

#include <fmt/core.h>

#include <algorithm>

#include "qv_core/http/media_types.hpp"
#include "qv_core/http/served_file.hpp"
#include "qv_sdk/paths.hpp"
#include "qv_sdk/text/percent.hpp"
#include "qv_sdk/text/split.hpp"
#include "qv_sdk/text/utf8.hpp"

namespace qv_core::api {
namespace {

namespace text = qv_sdk::text;

constexpr std::string_view INLINE_TYPES[] = {"application/pdf", "text/plain"};
constexpr std::string_view INLINE_PREFIXES[] = {"image/", "video/", "audio/"};
constexpr std::string_view NEVER_INLINE[] = {"image/svg+xml"};

constexpr std::string_view NO_ORIGIN = "sandbox; default-src 'none'";

/// A browser plays a video in a page that it makes itself, and that page has to load the video from its own origin.
constexpr std::string_view PLAYER_ALONE = "sandbox allow-same-origin; default-src 'none'; media-src 'self'";

constexpr std::size_t MAX_TEXT_SAMPLE = 64UL * 1024;

/// Returns the name for the quoted form. A quotation mark would end it, and a backslash would escape what follows, the
/// last quotation mark included.
std::string plain_name(std::string_view name) {
  std::string plain;
  while (!name.empty()) {
    const char32_t point = text::take_first(name);
    if (point < ' ' || point > '~') {
      plain += '?';
    } else {
      plain += point == '"' || point == '\\' ? '_' : static_cast<char>(point);
    }
  }
  return plain;
}

/// Returns whether a browser may show this type, rather than save it.
bool is_inline(std::string_view media_type) {
  const auto is_it = [&](std::string_view type) { return media_type == type; };
  const auto begins_it = [&](std::string_view prefix) { return media_type.starts_with(prefix); };
  return std::ranges::none_of(NEVER_INLINE, is_it) &&
         (std::ranges::any_of(INLINE_TYPES, is_it) || std::ranges::any_of(INLINE_PREFIXES, begins_it));
}

http::Headers protective_headers(std::string_view policy) {
  return {{"X-Content-Type-Options", "nosniff"}, {"Content-Security-Policy", std::string(policy)}};
}

/// Returns whether the text begins as UTF-8. The last character that was read may be cut in two.
bool begins_as_utf8(const http::ServedFile& text_file) {
  const std::string beginning = text_file.read_beginning(MAX_TEXT_SAMPLE);
  const std::size_t valid_size = std::min(text::find_invalid(beginning), beginning.size());
  return beginning.size() - valid_size < (beginning.size() == MAX_TEXT_SAMPLE ? 4 : 1);
}

}  // namespace

std::optional<std::filesystem::path> inside_destination(const std::filesystem::path& destination,
                                                        std::string_view stored) {
  const std::filesystem::path path = text::to_path(stored);
  if (path.is_absolute() && !text::has_nul(stored)) {
    std::filesystem::path resolved = qv_sdk::platform::real_path(path);
    const bool is_ours = qv_sdk::is_within(qv_sdk::platform::real_path(destination), resolved);
    return is_ours ? std::optional(std::move(resolved)) : std::nullopt;
  }
  try {
    return qv_sdk::resolve_for_write(destination, stored);
  } catch (const qv_sdk::PathEscapeError&) {
    return std::nullopt;
  }
}

std::string content_disposition(std::string_view name, bool is_inline) {
  return fmt::format("{}; filename=\"{}\"; filename*=UTF-8''{}", is_inline ? "inline" : "attachment", plain_name(name),
                     text::percent_encode(name));
}

const http::Headers UNTRUSTED_HEADERS = protective_headers(NO_ORIGIN);

std::string content_type_of(const std::filesystem::path& path, const http::ServedFile& file) {
  const std::string_view type = http::media_type_of(path);
  return fmt::format("{}{}", type, type.starts_with("text/") && begins_as_utf8(file) ? "; charset=utf-8" : "");
}

http::Headers serving_headers(const std::filesystem::path& path, const http::Request& request) {
  const std::string_view type = http::media_type_of(path);
  const bool is_played = type.starts_with("video/") || type.starts_with("audio/");
  const bool is_page = request.headers.find("sec-fetch-mode") == "navigate";
  http::Headers headers = protective_headers(is_played && is_page ? PLAYER_ALONE : NO_ORIGIN);
  headers.add("Content-Disposition", content_disposition(path.filename().string(), is_inline(type)));
  headers.add("Accept-Ranges", "bytes");  // a player decides by the first response whether it may seek
  headers.add("Expires", "0");            // otherwise a browser may show a file that was replaced
  return headers;
}

const http::Headers THUMB_HEADERS = {{"Cache-Control", "private, max-age=300"}, {"X-Content-Type-Options", "nosniff"}};

std::string thumb_etag(std::string_view version) { return fmt::format("\"{}\"", version); }

http::Response thumb_response(std::string picture, std::optional<std::string> etag) {
  http::Response response{200, THUMB_HEADERS, std::move(picture)};
  if (etag) {
    response.headers.add("ETag", *std::move(etag));
  }
  response.headers.add("Content-Type", "image/webp");
  return response;
}

}  // namespace qv_core::api
