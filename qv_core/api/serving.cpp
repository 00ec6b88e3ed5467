#include "qv_core/api/serving.hpp"

#include <fmt/core.h>

#include <algorithm>

#include "qv_core/http/media_types.hpp"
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

/// A quotation mark would end the quoted name, and a backslash would escape what follows it, the last mark included.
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

/// Whether a browser may show this type, rather than save it.
bool is_inline(std::string_view media_type) {
  const auto is_it = [&](std::string_view type) { return media_type == type; };
  const auto begins_it = [&](std::string_view prefix) { return media_type.starts_with(prefix); };
  return std::ranges::none_of(NEVER_INLINE, is_it) &&
         (std::ranges::any_of(INLINE_TYPES, is_it) || std::ranges::any_of(INLINE_PREFIXES, begins_it));
}

}  // namespace

std::optional<std::filesystem::path> inside_destination(const std::filesystem::path& destination,
                                                        std::string_view stored) {
  const std::filesystem::path path = text::to_path(stored);
  if (path.is_absolute() && !text::has_nul(stored)) {
    std::filesystem::path place = qv_sdk::platform::real_path(path);
    const bool is_ours = qv_sdk::is_within(qv_sdk::platform::real_path(destination), place);
    return is_ours ? std::optional(std::move(place)) : std::nullopt;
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

const http::Headers STRANGERS_HEADERS = {{"X-Content-Type-Options", "nosniff"},
                                         {"Content-Security-Policy", "sandbox; default-src 'none'"}};

http::Headers serving_headers(const std::filesystem::path& path) {
  http::Headers headers = STRANGERS_HEADERS;
  headers.add("Content-Disposition",
              content_disposition(path.filename().string(), is_inline(http::media_type_of(path))));
  headers.add("Accept-Ranges", "bytes");  // a player decides by the first answer whether it may seek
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
