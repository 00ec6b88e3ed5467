#pragma once

#include "qv_core/api/router.hpp"

/// What a person asks while they begin a project, and plug-ins answer.
namespace qv_core::api {

/// Every site that can be started from a phrase, in one list: which plug-in takes it is the core's business.
awaitable<qv_sdk::text::JsonObject> list_searches(const Call& call, std::string locale);

/// Who takes an address. Nobody is ranked or left out: the person decides.
awaitable<qv_sdk::text::JsonObject> detect(const Call& call, qv_sdk::text::JsonObject body, std::string locale);

/// A plug-in's questions about one address, for the wizard and for the settings of a project that exists.
awaitable<qv_sdk::text::JsonObject> ask_about(const Call& call, qv_sdk::text::JsonObject body, std::string locale);

}  // namespace qv_core::api
