#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>

#include "qv_core/support/loop.hpp"
#include "qv_core/thumbs/video_tools.hpp"

namespace qv_core::thumbs {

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
