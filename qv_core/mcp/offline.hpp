#pragma once

#include <filesystem>
#include <string_view>

#include "qv_sdk/text/json_reader.hpp"

/// The bridge's own responses while there is no core. AI apps are often started before the core, and keep the tools
/// that they see first. So the bridge caches in a file the tools and instructions that a core has sent last.
namespace qv_core::mcp {

/// Keeps every digit of the numbers that the bridge passes on.
inline constexpr qv_sdk::text::JsonRules AS_WRITTEN{.reals_as_written = true};

/// The cache, directly in the installation's folder. The core never touches it.
inline constexpr std::string_view TOOLS_CACHE = "mcp-tools.json";

/// Returns the response to a request that never reached a core. It tells an agent to ask the person to start one.
qv_sdk::text::JsonObject offline_response(const std::filesystem::path& install_dir,
                                          const qv_sdk::text::JsonObject& request);

/// Returns the response to a request that was sent to a core, but got no response. It may have taken effect.
qv_sdk::text::JsonObject connection_lost_response(const qv_sdk::text::JsonObject& request);

/// Caches the tools and instructions in a core's `response` to `message`. Both may be batches. An `INCOMPLETE` result
/// only adds tools, and its instructions are cached only if there are none. If the file can't be written, that is only
/// logged.
void remember(const std::filesystem::path& install_dir, const qv_sdk::text::Json& message,
              const qv_sdk::text::Json& response);

}  // namespace qv_core::mcp
