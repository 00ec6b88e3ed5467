#include "qv_sdk/probe.hpp"

namespace qv_sdk {

text::JsonObject Probe::to_dict() const {
  text::JsonObject form{{"url", url}, {"verdict", to_text(verdict)}};
  form.set_unless_null("suggested_name", suggested_name);
  form.set_unless_null("item_count", item_count);
  form.set_unless_null("content_type", content_type);
  form.set_unless_null("size", size);
  form.set_unless_null("error_key", error_key);
  form.set_unless_null("params", params);
  form.set_unless_null("preview_url", preview_url);
  form.set_unless_null("available_values", available_values);
  form.set_unless_null("weight", weight);
  form.set_unless_null("catalog", catalog);
  return form;
}

}  // namespace qv_sdk
