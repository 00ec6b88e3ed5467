#include "qv_core/thumbs/videos.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <vector>

#include "qv_core/frozen.hpp"
#include "qv_core/ipc/child_process.hpp"
#include "qv_core/paths.hpp"
#include "qv_core/platform/program.hpp"
#include "qv_sdk/text/json_reader.hpp"
#include "qv_sdk/text/real.hpp"

namespace qv_core::thumbs {
namespace {

using namespace qv_sdk::text;
using Command = std::vector<std::string>;

constexpr std::size_t MAX_MEMORY = std::size_t{2} << 30;
constexpr ipc::Limits FFPROBE_LIMITS{.output = 1 << 20, .memory = MAX_MEMORY, .cpu_time = RealSeconds(30)};
constexpr ipc::Limits FFMPEG_LIMITS{.output = 32 << 20, .memory = MAX_MEMORY, .cpu_time = RealSeconds(30)};

/// The formats that are accepted: those that hold videos and sounds, and not playlists, which name other files.
constexpr std::string_view CONTAINERS = "mov,matroska,avi,asf,flv,mpeg,mpegts,ogg,mp3,aac,flac,wav";

/// In seconds. A file may claim any duration.
constexpr double MAX_DURATION = 1e9;

/// Videos often begin in the dark. So this part of one is skipped, or this many seconds if its duration is unknown.
constexpr double SKIPPED_SHARE = 0.1;
constexpr double SKIPPED_SECONDS = 5.0;

/// `input_options` has the options for reading the file, and `output_options` those for the output.
Command command_for(const std::filesystem::path& program, const Command& input_options,
                    const std::filesystem::path& file, const Command& output_options) {
  Command command{program, "-v", "error", "-protocol_whitelist", "file", "-format_whitelist", std::string(CONTAINERS)};
  command.insert(command.end(), input_options.begin(), input_options.end());
  command.insert(command.end(), {"-i", "file:" + file.string()});
  command.insert(command.end(), output_options.begin(), output_options.end());
  return command;
}

awaitable<std::optional<VideoInfo>> run_ffprobe(VideoTools tools, std::filesystem::path file) {
  const auto report = co_await ipc::output_of(
      command_for(tools.ffprobe, {"-show_entries", "format=duration:stream=codec_type", "-of", "json"}, file, {}),
      FFPROBE_LIMITS);
  if (!report) {
    co_return std::nullopt;
  }
  const Json document = read_json(*report);
  VideoInfo info;
  const auto seconds = read_real(text_or_empty(or_empty<JsonObject>(document["format"])["duration"]));
  if (seconds && *seconds >= 0 && *seconds <= MAX_DURATION) {
    info.duration = std::llround(*seconds);
  }
  info.has_pictures = std::ranges::any_of(or_empty<JsonArray>(document["streams"]), [](const Json& stream) {
    return or_empty<JsonObject>(stream)["codec_type"] == Json("video");
  });
  co_return info;
}

/// Returns a frame, turned as the camera was and with square pixels. `seek_options` may skip a part of the video.
/// Returns an empty text if there is no frame after that.
awaitable<std::string> take_frame(VideoTools tools, std::filesystem::path file, const Command& seek_options) {
  Command input_options = {"-nostdin", "-threads", "2"};
  input_options.insert(input_options.end(), seek_options.begin(), seek_options.end());
  const Command output_options = {
      "-map",  "0:v:0", "-frames:v", "1", "-threads", "1",        "-vf", "scale=iw*sar:ih,setsar=1",
      "-c:v",  "mjpeg", "-q:v",      "2", "-pix_fmt", "yuvj420p", "-f",  "image2pipe",
      "pipe:1"};
  auto frame = co_await ipc::output_of(command_for(tools.ffmpeg, input_options, file, output_options), FFMPEG_LIMITS);
  co_return std::move(frame).value_or("");
}

std::optional<VideoTools> tools_at(const std::filesystem::path& ffmpeg) {
  VideoTools tools{ffmpeg, ffmpeg.parent_path() / "ffprobe"};
  return platform::is_program(tools.ffmpeg) && platform::is_program(tools.ffprobe) ? std::optional(std::move(tools))
                                                                                   : std::nullopt;
}

}  // namespace

std::optional<VideoTools> find_tools(const std::optional<std::filesystem::path>& configured) {
  if (configured) {
    return tools_at(*configured);
  }
  for (const std::filesystem::path& folder : program_folders()) {
    if (auto tools = tools_at(folder / "ffmpeg")) {
      return tools;
    }
  }
  return std::nullopt;
}

awaitable<std::optional<VideoInfo>> inspect_video(VideoTools tools, std::filesystem::path file) {
  std::optional<VideoInfo> info = co_await run_ffprobe(tools, file);
  if (info && info->has_pictures) {
    const double skipped = info->duration ? SKIPPED_SHARE * static_cast<double>(*info->duration) : SKIPPED_SECONDS;
    info->frame = co_await take_frame(tools, file, {"-ss", fmt::format("{:.3f}", skipped)});
    if (info->frame.empty()) {
      info->frame = co_await take_frame(tools, file, {});  // seeking skips a sound's only picture
    }
  }
  co_return info;
}

}  // namespace qv_core::thumbs
