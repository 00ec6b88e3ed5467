#include "qv_sdk/transfer/core_items.hpp"

#include <algorithm>

#include "qv_sdk/requests.hpp"

namespace qv_sdk::transfer {
namespace {

using text::Json;
using text::JsonArray;
using text::JsonObject;

constexpr std::int64_t LONGEST_PAGE = 5000;  // the core's own limit

}  // namespace

std::unordered_set<std::string> CoreItems::not_to_fetch() const {
  std::unordered_set<std::string> keys;
  const auto read_all = [&](std::string_view method, JsonObject params, const auto& take) {
    params.set("limit", LONGEST_PAGE);
    do {
      const Json page = context_->call(method, params);
      take(page);
      params.set("cursor", page["cursor"]);
    } while (!params["cursor"].is_null());
  };
  read_all(requests::ITEMS_SKIP, {}, [&](const Json& page) {
    for (std::string& key : texts_in(page["keys"])) {
      keys.insert(std::move(key));
    }
  });
  read_all(requests::ITEMS_QUERY, {{"state", "filtered"}}, [&](const Json& page) {
    for (const JsonObject& item : objects_in(page["items"])) {
      keys.insert(text::to_text(item["key"]));
    }
  });
  return keys;
}

bool CoreItems::share_folder() const { return is_true(context_->call(requests::ITEMS_HOLDERS, {})["is_shared"]); }

bool CoreItems::is_held_by_another(const std::string& key, const std::string& name) const {
  const Json answer = context_->call(requests::ITEMS_HOLDERS, {{"path", name}, {"key", key}});
  return std::ranges::any_of(objects_in(answer["holders"]), [&](const JsonObject& holder) {
    const bool is_same_address = !holder["url"].is_null() && holder["url"] == answer["url"];
    return holder["key"] != Json(key) && (is_true(holder["is_ours"]) || !is_same_address);
  });
}

std::optional<std::string> CoreItems::name_of(const std::string& key) const {
  for (const JsonObject& item : query({{"keys", JsonArray{key}}, {"state", "done"}})) {
    return text::optional_text(item["path"]);
  }
  return std::nullopt;
}

void CoreItems::catch_up() const { query({{"limit", 1}}); }

std::vector<JsonObject> CoreItems::query(JsonObject filter) const {
  return objects_in(context_->call(requests::ITEMS_QUERY, std::move(filter))["items"]);
}

}  // namespace qv_sdk::transfer
