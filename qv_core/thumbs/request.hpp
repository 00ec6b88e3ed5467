#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

#include "qv_sdk/text/utf8.hpp"

namespace qv_core::thumbs {

/// One thumbnail to make, of a file whose name says that it can have one. The project's folder and the file's key name
/// it.
struct ThumbRequest {
  std::filesystem::path project_dir;
  std::string key;
  std::filesystem::path source;
  std::string plugin_id{};
};

/// What the files of a project have in common.
struct ThumbHome {
  std::filesystem::path project_dir;
  std::filesystem::path destination;
  std::string plugin_id;

  /// `path` leads from the destination folder to the file.
  ThumbRequest request_for(std::string key, std::string_view path) const {
    return {project_dir, std::move(key), destination / qv_sdk::text::to_path(path), plugin_id};
  }
};

/// What a file told, be there a picture in it or not. Its source may have said something else, of another file.
struct Findings {
  bool has_picture = false;
  std::optional<std::int64_t> width{};  ///< pixels
  std::optional<std::int64_t> height{};
  std::optional<std::int64_t> duration{};  ///< seconds
  bool audio_only = false;                 ///< the file was read, has a length, and carries no picture

  bool has_measures() const { return width || height || duration; }
};

struct Rendered {
  std::optional<std::string> data{};  ///< the thumbnail
  Findings findings{};
};

}  // namespace qv_core::thumbs
