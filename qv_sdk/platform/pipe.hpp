#pragma once

#include <cstddef>
#include <optional>
#include <span>
#include <string_view>

#include "qv_sdk/platform/descriptor.hpp"

/// Anonymous pipes. An end waits for the other one unless it was told not to; every failure is a std::system_error.
namespace qv_sdk::platform {

/// What a pipe holds before its writer has to wait.
inline constexpr std::size_t PIPE_CAPACITY = 65'536;

/// A new one. No child inherits its ends, and neither has the number of a standard stream that happens to be closed.
struct Pipe {
  Pipe();

  Descriptor reading;
  Descriptor writing;
};

/// The bytes that came, in `room`: none at all once the other end has closed. Nothing where the end would have to wait.
std::optional<std::string_view> read_some(const Descriptor& end, std::span<char> room);

/// How many bytes wait to be read.
std::size_t waiting_in(const Descriptor& end);

/// How many of the bytes were taken: 0 where the end would have to wait.
std::size_t write_some(const Descriptor& end, std::string_view bytes);

}  // namespace qv_sdk::platform
