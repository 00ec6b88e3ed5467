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

/// Returns the configured `ffmpeg`, otherwise the shipped one, otherwise the system's; each with the `ffprobe` beside
/// it. Returns `std::nullopt` if there is none, or if the configured one can't be used: the person chose that one, and
/// no other. Blocks on the disk.
std::optional<VideoTools> find_tools(const std::optional<std::filesystem::path>& configured);

/// What `ffprobe` and `ffmpeg` find in a video, or in a sound file that has the name of one.
struct VideoInfo {
  std::string frame{};                     ///< an encoded picture; empty if none could be taken
  std::optional<std::int64_t> duration{};  ///< seconds
  bool has_pictures = false;               ///< whether the file lists a video stream
};

/// Returns `std::nullopt` if `ffprobe` fails on the file, as it does if that holds neither video nor sound. Throws
/// std::runtime_error for an error that the file hasn't caused, as when a program can't be started. The programs may
/// open that file and no other: some files are lists that name others, also on other machines.
awaitable<std::optional<VideoInfo>> inspect_video(VideoTools tools, std::filesystem::path file);

}  // namespace qv_core::thumbs
