#pragma once

#include <filesystem>
#include <string_view>

#include "qv_sdk/text/json_reader.hpp"

/// The bridge's own answers while there is no core. AI apps are often started before the core, and keep the tools that
/// they see first. So the bridge caches in a file what a core last said of its tools.
namespace qv_core::mcp {

/// Keeps every digit of the numbers that the bridge passes on.
inline constexpr qv_sdk::text::JsonRules AS_WRITTEN{.reals_as_written = true};

/// The cache, directly in the installation's folder. The core never touches it.
inline constexpr std::string_view TOOLS_CACHE = "mcp-tools.json";

/// Answers a request that never reached a core. An agent is told to ask the person to start it.
qv_sdk::text::JsonObject offline_answer(const std::filesystem::path& install_dir,
                                        const qv_sdk::text::JsonObject& request);

/// Answers a request that was sent, but got no answer. It may have taken effect.
qv_sdk::text::JsonObject lost_answer(const qv_sdk::text::JsonObject& request);

/// Caches the tools and instructions in a core's `answer` to `message`. Both may be batches. An `INCOMPLETE` result
/// only adds tools, and its instructions are cached only if there are none. If the file can't be written, that is only
/// logged.
void remember(const std::filesystem::path& install_dir, const qv_sdk::text::Json& message,
              const qv_sdk::text::Json& answer);

}  // namespace qv_core::mcp
