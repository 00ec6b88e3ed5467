/*
 * Classifies files by the extension of their names alone, without opening them; videos count as
 * renderable only if the caller allows them.
 */
#include "qv_core/thumbs/kinds.hpp"

#include <algorithm>
#include <span>

#include "qv_sdk/paths.hpp"

namespace qv_core::thumbs {
namespace {

bool is_one_of(const std::filesystem::path& file, std::span<const std::string_view> extensions) {
  return std::ranges::find(extensions, qv_sdk::extension_of(file.filename().string())) != extensions.end();
}

}  // namespace

bool is_video(const std::filesystem::path& file) { return is_one_of(file, VIDEO_EXTENSIONS); }

bool can_render(const std::filesystem::path& file, bool with_video) {
  return is_one_of(file, IMAGE_EXTENSIONS) || (with_video && is_video(file));
}

}  // namespace qv_core::thumbs
