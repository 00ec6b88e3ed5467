#pragma once

#include "qv_core/api/router.hpp"

namespace qv_core::api {

awaitable<http::Response> list_projects(const Call& call, std::string locale);
awaitable<qv_sdk::text::JsonObject> get_project(const Call& call, std::string project_id, std::string locale);

/// The end of the new-project wizard. What was chosen is remembered for the next project.
awaitable<qv_sdk::text::JsonObject> create_project(const Call& call, qv_sdk::text::JsonObject body, std::string locale);

/// Changes what the body names, all of it or nothing. Settings that come with a plug-in are for that plug-in.
awaitable<qv_sdk::text::JsonObject> update_project(const Call& call, std::string project_id,
                                                   qv_sdk::text::JsonObject body, std::string locale);

awaitable<qv_sdk::text::JsonObject> mark_project_seen(const Call& call, std::string project_id, std::string locale);

/// Answers with what became of the downloaded files, since they can be removed in part.
awaitable<qv_sdk::text::JsonObject> delete_project(const Call& call, std::string project_id, bool files);

/// The newest lines first. A negative `limit` is none.
awaitable<qv_sdk::text::JsonObject> project_journal(const Call& call, const std::string& project_id, std::int64_t limit,
                                                    const std::optional<std::string>& category, std::string locale);

}  // namespace qv_core::api
