#pragma once

#include <array>
#include <optional>
#include <string>
#include <string_view>

/// What the headers of a response say of the file's name. For a plug-in's `on_headers`, its last chance to change that.
namespace qv_sdk {

struct TypeExtension {
  std::string_view type;
  std::string_view suffix;
};

inline constexpr auto EXTENSIONS = std::to_array<TypeExtension>({
    {"image/jpeg", ".jpg"},
    {"image/jpg", ".jpg"},
    {"image/png", ".png"},
    {"image/gif", ".gif"},
    {"image/webp", ".webp"},
    {"image/avif", ".avif"},
    {"image/svg+xml", ".svg"},
    {"video/mp4", ".mp4"},
    {"video/webm", ".webm"},
    {"audio/mpeg", ".mp3"},
    {"audio/mp3", ".mp3"},
    {"application/pdf", ".pdf"},
});

/// What counts as an extension. A dot alone doesn't: names are often prose, like "Portrait no.5". This isn't the table
/// of `categories.hpp`, which serves another purpose.
inline constexpr auto KNOWN_EXTENSIONS = std::to_array<std::string_view>(
    {"7z",  "aac", "ai",   "avi", "avif", "bmp",  "bz2", "cbr",  "cbz",  "djvu", "eps",  "epub", "flac", "flv",  "gif",
     "gz",  "ico", "jpeg", "jpg", "m4a",  "m4v",  "mkv", "mov",  "mp3",  "mp4",  "mpeg", "mpg",  "ogg",  "opus", "pdf",
     "png", "psd", "rar",  "svg", "tar",  "tiff", "wav", "webm", "webp", "wma",  "wmv",  "xcf",  "xz",   "zip"});

/// Returns the text that some bytes are in a character set, or `std::nullopt` if they are none, or if nobody knows the
/// set. Its name is in lower case.
using Decode = std::optional<std::string> (*)(std::string_view bytes, const std::string& charset);

/// Returns the file name in a Content-Disposition value (RFC 6266), or an empty text if there is none. `filename*`
/// takes precedence over `filename` if it can be decoded, and is joined as RFC 2231 says. The name is a stranger's
/// word: it may be any path.
std::string offered_name(std::string_view disposition, Decode decode);

/// Returns `current` with an extension added, or `std::nullopt` if it has one already or the headers name none. The
/// extension is that of the media type `kind`, if that is exactly one of `EXTENSIONS`, and otherwise that of the file
/// name in the Content-Disposition value.
std::optional<std::string> named_by_type(std::string_view current, std::optional<std::string_view> kind,
                                         std::string_view disposition, Decode decode);

}  // namespace qv_sdk
