#include "qv_core/http/response.hpp"

namespace qv_core::http {

namespace text = qv_sdk::text;

std::string json_text(const text::Json& value, text::JsonForm form) {
  form.finite = true;
  try {
    return write_json(value, form);
  } catch (const text::JsonError&) {
    form.ascii = true;
    return write_json(value, form);
  }
}

Response json_response(const text::Json& value, unsigned status) {
  return {status, {{"Content-Type", "application/json"}}, json_text(value, text::COMPACT)};
}

Response HttpError::response() const { return json_response(text::JsonObject{{"detail", detail_}}, status_); }

}  // namespace qv_core::http
