#pragma once

#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

/// What an AI app is told when it connects, before any tool.
namespace qv_core::mcp {

/// In characters. Some apps cut a longer text, at a place of their own.
inline constexpr std::size_t LIMIT = 2048;

/// The core's own paragraph, which is never cut.
extern const std::string_view CORE_PARAGRAPH;

/// That paragraph, and then the plug-ins' in their order, up to the limit. What doesn't fit is cut off, and the log
/// says so.
std::string compose(const std::vector<std::string>& plugin_paragraphs);

}  // namespace qv_core::mcp
