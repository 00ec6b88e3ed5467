#pragma once

#include <cstdint>
#include <string_view>

#include "qv_core/pictures/picture.hpp"
#include "qv_sdk/platform/descriptor.hpp"

/// The protocol between the core and a drawing process. The process first sends `READY`. Then the core sends an order
/// for each picture, and the process a result for each order. The bytes whose size these state follow them. Both ends
/// are the same program, so the structs are sent as they are in memory.
namespace qv_core::thumbs {

inline constexpr std::string_view READY = "+";

struct DrawingOrder {
  pictures::Shape shape{};
  bool is_file{};        ///< whether the bytes that follow are a file's path; otherwise they are the picture itself
  std::uint64_t size{};  ///< of the bytes that follow
};

struct DrawingResult {
  enum class Outcome : std::uint8_t { DRAWN, NO_PICTURE, UNREADABLE };

  Outcome outcome{};
  pictures::Size picture{};
  std::uint64_t size{};  ///< of the drawn picture, which follows
};

template <class Message>
std::string_view bytes_of(const Message& message) {
  return {reinterpret_cast<const char*>(&message), sizeof(message)};
}

/// Runs a drawing process until the core closes its end. Returns the exit code. Throws if the pictures' module can't be
/// loaded.
int draw_pictures(const qv_sdk::platform::Descriptor& from_core, const qv_sdk::platform::Descriptor& to_core);

}  // namespace qv_core::thumbs
