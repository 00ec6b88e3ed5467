#pragma once

#include <cstdint>
#include <vector>

#include "qv_core/pictures/picture.hpp"

namespace qv_core::pictures {

/// How a stored picture becomes what a person sees: first its sides change places, if they do, and then it is turned
/// over.
struct Orientation {
  bool is_transposed = false;
  bool swaps_left_and_right = false;
  bool swaps_top_and_bottom = false;

  bool operator==(const Orientation&) const = default;

  Size apply(Size size) const { return is_transposed ? Size{size.height, size.width} : size; }
};

/// By its number from 1 to 8, as Exif and TIFF have it. Any other one changes nothing.
Orientation orientation_of(unsigned number);

/// The one that a camera has written down, given a block of Exif data. Some files have that word in front.
Orientation orientation_in(Bytes exif);

/// Pixels in rows without gaps.
struct Pixels {
  Size size;
  std::vector<std::uint32_t> values;
};

Pixels turned(Pixels pixels, const Orientation& orientation);

}  // namespace qv_core::pictures
