#pragma once

#include "qv_core/api/router.hpp"
#include "qv_core/run/file_list.hpp"

namespace qv_core::api {

/// The query parameters that say which files a list has, and in which order. Whoever asks for one file's place in a
/// list gives the same ones.
struct ListQuery {
  static run::Selection bind(const Given& given);
};

awaitable<http::Response> list_items(const Call& call, std::string project_id, run::Selection selection,
                                     std::optional<std::int64_t> since, std::int64_t offset, std::int64_t limit);
awaitable<qv_sdk::text::JsonObject> locate_item(const Call& call, std::string project_id, std::string key,
                                                run::Selection selection);

/// What the source itself says of a file.
awaitable<qv_sdk::text::JsonObject> item_meta(const Call& call, std::string project_id, std::string key);

awaitable<qv_sdk::text::JsonObject> mark_items(const Call& call, std::string project_id, qv_sdk::text::JsonObject body);
awaitable<qv_sdk::text::JsonObject> discard_items(const Call& call, std::string project_id,
                                                  qv_sdk::text::JsonObject body);
awaitable<qv_sdk::text::JsonObject> rename_item(const Call& call, std::string project_id,
                                                qv_sdk::text::JsonObject body);

/// A file is named by its item's key, never by a path.
awaitable<http::Response> project_file(const Call& call, std::string project_id, std::string key);

/// Where it lies, for a program on this machine.
awaitable<qv_sdk::text::JsonObject> project_file_where(const Call& call, std::string project_id, std::string key);

/// A thumbnail that takes long is made all the same: the answer is 202 then, and it is there next time.
awaitable<http::Response> project_thumb(const Call& call, std::string project_id, std::string item);

/// Makes one of the project's files its cover.
awaitable<qv_sdk::text::JsonObject> set_project_cover(const Call& call, std::string project_id,
                                                      qv_sdk::text::JsonObject body, std::string locale);
awaitable<http::Response> project_cover(const Call& call, std::string project_id);

}  // namespace qv_core::api
