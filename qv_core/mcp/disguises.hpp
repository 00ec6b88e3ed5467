#pragma once

#include <span>
#include <string_view>

/// Made by the build from the Unicode data of the interpreter that ships. Both tables ascend by code point.
namespace qv_core::mcp {

/// Characters that show nothing.
struct Invisible {
  char32_t first;
  char32_t last;
};
extern const std::span<const Invisible> INVISIBLE;

/// Characters beyond ASCII that a reader may take for a part of a tag's beginning, and what they look like: small
/// letters, "_", "/", "<", or a blank for any white space. An accent looks like nothing.
struct Disguise {
  char32_t first;
  char32_t last;
  std::string_view looks_like;
};
extern const std::span<const Disguise> DISGUISES;

}  // namespace qv_core::mcp
