#pragma once

#include <cstddef>
#include <optional>
#include <span>
#include <string_view>

#include "qv_sdk/platform/descriptor.hpp"

/// Anonymous pipes. Reading and writing block, unless the end was made non-blocking. Every call throws
/// std::system_error if it fails.
namespace qv_sdk::platform {

/// The bytes that a pipe holds before its writer blocks.
inline constexpr std::size_t PIPE_CAPACITY = 65'536;

/// A new pipe. Programs that this process starts don't inherit its ends, and neither has the number of a standard
/// stream that happens to be closed.
struct Pipe {
  Pipe();

  Descriptor reading;
  Descriptor writing;
};

/// Reads into `buffer`, and returns the bytes that came: none once the other end has closed. Returns `std::nullopt` if
/// a non-blocking end has nothing to read yet.
std::optional<std::string_view> read_some(const Descriptor& end, std::span<char> buffer);

/// Returns how many bytes wait to be read.
std::size_t bytes_available(const Descriptor& end);

/// Returns how many of the bytes were written: 0 if a non-blocking end has no room.
std::size_t write_some(const Descriptor& end, std::string_view bytes);

}  // namespace qv_sdk::platform
