/*
 * Writes a probe as a JSON object. `url` and `verdict` go in unconditionally, while the others go
 * through `set_present`, since null marks them as absent.
 */
#include "qv_sdk/probe.hpp"

namespace qv_sdk {

text::JsonObject Probe::to_dict() const {
  text::JsonObject json{{"url", url}, {"verdict", to_text(verdict)}};
  json.set_present({{"suggested_name", suggested_name},
                    {"item_count", item_count},
                    {"content_type", content_type},
                    {"size", size},
                    {"error_key", error_key},
                    {"params", params},
                    {"preview_url", preview_url},
                    {"available_values", available_values},
                    {"weight", weight},
                    {"catalog", catalog}});
  return json;
}

}  // namespace qv_sdk
