#pragma once

#include <cstdint>
#include <cstdio>
#include <span>
#include <stdexcept>
#include <string>

/// Makes a small picture of a large one. This is where a stranger's files are taken apart, so it runs in a process of
/// its own (`thumbs/drawing_pool.hpp`), and is a module that no other process loads.
namespace qv_core::pictures {

using Bytes = std::span<const std::uint8_t>;

struct Size {
  std::uint32_t width = 0;
  std::uint32_t height = 0;

  bool operator==(const Size&) const = default;
};

enum class Shape : std::uint8_t {
  THUMBNAIL,  ///< the whole picture, and never larger than that
  COVER,      ///< the square in its middle, and always of full size
};

inline constexpr std::uint32_t SIDE = 512;                 ///< the longer side of what is made
inline constexpr std::uint32_t LARGEST_ICON = 48;          ///< the longest side that is encoded without loss
inline constexpr float QUALITY = 80;                       ///< of the encoding of all that is larger
inline constexpr std::uint64_t MOST_PIXELS = 200'000'000;  ///< of a picture: the largest that telephones take

struct Drawn {
  std::string webp;
  Size size;  ///< of the whole picture, as a person sees it
};

/// This is no picture, or none that we take.
class NoPicture : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
};

/// What the file is, its content alone says: JPEG, PNG, GIF, WebP, BMP, TIFF, ICO or AVIF. One that is damaged or cut
/// short is shown as far as it goes. Of several pictures in it the first counts, or the largest icon.
///
/// Throws NoPicture, also when the file can't be read: `ferror` tells.
Drawn draw(std::FILE* file, Shape shape);

/// `draw`, as the library exports it: a process that draws pictures loads the library when it starts, and nobody else
/// does.
using DrawFunction = void(std::FILE* file, Shape shape, Drawn& drawn);
inline constexpr const char* DRAW_FUNCTION = "qv_draw_picture";

}  // namespace qv_core::pictures
