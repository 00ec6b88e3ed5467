#pragma once

#include <cstdint>
#include <string_view>

#include "qv_core/pictures/picture.hpp"
#include "qv_sdk/platform/descriptor.hpp"

/// What the core and a drawing process say to each other. The latter begins with `READY`. Then comes an order for each
/// picture, and a result for each order; the bytes that they announce follow them. Both ends are one program, so all of
/// it is sent as it lies in memory.
namespace qv_core::thumbs {

inline constexpr std::string_view READY = "+";

struct DrawingOrder {
  pictures::Shape shape{};
  bool is_file{};        ///< the bytes that follow are a file's path, and else the picture itself
  std::uint64_t size{};  ///< of these bytes
};

struct DrawingResult {
  enum class Outcome : std::uint8_t { DRAWN, NO_PICTURE, UNREADABLE };

  Outcome outcome{};
  pictures::Size picture{};
  std::uint64_t size{};  ///< of what is drawn, which follows
};

template <class Message>
std::string_view bytes_of(const Message& message) {
  return {reinterpret_cast<const char*>(&message), sizeof(message)};
}

/// The whole life of a drawing process: it ends when the core closes its end.
int draw_pictures(const qv_sdk::platform::Descriptor& from_core, const qv_sdk::platform::Descriptor& to_core);

}  // namespace qv_core::thumbs
