#pragma once

#include <cstdint>
#include <cstdio>
#include <span>
#include <stdexcept>
#include <string>

/// Makes a small picture of a large one. This code parses strangers' files, so it runs in a process of its own
/// (`thumbs/drawing_pool.hpp`), and is a module that no other process loads.
namespace qv_core::pictures {

using Bytes = std::span<const std::uint8_t>;

struct Size {
  std::uint32_t width = 0;
  std::uint32_t height = 0;

  bool operator==(const Size&) const = default;
};

enum class Shape : std::uint8_t {
  THUMBNAIL,  ///< the whole picture, never enlarged
  COVER,      ///< the square in its middle, always scaled to full size
};

inline constexpr std::uint32_t THUMBNAIL_SIDE = 512;      ///< the longest side of a thumbnail, and each side of a cover
inline constexpr std::uint32_t MAX_LOSSLESS_SIDE = 48;    ///< the longest side that is encoded without loss
inline constexpr float LOSSY_QUALITY = 80;                ///< of the lossy encoding of larger ones
inline constexpr std::uint64_t MAX_PIXELS = 200'000'000;  ///< of a picture: the largest that phones take

struct DrawnPicture {
  std::string webp;
  Size size;  ///< of the whole picture, as a person sees it
};

/// Thrown if the file is no picture, is damaged, or is of a kind or size that we don't accept.
class NoPicture : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
};

/// Returns the small picture of what `file` holds. The content alone decides what that is: JPEG, PNG, GIF, WebP, BMP,
/// TIFF, ICO or AVIF. A picture that is damaged or cut short is drawn as far as it goes. If the file has several, the
/// first one is drawn, or the largest icon.
///
/// Throws NoPicture, also if the file can't be read: `ferror` tells.
DrawnPicture draw(std::FILE* file, Shape shape);

/// `draw`, as the module exports it. Only the processes that draw pictures load the module, when they start.
using DrawFunction = void(std::FILE* file, Shape shape, DrawnPicture& drawn);
inline constexpr const char* DRAW_FUNCTION = "qv_draw_picture";

}  // namespace qv_core::pictures
