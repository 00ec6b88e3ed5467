#pragma once

#include <filesystem>
#include <optional>

namespace qv_core::thumbs {

/// The outside programs that take a frame from a video.
struct VideoTools {
  std::filesystem::path ffmpeg;
  std::filesystem::path ffprobe;
};

/// The configured `ffmpeg`, or else the shipped one, or else the system's; each with `ffprobe` beside it. A configured
/// one that doesn't work gives nothing: the person chose that one, and no other. Waits for the disk.
std::optional<VideoTools> find_tools(const std::optional<std::filesystem::path>& configured);

}  // namespace qv_core::thumbs
