#include "qv_core/api/routes/files.hpp"

#include <algorithm>

#include "qv_core/api/services.hpp"
#include "qv_core/api/serving.hpp"
#include "qv_core/filename.hpp"
#include "qv_core/http/served_file.hpp"
#include "qv_core/run/item_meta.hpp"

namespace qv_core::api {
namespace {

namespace fs = std::filesystem;
using namespace qv_sdk::text;
using storage::ItemState;

constexpr const char* NO_ITEM = "no such item";
constexpr const char* NO_FILE = "no file for this item";

/// Whether the records have a file that isn't there now. That is never written down: its disk may only be unplugged.
bool is_missing(const Project& project, const JsonObject& item) {
  const std::string path = optional_text(item["path"]).value_or("");
  std::error_code unknown;
  return item["state"] == Json(ItemState::DONE) && !path.empty() &&
         !fs::is_regular_file(inside_destination(project, path).value_or(fs::path()), unknown);
}

/// What `work` makes of the place of an item's file, in the pool. It may be empty, and nothing need be there.
template <class Work>
auto with_place(const Call& call, const std::string& project_id, const std::string& key, Work work) {
  const CoreServices& core = call.services;
  return core.pool.run([=, project = core.projects.get(project_id), project_dir = core.paths.project_dir(project_id)] {
    const auto path = run::with_any_records(
        project_dir, project.plugin_id, [&](run::ProjectRegistry& records) { return records.files().path_of(key); });
    return work((path ? inside_destination(project, *path) : std::nullopt).value_or(fs::path()));
  });
}

awaitable<run::Keys> keys_in(const Call& call, JsonObject& body) {
  co_return co_await call.services.pool.run([list = body.take("keys")]() mutable {
    return std::make_shared<const std::vector<std::string>>(texts_in(std::exchange(list, {})));
  });
}

std::optional<bool> mark_in(const JsonObject& body, std::string_view name) {
  return body[name].is_null() ? std::nullopt : std::optional(is_true(body[name]));
}

}  // namespace

run::Selection ListQuery::bind(const Given& given) {
  return {.state = OptionalQuery<>{"state"}.bind(given),
          .unseen = Query<bool>{"unseen", false}.bind(given),
          .favorite = Query<bool>{"favorite", false}.bind(given),
          .category = OptionalQuery<>{"category"}.bind(given),
          .search = OptionalQuery<>{"search"}.bind(given),
          .order = Query<>{"order", std::string(run::ARRIVAL)}.bind(given),
          .descending = Query<>{"dir", "asc"}.bind(given) == "desc"};
}

awaitable<http::Response> list_items(const Call& call, const std::string& project_id, run::Selection selection,
                                     std::optional<std::int64_t> since, std::int64_t offset, std::int64_t limit) {
  CoreServices& core = call.services;
  return core.pool.run([=, project = core.projects.get(project_id), project_dir = core.paths.project_dir(project_id)] {
    struct Found {
      run::Listing listing{};
      run::Tally tally{};
    };
    auto [listing, tally] = run::with_any_records(project_dir, project.plugin_id, [&](run::ProjectRegistry& records) {
      return Found{records.files().listing(selection, {since, offset, limit}), records.tally()};
    });
    for (Json& item : listing.items) {
      auto& row = *item.get_if<JsonObject>();
      row.set("missing", is_missing(project, row));
    }
    return http::json_response(JsonObject{{"items", std::move(listing.items)},
                                          {"matched", listing.matched},
                                          {"offset", listing.offset},
                                          {"latest_seq", tally.latest_landed},
                                          {"counts", tally.counts.to_dict()}});
  });
}

awaitable<JsonObject> locate_item(const Call& call, std::string project_id, std::string key, run::Selection selection) {
  CoreServices& core = call.services;
  const Project project = core.projects.get(project_id);
  const auto index = co_await core.pool.run([=, project_dir = core.paths.project_dir(project_id)] {
    return run::with_any_records(project_dir, project.plugin_id,
                                 [&](run::ProjectRegistry& records) { return records.files().locate(key, selection); });
  });
  if (!index) {
    throw http::HttpError(404, NO_ITEM);
  }
  co_return JsonObject{{"index", *index}};
}

awaitable<JsonObject> item_meta(const Call& call, const std::string& project_id, std::string key) {
  CoreServices& core = call.services;
  return core.pool.run([=, project = core.projects.get(project_id), project_dir = core.paths.project_dir(project_id)] {
    return run::with_any_records(project_dir, project.plugin_id,
                                 [&](run::ProjectRegistry& records) { return records.files().meta_of(key); })
        .value_or(JsonObject{{"fields", JsonObject()}, {"dropped", 0}});
  });
}

awaitable<JsonObject> mark_items(const Call& call, std::string project_id, JsonObject body) {
  call.services.projects.get(project_id);
  const bool has_keys = !body["keys"].is_null();
  if (has_keys == (body["scope"] == Json("all"))) {  // a forgotten member must never mark every file
    throw http::HttpError(400, "give either keys or scope=all, not both");
  }
  if (has_keys && !body["keys"].is<JsonArray>()) {
    throw http::HttpError(400, "keys must be a list");
  }
  const run::Marks marks{.seen = mark_in(body, "seen"), .favorite = mark_in(body, "favorite")};
  if (!marks.seen && !marks.favorite) {
    throw http::HttpError(400, "nothing to set: give seen or favorite");
  }
  const run::Keys keys = has_keys ? co_await keys_in(call, body) : nullptr;
  co_return JsonObject{{"marked", co_await call.services.files.mark(project_id, keys, marks)}};
}

awaitable<JsonObject> discard_items(const Call& call, std::string project_id, JsonObject body) {
  call.services.projects.get(project_id);
  const run::Keys keys = co_await keys_in(call, body);
  if (keys->empty()) {
    throw http::HttpError(400, "keys must be a non-empty list");
  }
  const auto [discarded, removal] = co_await call.services.files.discard(project_id, keys);
  co_return JsonObject{
      {"discarded", discarded}, {"files_removed", removal.files_removed}, {"files_kept", removal.files_kept}};
}

awaitable<JsonObject> rename_item(const Call& call, std::string project_id, JsonObject body) {
  call.services.projects.get(project_id);
  const auto* const key = body["key"].get_if<std::string>();
  const auto* const name = body["name"].get_if<std::string>();
  if (key == nullptr || key->empty() || name == nullptr) {
    throw http::HttpError(400, "give a key and a name");
  }
  const std::string path = co_await call.services.files.rename(project_id, *key, filename::check_file_name(*name));
  co_return JsonObject{{"key", *key}, {"path", path}};
}

awaitable<http::Response> project_file(const Call& call, std::string project_id, std::string key) {
  const auto open = [](const fs::path& place) { return std::pair(place, http::ServedFile::open(place)); };
  const auto [place, file] = co_await with_place(call, project_id, key, open);
  if (!file) {
    throw http::HttpError(404, NO_FILE);
  }
  const std::string_view media_type = media_type_of(place);
  http::Response response = http::offers_tag(call.request, file->etag())
                                ? http::Response{304, {{"ETag", file->etag()}}}
                                : file->response(call.request, media_type, call.services.pool);
  for (const http::Header& header : serving_headers(place, media_type)) {
    response.headers.add(header.name, header.value);
  }
  co_return response;
}

awaitable<JsonObject> project_file_where(const Call& call, std::string project_id, std::string key) {
  const auto look = [](const fs::path& place) {
    std::error_code unknown;
    return fs::is_regular_file(place, unknown) ? place.string() : "";
  };
  const std::string path = co_await with_place(call, project_id, key, look);
  if (path.empty()) {
    throw http::HttpError(404, NO_FILE);
  }
  co_return JsonObject{{"path", path}};
}

}  // namespace qv_core::api
