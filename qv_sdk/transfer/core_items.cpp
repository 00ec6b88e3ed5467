/*
 * Turns questions about a project's items into blocking requests to the core, and its JSON answers
 * into sets of keys or typed records. Questions whose answer may be long go through `read_all`,
 * which hands over page after page; the others make one call. No answer is kept, so asking again
 * shows the newer state.
 */
#include "qv_sdk/transfer/core_items.hpp"

#include "qv_sdk/requests.hpp"

namespace qv_sdk::transfer {
namespace {

using text::Json;
using text::JsonArray;
using text::JsonObject;

constexpr std::int64_t MAX_PAGE_SIZE = 5000;  // the core's own limit

}  // namespace

CoreItems::Keys CoreItems::not_to_fetch() const {
  // The two lists come from different requests; a key that is in both is kept once.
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
  // At least three calls are needed for 12,000 items.
  params.set("limit", MAX_PAGE_SIZE);
  do {
    const Json page = context_->call_without_timeout(method, params);
    take(page);
    // The first request has no cursor; each later one sends back that of the page before, until a
    // null one ends the loop.
    params.set("cursor", page["cursor"]);
  } while (!params["cursor"].is_null());
}

DestinationFacts CoreItems::destination() const {
  return DestinationFacts::from_json(context_->call_without_timeout(requests::PROJECT_DESTINATION, {}));
}

Ownership CoreItems::reserve_name(const NameRequest& request) const {
  return Ownership::from_json(context_->call_without_timeout(requests::ITEMS_RESERVE_NAME, request.to_json()));
}

std::optional<RecordedFile> CoreItems::file_of(const std::string& key) const {
  for (const JsonObject& item : query({{"keys", JsonArray{key}}, {"state", "done"}, {"versions", true}})) {
    // An item without a path is passed over, so it counts as not there.
    if (auto name = text::optional_text(item["path"])) {
      return RecordedFile{.name = *std::move(name),
                          .url = text::to_text(item["url"]),
                          .size = to_integer(item["size"]),
                          .version = Version::from_json(item["version"])};
    }
  }
  return std::nullopt;
}

// Only the wait matters; the answer is dropped, so one item is enough.
void CoreItems::catch_up() const { query({{"limit", 1}}); }

// Reads a single page and follows no cursor, so the filter must be narrow.
std::vector<JsonObject> CoreItems::query(JsonObject filter) const {
  return objects_in(context_->call_without_timeout(requests::ITEMS_QUERY, std::move(filter))["items"]);
}

}  // namespace qv_sdk::transfer
