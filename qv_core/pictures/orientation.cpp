/*
 * Finds the orientation in Exif data, and turns pixels by it. `orientation_in` searches the first
 * directory of the TIFF structure through TiffNumbers, where damaged offsets yield 0 instead of an
 * error, and `orientation_of` looks the number up. `apply_orientation` goes through the result in
 * order and fetches the stored pixel for each place.
 */
#include "qv_core/pictures/orientation.hpp"

#include <algorithm>
#include <array>

namespace qv_core::pictures {
namespace {

constexpr std::array<Orientation, 9> BY_NUMBER = {{
    {false, false, false},  // there is no 0
    {false, false, false},
    {false, true, false},
    {false, true, true},
    {false, false, true},
    {true, false, false},
    {true, true, false},
    {true, true, true},
    {true, false, true},
}};

constexpr std::array<std::uint8_t, 6> EXIF = {'E', 'x', 'i', 'f', 0, 0};

/// Reads the numbers of a TIFF structure, in either byte order. A number that lies outside of it is 0.
class TiffNumbers {
 public:
  explicit TiffNumbers(Bytes bytes) : bytes_(bytes), is_big_endian_(!bytes.empty() && bytes.front() == 'M') {}

  // The byte order is guessed from the first byte alone. Read in the wrong order, 42 would be
  // 0x2A00, so this confirms it.
  bool are_valid() const { return at(2, 2) == 42; }

  std::uint32_t at(std::size_t offset, std::size_t length) const {
    std::uint32_t number = 0;
    for (std::size_t i = 0; i < length && offset + length <= bytes_.size(); ++i) {
      // Takes the highest byte first. The little-endian bytes 12 01 are read from the end, as 0x01
      // and then 0x12, which gives 0x0112.
      number = number << 8 | bytes_[offset + (is_big_endian_ ? i : length - 1 - i)];
    }
    return number;
  }

 private:
  Bytes bytes_;
  bool is_big_endian_;
};

}  // namespace

Orientation orientation_of(unsigned number) { return BY_NUMBER.at(number < BY_NUMBER.size() ? number : 0); }

Orientation orientation_in(Bytes exif) {
  constexpr std::uint32_t TAG = 0x0112;
  constexpr std::size_t ENTRY = 12;
  const bool is_named = exif.size() > EXIF.size() && std::ranges::equal(exif.first(EXIF.size()), EXIF);
  const TiffNumbers numbers(is_named ? exif.subspan(EXIF.size()) : exif);
  const std::size_t directory = numbers.at(4, 4);
  const std::size_t entries = numbers.are_valid() ? numbers.at(directory, 2) : 0;
  for (std::size_t i = 0; i < entries; ++i) {
    // A directory is a count of two bytes, followed by the entries. In each, the tag comes first
    // and the value is at byte 8.
    const std::size_t entry = directory + 2 + i * ENTRY;
    if (numbers.at(entry, 2) == TAG) {
      return orientation_of(numbers.at(entry + 8, 2));
    }
  }
  return {};
}

Pixels apply_orientation(Pixels pixels, const Orientation& orientation) {
  const auto [transposed, left_and_right, top_and_bottom] = orientation;
  const std::size_t width = pixels.size.width;
  Pixels result{orientation.apply(pixels.size), {}};
  result.values.reserve(pixels.values.size());
  for (std::size_t row = 0; row < result.size.height; ++row) {
    for (std::size_t column = 0; column < result.size.width; ++column) {
      // Undoes the mirroring before the transposition. With orientation 6, a picture 3 wide and 2
      // high becomes 2 wide and 3 high. Its first pixel has x = 2 - 1 - 0 = 1 and y = 0, and so
      // comes from index 1 * 3 + 0 = 3, the lower left corner.
      const std::size_t x = left_and_right ? result.size.width - 1 - column : column;
      const std::size_t y = top_and_bottom ? result.size.height - 1 - row : row;
      result.values.push_back(transposed ? pixels.values[x * width + y] : pixels.values[y * width + x]);
    }
  }
  return result;
}

}  // namespace qv_core::pictures
