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

/// Whether a part of a file that an answer brings belongs to those same bytes.
bool is_still(const http::Headers& headers, std::string_view validator);

/// The part of the file that an answer brings.
struct ContentRange {
  std::int64_t first = 0;
  std::optional<std::int64_t> total;
};

/// Throws work::TransientError when the header is missing or can't be read.
ContentRange content_range(const http::Headers& headers);

/// Whether a file that we have is still the one there, by its time and size. Unless the answer tells, it isn't.
bool is_unchanged(const http::Headers& headers, std::optional<std::int64_t> length, const platform::File::Status& ours);

}  // namespace qv_sdk::transfer
