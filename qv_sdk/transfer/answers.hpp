#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "qv_sdk/http/client.hpp"
#include "qv_sdk/platform/file.hpp"

/// What the headers of an answer say about the bytes of a file.
namespace qv_sdk::transfer {

/// What tells these bytes from any others that the address may ever have: a strong ETag, or a Last-Modified that was
/// long over when the answer was made. Without one, a partial file can't be continued.
std::optional<std::string> strong_validator(const http::Headers& headers);

/// An ETag that is no such proof, as it came. Another one tells all the same that the bytes have changed.
std::optional<std::string> weak_tag(const http::Headers& headers);

/// The part of the file that an answer brings.
struct ContentRange {
  std::int64_t first = 0;
  std::int64_t last = 0;
  std::optional<std::int64_t> total{};  ///< the size of the whole file, if the server knows it
};

/// Returns `std::nullopt` when the header is missing or can't be read.
std::optional<ContentRange> content_range(const http::Headers& headers);

/// What a server has said of a file when it sent the beginning that we have.
struct Version {
  std::string validator;               ///< as `strong_validator` has told
  std::optional<std::string> tag{};    ///< as `weak_tag` has told
  std::optional<std::int64_t> size{};  ///< of the whole file
};

/// Whether nothing in an answer that brings more of the file says that it is another version by now. Some servers don't
/// look at the condition that the request has named, so this can be false.
bool is_still(const Version& version, const http::Headers& headers, const ContentRange& range);

/// Whether a file that we have is still the one there, by its time and size. Unless the answer tells, it isn't.
bool is_unchanged(const http::Headers& headers, std::optional<std::int64_t> length, const platform::File::Status& ours);

}  // namespace qv_sdk::transfer
