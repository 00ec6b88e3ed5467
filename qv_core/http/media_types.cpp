/*
 * Finds a file's media type by looking up the extension of its name in a fixed table, with
 * `DEFAULT_TYPE` as the answer for an extension that the table lacks.
 */
#include "qv_core/http/media_types.hpp"

#include <algorithm>
#include <string>

#include "qv_sdk/paths.hpp"

namespace qv_core::http {
namespace {

struct MediaType {
  std::string_view extension;
  std::string_view type;
};

// The lookup compares whole keys exactly, so a new key must look like these: in lower case and
// without the dot. It goes through the table from the top, so the order matters only for a
// duplicate key, whose first entry wins.
constexpr MediaType MEDIA_TYPES[] = {
    {"3gp", "video/3gpp"},
    {"7z", "application/x-7z-compressed"},
    {"aac", "audio/aac"},
    {"apng", "image/apng"},
    {"avi", "video/x-msvideo"},
    {"avif", "image/avif"},
    {"bmp", "image/bmp"},
    {"css", "text/css"},
    {"csv", "text/csv"},
    {"epub", "application/epub+zip"},
    {"flac", "audio/flac"},
    {"flv", "video/x-flv"},
    {"gif", "image/gif"},
    {"gz", "application/gzip"},
    {"heic", "image/heic"},
    {"heif", "image/heif"},
    {"htm", "text/html"},
    {"html", "text/html"},
    {"ico", "image/vnd.microsoft.icon"},
    {"jfif", "image/jpeg"},
    {"jpeg", "image/jpeg"},
    {"jpg", "image/jpeg"},
    {"js", "text/javascript"},
    {"json", "application/json"},
    {"jxl", "image/jxl"},
    {"m2ts", "video/mp2t"},
    {"m4a", "audio/mp4"},
    {"m4v", "video/mp4"},
    {"map", "application/json"},
    {"md", "text/markdown"},
    {"mjs", "text/javascript"},
    {"mkv", "video/x-matroska"},
    {"mov", "video/quicktime"},
    {"mp3", "audio/mpeg"},
    {"mp4", "video/mp4"},
    {"mpeg", "video/mpeg"},
    {"mpg", "video/mpeg"},
    {"oga", "audio/ogg"},
    {"ogg", "audio/ogg"},
    {"ogv", "video/ogg"},
    {"opus", "audio/ogg"},
    {"otf", "font/otf"},
    {"pdf", "application/pdf"},
    {"png", "image/png"},
    {"srt", "text/plain"},
    {"svg", "image/svg+xml"},
    {"tar", "application/x-tar"},
    {"tif", "image/tiff"},
    {"tiff", "image/tiff"},
    {"ttf", "font/ttf"},
    {"txt", "text/plain"},
    {"vtt", "text/vtt"},
    {"wasm", "application/wasm"},
    {"wav", "audio/wav"},
    {"weba", "audio/webm"},
    {"webm", "video/webm"},
    {"webmanifest", "application/manifest+json"},
    {"webp", "image/webp"},
    {"wma", "audio/x-ms-wma"},
    {"wmv", "video/x-ms-wmv"},
    {"woff", "font/woff"},
    {"woff2", "font/woff2"},
    {"xml", "application/xml"},
    {"zip", "application/zip"},
};

}  // namespace

std::string_view media_type_of(const std::filesystem::path& path) {
  // Only the last part of the path counts: for "album.png/notes" the name is "notes", and the
  // folder's "png" plays no role.
  const std::string extension = qv_sdk::extension_of(path.filename().string());
  // A missing extension gives the end of the array, which must not be dereferenced. The returned
  // view refers to a string literal, from the table or `DEFAULT_TYPE`, so it stays valid after the
  // local `extension` is gone.
  const MediaType* const found = std::ranges::find(MEDIA_TYPES, extension, &MediaType::extension);
  return found == std::end(MEDIA_TYPES) ? DEFAULT_TYPE : found->type;
}

}  // namespace qv_core::http
