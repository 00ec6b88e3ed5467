#pragma once

#include <filesystem>
#include <string_view>

#include "qv_sdk/text/json_reader.hpp"

/// What the bridge says in the core's place. AI apps are often started before the core, and keep the tools that they
/// see first: so the bridge remembers in a file what a core has last said of them.
namespace qv_core::mcp {

/// What the bridge hands on keeps every digit of its numbers.
inline constexpr qv_sdk::text::JsonRules AS_WRITTEN{.reals_as_written = true};

/// Directly in the installation's folder. The core never touches it.
inline constexpr std::string_view TOOLS_CACHE = "mcp-tools.json";

/// To a request that never reached a core. An agent is told to ask the person to start it.
qv_sdk::text::JsonObject offline_answer(const std::filesystem::path& install_dir,
                                        const qv_sdk::text::JsonObject& request);

/// To a request that was sent, and has no answer. It may have done its work.
qv_sdk::text::JsonObject lost_answer(const qv_sdk::text::JsonObject& request);

/// Keeps what a core has answered of its tools and how to use them. Both may be batches. Never fails.
void remember(const std::filesystem::path& install_dir, const qv_sdk::text::Json& message,
              const qv_sdk::text::Json& answer);

}  // namespace qv_core::mcp
