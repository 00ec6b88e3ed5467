/*
 * Builds JSON responses. Values are written compactly first, and `HttpError` sends its detail the
 * same way, so `written_json_response` alone sets the content type.
 */
#include "qv_core/http/response.hpp"

namespace qv_core::http {

namespace text = qv_sdk::text;

Response json_response(const text::Json& value, unsigned status) {
  return written_json_response(write_any_json(value, text::COMPACT), status);
}

Response written_json_response(std::string json, unsigned status) {
  return {status, {{"Content-Type", "application/json"}}, std::move(json)};
}

Response HttpError::response() const { return json_response(text::JsonObject{{"detail", detail_}}, status_); }

}  // namespace qv_core::http
