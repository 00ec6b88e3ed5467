#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

#include "qv_sdk/text/utf8.hpp"

namespace qv_core::thumbs {

/// A thumbnail to make. The project's folder and the file's key identify it. Only for a file whose name says that it
/// can have a thumbnail.
struct ThumbRequest {
  std::filesystem::path project_dir;
  std::string key;
  std::filesystem::path source;
  std::string plugin_id{};
};

/// What the files of a project have in common.
struct ThumbProject {
  std::filesystem::path project_dir;
  std::filesystem::path destination;
  std::string plugin_id;

  /// `path` is relative to the destination folder.
  ThumbRequest request_for(std::string key, std::string_view path) const {
    return {project_dir, std::move(key), destination / qv_sdk::text::to_path(path), plugin_id};
  }
};

/// What the file itself says, whether or not it has a picture. What the site says may be about another file.
struct MediaProperties {
  bool has_picture = false;
  std::optional<std::int64_t> width{};  ///< pixels
  std::optional<std::int64_t> height{};
  std::optional<std::int64_t> duration{};  ///< seconds
  bool audio_only = false;                 ///< the file has a duration, and no pictures

  bool has_measures() const { return width || height || duration; }
};

struct Rendered {
  std::optional<std::string> data{};  ///< the thumbnail
  MediaProperties findings{};
};

}  // namespace qv_core::thumbs
