#pragma once

#include "qv_core/mcp/argument_schema.hpp"

namespace qv_core::mcp {

/// Returns the arguments that the caller meant to give. Some agents fill every optional parameter with an empty value,
/// and an empty filter would find nothing. So an optional argument that is null or an empty text is dropped, unless its
/// own schema names that value.
qv_sdk::text::JsonObject sent(const qv_sdk::text::JsonObject& schema, qv_sdk::text::JsonObject arguments);

/// Throws Refused if the arguments don't match the schema. Its details have the first faults, sorted by their paths.
void check(const ArgumentSchema& schema, const qv_sdk::text::JsonObject& arguments);

}  // namespace qv_core::mcp
