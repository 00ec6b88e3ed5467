/*
 * Finds `ffmpeg` and `ffprobe` as a pair from one folder, and gives nothing if either can't be
 * run.
 */
#include "qv_core/thumbs/video_tools.hpp"

#include "qv_core/frozen.hpp"
#include "qv_core/paths.hpp"
#include "qv_core/platform/program.hpp"

namespace qv_core::thumbs {
namespace {

namespace fs = std::filesystem;

std::optional<VideoTools> tools_at(const fs::path& ffmpeg) {
  VideoTools tools{ffmpeg, ffmpeg.parent_path() / "ffprobe"};
  return platform::is_program(tools.ffmpeg) && platform::is_program(tools.ffprobe) ? std::optional(std::move(tools))
                                                                                   : std::nullopt;
}

}  // namespace

std::optional<VideoTools> find_tools(const std::optional<fs::path>& configured) {
  if (configured) {
    return tools_at(expand_home(*configured));
  }
  // The order of the folders decides: the first with both programs wins, and one that has only
  // `ffmpeg` is passed over.
  for (const fs::path& folder : program_folders()) {
    if (auto tools = tools_at(folder / "ffmpeg")) {
      return tools;
    }
  }
  return std::nullopt;
}

}  // namespace qv_core::thumbs
