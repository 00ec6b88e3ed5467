#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "qv_sdk/http/client.hpp"
#include "qv_sdk/platform/file.hpp"
#include "qv_sdk/transfer/ledger.hpp"
#include "qv_sdk/transfer/version.hpp"

/// What a response says about the bytes of a file.
namespace qv_sdk::transfer {

/// Returns what tells these bytes from any others that the address may ever have: a strong ETag, or a Last-Modified
/// that was at least a minute old when the response was made. Without one, returns `std::nullopt`, and a partial file
/// can't be continued.
std::optional<std::string> strong_validator(const http::Headers& headers);

/// Returns a weak ETag as it came. The same one proves nothing, but another one proves that the bytes have changed.
std::optional<std::string> weak_tag(const http::Headers& headers);

/// A part of a file.
struct ByteRange {
  std::int64_t first = 0;
  std::optional<std::int64_t> end{};    ///< one past its last byte, if the server has said it
  std::optional<std::int64_t> total{};  ///< the size of the whole file, if the server knows it
};

/// Returns the part that a response with the status 206 says it brings, or `std::nullopt` if that can't be read.
std::optional<ByteRange> byte_range_in(const http::Headers& headers);

/// Returns false if a response that brings a range shows that it isn't of the version of which we have the beginning.
/// This can happen, since some servers ignore the request's If-Range. That beginning must have a validator.
bool is_continued(const Trace& beginning, const http::Headers& headers, const ByteRange& range);

/// Returns which version a response brings. `size` is that of the whole file.
Version version_in(const http::Headers& headers, std::optional<std::int64_t> size);

/// Returns whether a response is about that version. If both have a date, the tag doesn't matter: the machines of a
/// large site may each have their own for the same file. Returns false if the response tells nothing.
bool is_about(const Version& version, const http::Headers& headers, std::optional<std::int64_t> size);

/// Returns whether the server calls the body a web page. That alone proves nothing: some servers say so of every file.
bool is_called_html(const http::Headers& headers);

/// Returns whether a file of this name holds bytes that no web page does: a picture, a film, a sound, an archive, a
/// program, a font, an electronic book, or a document of an office program. An SVG doesn't count, since it looks like a
/// page, and neither do .doc and .xls, since many sites export their tables as HTML under such names.
bool cannot_be_html(std::string_view name);

/// Returns whether a file of this name is a web page, whatever it holds so far.
bool is_named_as_page(std::string_view name);

/// Returns the first byte of a text that is neither a blank nor a part of a byte order mark, or `std::nullopt` if there
/// is none.
std::optional<char> first_visible(std::string_view text);

/// Returns whether a file with this beginning may be a web page.
bool begins_as_page(std::string_view bytes);

/// Returns whether the server's file seems to be the one on our disk, by its size and by when each was written. For a
/// file whose version isn't known. Returns false if the response tells neither.
bool seems_unchanged(const http::Headers& headers, std::optional<std::int64_t> length,
                     const platform::File::Status& ours);

}  // namespace qv_sdk::transfer
