/*
 * Checks that a request has the members it can't do without, and leaves the rest to the bookmark
 * service. The JSON answers go back as the service gives them. Icons are different: one arrives as
 * Base64 text inside a JSON body, and leaves as plain bytes with its own content type.
 */
#include "qv_core/api/routes/handlers.hpp"
#include "qv_core/api/services.hpp"
#include "qv_core/api/serving.hpp"
#include "qv_sdk/support/base64.hpp"

namespace qv_core::api {

using qv_sdk::text::Json;
using qv_sdk::text::JsonObject;

namespace {

// The catch covers the whole function, so a member that isn't text and text that can't be decoded
// end in the same 422.
std::string picture_in(const Json& data) try {
  if (!data.is<std::string>()) {
    throw std::invalid_argument("no text");
  }
  return qv_sdk::from_base64(data.as<std::string>());
} catch (const std::invalid_argument&) {
  throw http::HttpError(422, "data must be base64 text");
}

}  // namespace

JsonObject list_bookmarks(const Call& call) { return call.services.bookmarks.tree(); }

JsonObject add_bookmark(const Call& call, const JsonObject& body) {
  if (!body.contains("parent") || !body.contains("url")) {
    throw http::HttpError(422, "parent and url are required");
  }
  return call.services.bookmarks.add(body);
}

JsonObject edit_bookmark(const Call& call, std::int64_t id, const JsonObject& body) {
  return call.services.bookmarks.edit(id, body);
}

JsonObject move_bookmark(const Call& call, std::int64_t id, const JsonObject& body) {
  // Only the position is checked here. The service gets the whole body, with whatever else it says
  // about the new place.
  if (!body.contains("position")) {
    throw http::HttpError(422, "position is required");
  }
  return call.services.bookmarks.move(id, body);
}

JsonObject remove_bookmark(const Call& call, std::int64_t id) { return call.services.bookmarks.remove(id); }

http::Response bookmark_icon(const Call& call, const std::string& site) {
  bookmarks::Icon icon = call.services.bookmarks.icon(site);
  http::Response response{200, UNTRUSTED_HEADERS, std::move(icon.bytes)};
  response.headers.add("Content-Type", std::move(icon.type));
  // 604800 seconds are 7 days of 86,400. With `private`, shared caches don't store the icon.
  response.headers.add("Cache-Control", "private, max-age=604800");
  return response;
}

JsonObject keep_bookmark_icon(const Call& call, const JsonObject& body) {
  return call.services.bookmarks.keep_icon(body["site"], picture_in(body["data"]));
}

}  // namespace qv_core::api
