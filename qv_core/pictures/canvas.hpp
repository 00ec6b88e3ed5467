#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "qv_core/pictures/orientation.hpp"
#include "qv_core/pictures/picture.hpp"

namespace qv_core::pictures {

/// Throws NoPicture if the size is empty, or has more than `MAX_PIXELS`.
void check(Size size);

/// Whether the colours of a transparent pixel are stored in full, or multiplied by its opacity.
enum class Alpha : std::uint8_t { STRAIGHT, PREMULTIPLIED };

/// Scales a picture down while it is decoded, so that only the small one is kept. A decoder calls `measure`, may then
/// decode to a smaller size than the picture's, calls `begin`, and adds the rows. These have four bytes per pixel: red,
/// green, blue and opacity.
class Canvas {
 public:
  explicit Canvas(Shape shape) : shape_(shape) {}

  /// Checks the size of the whole picture. Returns how small a decoder may make it: below that, the quality would
  /// suffer.
  Size measure(Size whole);

  void begin(Size decoded, Alpha alpha = Alpha::STRAIGHT);
  void add(const std::uint8_t* row);

  /// Sets how the result is turned. A decoder may call this at any time.
  void set_orientation(Orientation orientation) { orientation_ = orientation; }

  bool has_rows() const { return rows_taken_ > 0; }

  /// The size of the whole picture, as a person sees it.
  Size size() const { return orientation_.apply(full_size_); }

  /// Returns the small picture, with STRAIGHT colours. Missing rows are transparent.
  Pixels finish() const;

 private:
  using Pixel __attribute__((vector_size(16))) = float;

  /// How one pixel is mixed from several adjacent ones.
  struct PixelWeights {
    std::size_t first = 0;
    std::vector<float> weights;

    std::size_t end() const { return first + weights.size(); }
  };

  /// Returns how each of `count` pixels is mixed from the `length` ones that begin with `first`.
  static std::vector<PixelWeights> weights_for(std::size_t first, std::size_t length, std::size_t count);

  Shape shape_;
  Orientation orientation_;
  Size full_size_;
  Size scaled_size_;
  Alpha alpha_ = Alpha::STRAIGHT;

  std::vector<PixelWeights> columns_;
  std::vector<PixelWeights> rows_;
  std::size_t rows_taken_ = 0;
  std::size_t first_open_row_ = 0;
  std::vector<Pixel> line_;         ///< the latest row
  std::vector<Pixel> scaled_line_;  ///< the latest row, scaled to the final width
  std::vector<Pixel> pixels_;
};

}  // namespace qv_core::pictures
