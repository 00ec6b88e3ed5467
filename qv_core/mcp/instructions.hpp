#pragma once

#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

/// The instructions that an AI app gets when it connects, before any tool.
namespace qv_core::mcp {

/// Longest instructions, in characters. Some apps cut longer ones themselves.
inline constexpr std::size_t LIMIT = 2048;

/// The core's own paragraph, which is never cut.
extern const std::string_view CORE_PARAGRAPH;

/// Returns the core's paragraph and then those of the plug-ins, in order, up to the limit. The rest is cut off, with a
/// warning in the log.
std::string compose(const std::vector<std::string>& plugin_paragraphs);

}  // namespace qv_core::mcp
