#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "qv_core/pictures/orientation.hpp"
#include "qv_core/pictures/picture.hpp"

namespace qv_core::pictures {

/// Throws NoPicture for one that is empty, or that we don't take the memory for.
void check(Size size);

/// Whether the colours of a transparent pixel are as strong as in an opaque one, or weaker by its opacity.
enum class Alpha : std::uint8_t { STRAIGHT, PREMULTIPLIED };

/// Takes the rows of a picture as they are decoded, and keeps only the small one that they make. A decoder measures,
/// may then decode to a smaller size than the picture's, begins, and adds rows of four bytes a pixel: red, green, blue
/// and opacity.
class Canvas {
 public:
  explicit Canvas(Shape shape) : shape_(shape) {}

  /// Checks the size, and answers how small a decoder may make the picture: its quality would suffer below that.
  Size measure(Size whole);

  void begin(Size decoded, Alpha alpha = Alpha::STRAIGHT);
  void add(const std::uint8_t* row);

  /// For a decoder that has learned of it. It may come at any time.
  void turn(Orientation orientation) { orientation_ = orientation; }

  bool has_rows() const { return rows_taken_ > 0; }

  /// The size of the whole picture, as a person sees it.
  Size size() const { return orientation_.apply(whole_); }

  /// With colours that are STRAIGHT. Rows that never came are transparent.
  Pixels finish() const;

 private:
  using Pixel __attribute__((vector_size(16))) = float;

  /// How one pixel is mixed from several that lie side by side.
  struct Mix {
    std::size_t first = 0;
    std::vector<float> weights;

    std::size_t end() const { return first + weights.size(); }
  };

  /// For each of `count` pixels, from the `length` ones that begin with `first`.
  static std::vector<Mix> mixes(std::size_t first, std::size_t length, std::size_t count);

  Shape shape_;
  Orientation orientation_;
  Size whole_;
  Size small_;
  Alpha alpha_ = Alpha::STRAIGHT;

  std::vector<Mix> columns_;
  std::vector<Mix> rows_;
  std::size_t rows_taken_ = 0;
  std::size_t first_open_row_ = 0;
  std::vector<Pixel> line_;    ///< as it comes
  std::vector<Pixel> narrow_;  ///< and as wide as it will be
  std::vector<Pixel> pixels_;
};

}  // namespace qv_core::pictures
