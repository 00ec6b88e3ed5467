#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>

#include "qv_core/support/loop.hpp"

namespace qv_core::thumbs {

/// The outside programs that take a frame from a video.
struct VideoTools {
  std::filesystem::path ffmpeg;
  std::filesystem::path ffprobe;
};

/// The configured `ffmpeg`, or else the shipped one, or else the system's; each with `ffprobe` beside it. A configured
/// one that doesn't work gives nothing: the person chose that one, and no other. Waits for the disk.
std::optional<VideoTools> find_tools(const std::optional<std::filesystem::path>& configured);

/// What outside programs find in a film, or in a sound that has the name of one.
struct Footage {
  std::string frame{};                     ///< a picture, as a file has it; empty when none could be taken
  std::optional<std::int64_t> duration{};  ///< seconds
  bool has_pictures = false;               ///< as its own list of contents says
};

/// Nothing when the file is no film. These programs open that file and no other: some files are lists that name others,
/// also on other machines.
awaitable<std::optional<Footage>> look_at_video(VideoTools tools, std::filesystem::path file);

}  // namespace qv_core::thumbs
