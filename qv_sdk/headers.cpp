#include "qv_sdk/headers.hpp"

#include <algorithm>

#include "qv_sdk/paths.hpp"
#include "qv_sdk/text/disposition.hpp"
#include "qv_sdk/text/split.hpp"

namespace qv_sdk {
namespace {

/// The extension of the path's last segment, if it is a known one.
std::optional<std::string> known_extension(std::string_view path, std::string_view separators) {
  auto segments = text::split(path, separators);
  std::erase_if(segments, [](std::string_view segment) { return segment.empty() || segment == "."; });
  std::string extension = segments.empty() ? "" : extension_of(segments.back());
  const bool is_known = std::ranges::find(KNOWN_EXTENSIONS, extension) != KNOWN_EXTENSIONS.end();
  return is_known ? std::optional(std::move(extension)) : std::nullopt;
}

}  // namespace

std::optional<std::string> named_by_type(std::string_view current, std::optional<std::string_view> kind,
                                         std::string_view disposition) {
  if (current.empty() || known_extension(current, "/")) {
    return std::nullopt;
  }
  if (const auto* const by_type = std::ranges::find(EXTENSIONS, kind.value_or(""), &TypeExtension::type);
      by_type != EXTENSIONS.end()) {
    return std::string(current).append(by_type->suffix);
  }
  if (const auto offered = known_extension(text::offered_name(disposition), "/\\")) {
    return std::string(current) + '.' + *offered;
  }
  return std::nullopt;
}

}  // namespace qv_sdk
