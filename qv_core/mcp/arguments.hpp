#pragma once

#include "qv_core/mcp/argument_schema.hpp"

namespace qv_core::mcp {

/// What the caller of a tool has really given. Some agents fill every optional parameter with an empty value, and an
/// empty filter would find nothing. So an optional one that is null or an empty text counts as not given, unless its
/// own schema names that value.
qv_sdk::text::JsonObject sent(const qv_sdk::text::JsonObject& schema, qv_sdk::text::JsonObject arguments);

/// Throws Refused for arguments that the schema doesn't take, with the first faults by the places where they are.
void check(const ArgumentSchema& schema, const qv_sdk::text::JsonObject& arguments);

}  // namespace qv_core::mcp
