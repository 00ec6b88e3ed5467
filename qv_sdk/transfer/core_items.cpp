#include "qv_sdk/transfer/core_items.hpp"

#include "qv_sdk/requests.hpp"

namespace qv_sdk::transfer {
namespace {

using text::Json;
using text::JsonArray;
using text::JsonObject;

constexpr std::int64_t LONGEST_PAGE = 5000;  // the core's own limit

}  // namespace

CoreItems::Keys CoreItems::not_to_fetch() const {
  Keys keys = in_state("filtered");
  read_all(requests::ITEMS_SKIP, {}, [&](const Json& page) {
    for (std::string& key : texts_in(page["keys"])) {
      keys.insert(std::move(key));
    }
  });
  return keys;
}

CoreItems::Keys CoreItems::in_state(std::string_view state) const {
  Keys keys;
  read_all(requests::ITEMS_QUERY, {{"state", state}}, [&](const Json& page) {
    for (const JsonObject& item : objects_in(page["items"])) {
      keys.insert(text::to_text(item["key"]));
    }
  });
  return keys;
}

void CoreItems::read_all(std::string_view method, JsonObject params,
                         const std::function<void(const Json& page)>& take) const {
  params.set("limit", LONGEST_PAGE);
  do {
    const Json page = context_->call_patiently(method, params);
    take(page);
    params.set("cursor", page["cursor"]);
  } while (!params["cursor"].is_null());
}

CoreItems::Folder CoreItems::destination() const {
  const Json answer = context_->call_patiently(requests::ITEMS_HOLDERS, {});
  return {.is_shared = is_true(answer["is_shared"]),
          .names = {.ignore_case = is_true(answer["ignore_case"]), .dropped = text::to_text(answer["dropped"])}};
}

Ownership CoreItems::owner_of(const std::string& key, const std::string& name) const {
  const Json answer = context_->call_patiently(requests::ITEMS_HOLDERS, {{"path", name}, {"key", key}});
  Ownership ownership{.owner = text::member_of<Owner>(text::to_text(answer["owner"])).value_or(Owner::ANOTHER),
                      .was_fetched = is_true(answer["was_fetched"]),
                      .version = Version::from_json(answer["version"])};
  if (const Json& elsewhere = answer["elsewhere"]; !elsewhere.is_null()) {
    ownership.elsewhere = {.name = text::to_text(elsewhere["path"]),
                           .size = to_integer(elsewhere["size"]).value_or(0),
                           .has_same_address = is_true(elsewhere["has_same_address"])};
  }
  for (const Json& size : text::or_empty<JsonArray>(answer["sizes"])) {
    ownership.sizes.push_back(to_integer(size).value_or(0));
  }
  return ownership;
}

std::optional<OnRecord> CoreItems::file_of(const std::string& key) const {
  for (const JsonObject& item : query({{"keys", JsonArray{key}}, {"state", "done"}, {"versions", true}})) {
    if (auto name = text::optional_text(item["path"])) {
      return OnRecord{.name = *std::move(name),
                      .url = text::to_text(item["url"]),
                      .size = to_integer(item["size"]),
                      .version = Version::from_json(item["version"])};
    }
  }
  return std::nullopt;
}

void CoreItems::catch_up() const { query({{"limit", 1}}); }

std::vector<JsonObject> CoreItems::query(JsonObject filter) const {
  return objects_in(context_->call_patiently(requests::ITEMS_QUERY, std::move(filter))["items"]);
}

}  // namespace qv_sdk::transfer
