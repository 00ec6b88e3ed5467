#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

#include "qv_core/http/request.hpp"
#include "qv_core/http/response.hpp"

namespace qv_core::http {
class ServedFile;
}

/// Sends downloaded files to a browser. They are a stranger's content on the origin that holds the token's cookie: a
/// saved page or drawing must never run there as if it were the interface.
namespace qv_core::api {

/// Returns the real path of a recorded file, with links followed, or `std::nullopt` if it lies outside the project's
/// destination: whatever path a plug-in has recorded, nobody else's file is sent. The file needn't exist. Blocks on the
/// disk.
std::optional<std::filesystem::path> inside_destination(const std::filesystem::path& destination,
                                                        std::string_view stored);

/// Returns the value of a Content-Disposition header, with the name twice (RFC 6266): in ASCII for old clients, and
/// whole for the others.
std::string content_disposition(std::string_view name, bool is_inline);

/// For any content of a stranger: the browser mustn't guess its type, and gives it no origin to run in.
extern const http::Headers UNTRUSTED_HEADERS;

/// Returns the Content-Type for the file's name. A text that begins as UTF-8 is declared as such, since a browser would
/// otherwise assume the person's old regional encoding. Blocks while it reads the beginning.
std::string content_type_of(const std::filesystem::path& path, const http::ServedFile& file);

/// Returns the headers for a downloaded file, which keep it from running as a page. There are three measures, each of
/// which works where another may fail: the browser mustn't guess the type, it saves what may hold a script rather than
/// show it, and what it does show has no origin. Only videos and sounds have an origin while they fill a browser's tab,
/// since it couldn't play them otherwise, and they can't run scripts either.
///
/// The caller adds the Content-Type. A 304 needs these headers too: a browser applies its policy to the copy that it
/// has.
http::Headers serving_headers(const std::filesystem::path& path, const http::Request& request);

/// For thumbnails and covers. They aren't "immutable": a file that is downloaded again changes the picture at the same
/// address.
extern const http::Headers THUMB_HEADERS;

/// Returns the ETag for a version of the file that the picture was made of. A thumbnail that is merely made again keeps
/// its tag.
std::string thumb_etag(std::string_view version);

http::Response thumb_response(std::string picture, std::optional<std::string> etag = std::nullopt);

}  // namespace qv_core::api
