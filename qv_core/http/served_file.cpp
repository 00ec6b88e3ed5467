/*
 * Serves an open file over HTTP, whole or as one range, with validators for the client's cache.
 * `open` takes the file's status once from the open file, and the tag, the date, the length and
 * the ranges all derive from it. `response` only prepares the headers and a stream; the bytes are
 * read later, piece by piece in the pool, while the server sends them.
 */
#include "qv_core/http/served_file.hpp"

#include <fmt/core.h>

#include <algorithm>

#include "qv_sdk/text/dates.hpp"
#include "qv_sdk/text/digits.hpp"
#include "qv_sdk/text/split.hpp"
#include "qv_sdk/text/trim.hpp"

namespace qv_core::http {
namespace {

namespace fs = std::filesystem;
namespace text = qv_sdk::text;
using qv_sdk::platform::File;

constexpr std::uint64_t PIECE_BYTES = 1024UL * 1024;  // each costs two trips between threads

/// The errors of opening a path that leads to no regular file. The last is that of a socket.
constexpr std::errc NO_FILE_THERE[] = {std::errc::no_such_file_or_directory, std::errc::not_a_directory,
                                       std::errc::filename_too_long, std::errc::too_many_symbolic_link_levels,
                                       std::errc::no_such_device_or_address};

// Half open: `end` is one past the last byte, so an empty range has `begin == end`.
struct Range {
  std::uint64_t begin;
  std::uint64_t end;
};

std::optional<std::uint64_t> position(std::string_view digits) {
  return text::is_digits(digits) ? text::whole_number(digits) : std::nullopt;
}

/// Returns the bytes of the file that a Range header asks for, which may be none. Returns `std::nullopt` for a header
/// that is broken or names several ranges: a server is free to send the whole file then.
std::optional<Range> read_range(std::string_view header, std::uint64_t size) {
  if (!text::consume_prefix(header, "bytes=") || !text::contains(header, "-")) {
    return std::nullopt;
  }
  const std::string_view before = text::consume_until(header, "-");
  const auto first = position(before);
  const auto last = position(header);
  // The form "-500" asks for the last 500 bytes: 1500 to 2000 in a file of 2000. The minimum keeps
  // "-5000" from going below zero, and gives the whole file.
  if (before.empty() && last) {
    return Range{size - std::min(*last, size), size};
  }
  // The header's last position is inclusive, so "0-99" becomes {0, 100}. A start past the end is
  // cut to the size: "3000-" for 2000 bytes gives the empty {2000, 2000}. For "0-9,20-29", what
  // follows the first "-" isn't a number, so the header is ignored.
  if (first && (header.empty() || (last && *first <= *last))) {
    return Range{std::min(*first, size), last ? std::min(*last + 1, size) : size};
  }
  return std::nullopt;
}

// Takes the file and the range by value, since the coroutine outlives the call that made it.
// `pool` and `send` are references and must last until it ends.
awaitable<void> send_range(std::shared_ptr<const File> file, Range rest, loop::ThreadPool& pool, const Send& send) {
  while (rest.begin < rest.end) {
    const std::string piece = co_await pool.run(
        [file, rest] { return file->read(rest.begin, std::min(rest.end - rest.begin, PIECE_BYTES)); });
    if (piece.empty()) {
      co_return;  // the file was cut short meanwhile; the server closes the connection, which tells the client
    }
    co_await send(piece);
    // Advances by what was really read, so a short read is continued from where it ended.
    rest.begin += piece.size();
  }
}

}  // namespace

// `status_` is read from `file_`, which must stay declared before it.
ServedFile::ServedFile(File file) : file_(std::make_shared<File>(std::move(file))), status_(file_->status()) {}

std::optional<ServedFile> ServedFile::open(const fs::path& path) {
  try {
    ServedFile found(File(path, File::Use::READ));
    return found.status_.is_regular ? std::optional(std::move(found)) : std::nullopt;
  } catch (const fs::filesystem_error& error) {
    // Reasons outside the list, such as a denied permission, are passed on, so they don't look
    // like a missing file.
    if (std::ranges::any_of(NO_FILE_THERE, [&](std::errc reason) { return error.code() == reason; })) {
      return std::nullopt;
    }
    throw;
  }
}

std::string ServedFile::etag() const {
  // The tag changes with the time or the size: a count of 4096 and a size of 255 give "1000-ff",
  // with the quotes as part of the tag.
  return fmt::format("\"{:x}-{:x}\"", status_.modified.time_since_epoch().count(), status_.size);
}

std::chrono::sys_seconds ServedFile::modified() const {
  // An HTTP date has whole seconds. With the fraction kept, a file would seem newer than the very
  // date that was sent for it.
  return std::chrono::floor<std::chrono::seconds>(status_.modified);
}

bool ServedFile::is_unchanged(const Request& request) const {
  // The tag takes precedence: if the client sends one that doesn't match, its date isn't
  // consulted.
  if (request.headers.find("if-none-match")) {
    return matches_etag(request, etag());
  }
  const auto date = text::read_http_date(request.headers.find("if-modified-since").value_or(""));
  const auto since = date ? date->in_utc() : std::nullopt;
  return since && modified() <= *since;
}

Response ServedFile::response(const Request& request, std::string_view media_type, loop::ThreadPool& pool) const {
  const std::string tag = etag();
  const std::string date = text::write_http_date(modified());
  Response response{.headers = {{"Content-Type", std::string(media_type)}, {"Last-Modified", date}, {"ETag", tag}}};

  Range range{0, status_.size};
  // Without If-Range, this is the file's own tag, so the comparison below holds and the range is
  // granted. With an outdated one, the client gets the whole file, as a piece wouldn't fit what it
  // has.
  const std::string_view version = request.headers.find("if-range").value_or(tag);
  if (const auto requested = read_range(request.headers.find("range").value_or(""), status_.size);
      requested && (version == tag || version == date)) {
    // Also the outcome of a valid range for an empty file, which has no byte to offer.
    if (requested->begin == requested->end) {
      return {416, {{"Content-Range", fmt::format("bytes */{}", status_.size)}}};
    }
    range = *requested;
    response.status = 206;
    // Back to inclusive positions: {0, 100} of 2000 bytes is written as "bytes 0-99/2000".
    response.headers.add("Content-Range", fmt::format("bytes {}-{}/{}", range.begin, range.end - 1, status_.size));
  }
  // The stream holds its own share of the file, so it may outlive this `ServedFile`.
  response.stream = {std::bind_front(send_range, file_, range, std::ref(pool)), range.end - range.begin};
  return response;
}

bool matches_etag(const Request& request, std::string_view etag) {
  return std::ranges::any_of(text::split(request.headers.find("if-none-match").value_or(""), ","),
                             [&](std::string_view offered) {
                               offered = text::trim(offered);
                               // A weak tag counts as well: `W/"1000-ff"` matches `"1000-ff"`. The
                               // spaces must be trimmed first, or the prefix of a later tag in the
                               // list wouldn't be found.
                               text::consume_prefix(offered, "W/");
                               return offered == etag || offered == "*";
                             });
}

}  // namespace qv_core::http
