/*
 * Finds the wording for a key first and fills in its parameters afterwards, from a copy that has
 * been through `hide_logins`.
 */
#include "qv_core/api/strings.hpp"

#include "qv_core/sources.hpp"
#include "qv_sdk/manifest.hpp"

namespace qv_core::api {

namespace i18n = qv_sdk::i18n;

std::string render(const qv_sdk::Manifest* manifest, std::string_view key, const qv_sdk::text::JsonObject& params,
                   std::string_view locale) {
  const qv_sdk::text::JsonObject safe_params = hide_logins(params);
  // Takes the place of a missing manifest's tables, and has to live as long as `tables` refers to
  // it.
  const i18n::Tables none;
  const i18n::Tables& tables = manifest == nullptr ? none : manifest->i18n;
  auto wording = i18n::resolve(tables, key, locale);
  if (!wording) {
    wording = i18n::resolve(CORE, key, locale);
  }
  return wording ? i18n::fill(*wording, safe_params) : i18n::text(tables, key, safe_params, locale);
}

}  // namespace qv_core::api
