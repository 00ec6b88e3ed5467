#pragma once

#include <algorithm>
#include <array>
#include <filesystem>
#include <string_view>

/// Which files can have a thumbnail. The name decides whether it is worth a try, and the content what comes of it.
namespace qv_core::thumbs {

inline constexpr std::array<std::string_view, 10> IMAGE_EXTENSIONS = {"avif", "bmp", "gif", "ico",  "jpeg",
                                                                      "jpg",  "png", "tif", "tiff", "webp"};
inline constexpr std::array<std::string_view, 6> VIDEO_EXTENSIONS = {"avi", "m4v", "mkv", "mov", "mp4", "webm"};

/// Images and videos, whether or not this machine has the programs for videos: which files stand for a project doesn't
/// depend on that.
inline constexpr auto RENDERABLE_EXTENSIONS = [] {
  std::array<std::string_view, IMAGE_EXTENSIONS.size() + VIDEO_EXTENSIONS.size()> all;
  std::ranges::copy(VIDEO_EXTENSIONS, std::ranges::copy(IMAGE_EXTENSIONS, all.begin()).out);
  return all;
}();

bool is_video(const std::filesystem::path& file);

bool can_render(const std::filesystem::path& file, bool with_video);

}  // namespace qv_core::thumbs
