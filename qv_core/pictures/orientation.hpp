#pragma once

#include <cstdint>
#include <vector>

#include "qv_core/pictures/picture.hpp"

namespace qv_core::pictures {

/// How a stored picture becomes what a person sees: it is transposed first, if at all, and then mirrored.
struct Orientation {
  bool is_transposed = false;
  bool swaps_left_and_right = false;
  bool swaps_top_and_bottom = false;

  bool operator==(const Orientation&) const = default;

  Size apply(Size size) const { return is_transposed ? Size{size.height, size.width} : size; }
};

/// Returns the orientation with that number, 1 to 8, in Exif and TIFF. Any other number changes nothing.
Orientation orientation_of(unsigned number);

/// Returns the orientation that a camera has recorded in a block of Exif data. The block may begin with the word
/// "Exif".
Orientation orientation_in(Bytes exif);

/// Pixels in rows without gaps.
struct Pixels {
  Size size;
  std::vector<std::uint32_t> values;
};

Pixels apply_orientation(Pixels pixels, const Orientation& orientation);

}  // namespace qv_core::pictures
