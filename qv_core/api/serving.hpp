#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

#include "qv_core/http/response.hpp"

namespace qv_core::http {
class ServedFile;
}

/// How what was downloaded goes out to a browser. It is a stranger's content on the origin that holds the token's
/// cookie: a saved page or drawing must never run there as if it were the interface.
namespace qv_core::api {

/// The real place of a stored path, once links are followed, or nothing when that isn't in the project's destination:
/// whatever a plug-in has had recorded, nobody else's file goes out. Nothing need be there. It waits for the disk.
std::optional<std::filesystem::path> inside_destination(const std::filesystem::path& destination,
                                                        std::string_view stored);

/// With the name twice (RFC 6266): in ASCII for old clients, and whole for the others.
std::string content_disposition(std::string_view name, bool is_inline);

/// For any bytes of a stranger: no guessing of their type, and no origin to run in.
extern const http::Headers STRANGERS_HEADERS;

/// The type that the file's name stands for. A text that begins as UTF-8 is said to be that, since a browser would take
/// it for the person's old regional encoding. Blocks while it reads the beginning.
std::string content_type_of(const std::filesystem::path& path, const http::ServedFile& file);

/// Three locks, of which each holds where another may fail: no guessing of the type, no showing of what may hold a
/// script, no origin for what is shown all the same. Only films and sounds have an origin, since a browser couldn't
/// play them otherwise, and no script either. The caller declares the type. A 304 needs these headers too: a browser
/// applies its policy to the copy that it has.
http::Headers serving_headers(const std::filesystem::path& path);

/// Of thumbnails and covers. Not "immutable": a file that is downloaded again changes what lives at one address.
extern const http::Headers THUMB_HEADERS;

/// From the version of the file that the picture was made of, so a cache that is merely made anew changes no tag.
std::string thumb_etag(std::string_view version);

http::Response thumb_response(std::string picture, std::optional<std::string> etag = std::nullopt);

}  // namespace qv_core::api
