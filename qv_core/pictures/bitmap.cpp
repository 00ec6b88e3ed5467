/*
 * Decodes Windows bitmaps and icons into rows of red, green, blue and opacity bytes, which go to a
 * Canvas from the top row down. `Header` reads the size and the colour table or masks, and then
 * turns stored bits into colours. `read_bmp` unpacks run-length data first, so that one loop
 * serves both kinds. `read_ico` picks one picture of the file and hands it to `read_png` or
 * `read_icon_bitmap`.
 */
#include <algorithm>
#include <array>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <cstdio>
#include <memory>
#include <utility>
#include <vector>

#include "qv_core/pictures/decoders.hpp"

/// Windows bitmaps, as files and as icons.
namespace qv_core::pictures {
namespace {

using Colour = std::array<std::uint8_t, 4>;

/// Returns the part of the file from `offset` on. Throws NoPicture if the file ends before. Every offset that a file
/// states goes through here.
Bytes bytes_from(Bytes bytes, std::size_t offset) {
  if (offset > bytes.size()) {
    throw NoPicture("it is cut short");
  }
  return bytes.subspan(offset);
}

Bytes part_of(Bytes bytes, std::size_t offset, std::size_t size) {
  const Bytes rest = bytes_from(bytes, offset);
  // Compares with what is left and doesn't add up the two stated numbers, since a sum could wrap
  // around.
  if (size > rest.size()) {
    throw NoPicture("it is cut short");
  }
  return rest.first(size);
}

/// Returns a number that has its lowest byte first.
std::uint32_t number_at(Bytes bytes, std::size_t offset, std::size_t length = 4) {
  const Bytes part = part_of(bytes, offset, length);
  std::uint32_t number = 0;
  for (std::size_t i = length; i > 0; --i) {
    number = number << 8 | part[i - 1];
  }
  return number;
}

/// The bits of a pixel that hold one of its colours.
class Channel {
 public:
  Channel() = default;
  // The mask 0x7C00 gives a shift of 10 and a maximum of 31. A mask of 0 is handled apart, since
  // countr_zero would return 32, and a shift by that is undefined.
  explicit Channel(std::uint32_t mask)
      : mask_(mask), shift_(mask == 0 ? 0 : std::countr_zero(mask)), max_(mask >> shift_) {}

  explicit operator bool() const { return mask_ != 0; }

  std::uint8_t in(std::uint32_t pixel) const {
    // Stretches the value to the range of 0 to 255: with the mask 0x7C00, the pixel 0x4000 holds
    // 16, and 16 * 255 / 31 = 131. A wide mask needs 64 bits for the product.
    return max_ == 0 ? 0 : static_cast<std::uint8_t>(std::uint64_t{(pixel & mask_) >> shift_} * 255 / max_);
  }

 private:
  std::uint32_t mask_ = 0;
  int shift_ = 0;
  std::uint32_t max_ = 0;
};

enum class Compression : std::uint32_t { NONE = 0, RLE8 = 1, RLE4 = 2, BITFIELDS = 3, ALPHA_BITFIELDS = 6 };

/// The header, which comes before the pixels.
class Header {
 public:
  /// `bytes` begins with the header.
  explicit Header(Bytes bytes) {
    const std::size_t length = number_at(bytes, 0);
    if (length == CORE_HEADER_SIZE) {
      size = {number_at(bytes, 4, 2), number_at(bytes, 6, 2)};
      bits = number_at(bytes, 10, 2);
    } else if (length >= INFO_HEADER_SIZE) {
      const auto height = static_cast<std::int32_t>(number_at(bytes, 8));
      is_top_down = height < 0;
      // Negated in 64 bits, since the lowest 32-bit number has no positive counterpart in 32 bits.
      size = {number_at(bytes, 4), static_cast<std::uint32_t>(height < 0 ? -std::int64_t{height} : height)};
      bits = number_at(bytes, 14, 2);
      compression = static_cast<Compression>(number_at(bytes, 16));
    } else {
      throw NoPicture("it is of an unknown kind");
    }
    const bool has_runs =
        (compression == Compression::RLE8 && bits == 8) || (compression == Compression::RLE4 && bits == 4);
    const bool has_masks =
        (compression == Compression::BITFIELDS || compression == Compression::ALPHA_BITFIELDS) && bits > 8;
    // Also stops numbers that the enum doesn't name, which its fixed underlying type can hold.
    // From here on, runs imply 4 or 8 bits, and masks more than 8.
    if (compression != Compression::NONE && !has_runs && !has_masks) {
      throw NoPicture("it is of an unknown kind");
    }
    end = length;
    if (bits > 8) {
      read_channels(bytes, length);
    } else {
      read_colours(bytes, length == CORE_HEADER_SIZE ? 3 : 4, length == CORE_HEADER_SIZE ? 0 : number_at(bytes, 32));
    }
  }

  // Rows are padded to a multiple of 4 bytes: 3 pixels of 24 bits are 72 bits, (72 + 31) / 32 = 3,
  // so 12 bytes.
  std::size_t row_bytes() const { return (std::size_t{size.width} * bits + 31) / 32 * 4; }

  Colour colour_at(Bytes row, std::size_t column) const {
    if (bits > 8) {
      const std::uint32_t pixel = number_at(row, column * bits / 8, bits / 8);
      return {red.in(pixel), green.in(pixel), blue.in(pixel), alpha ? alpha.in(pixel) : std::uint8_t{255}};
    }
    // The first pixel is in the highest bits of a byte. With 4 bits, column 3 begins at bit 12, so
    // it is the lower half of row[1].
    const std::size_t bit = column * bits;
    return colours.at(row[bit / 8] >> (8 - bits - bit % 8) & ((1U << bits) - 1));
  }

  Size size;
  std::uint32_t bits = 0;  ///< of a pixel
  Compression compression = Compression::NONE;
  bool is_top_down = false;  ///< otherwise the lowest row comes first
  std::size_t end = 0;       ///< where the pixels begin, unless the file says otherwise
  std::array<Colour, 256> colours{};
  Channel red, green, blue, alpha;

 private:
  static constexpr std::size_t CORE_HEADER_SIZE = 12;
  static constexpr std::size_t INFO_HEADER_SIZE = 40;
  static constexpr std::size_t HEADER_SIZE_WITH_ALPHA = 56;

  void read_channels(Bytes bytes, std::size_t length) {
    if (bits != 16 && bits != 24 && bits != 32) {
      throw NoPicture("it is of an unknown kind");
    }
    if (compression != Compression::NONE) {
      red = Channel(number_at(bytes, INFO_HEADER_SIZE));
      green = Channel(number_at(bytes, INFO_HEADER_SIZE + 4));
      blue = Channel(number_at(bytes, INFO_HEADER_SIZE + 8));
      const bool has_alpha = compression == Compression::ALPHA_BITFIELDS || length >= HEADER_SIZE_WITH_ALPHA;
      alpha = Channel(has_alpha ? number_at(bytes, INFO_HEADER_SIZE + 12) : 0);
      // After a 40-byte header, the masks push the end to 52, or to 56 with one for the opacity. A
      // header of 56 bytes or more already contains them, so its own length counts.
      end = std::max(length, INFO_HEADER_SIZE + (compression == Compression::ALPHA_BITFIELDS ? 16 : 12));
    } else if (bits == 16) {
      red = Channel(0x7C00);
      green = Channel(0x03E0);
      blue = Channel(0x001F);
    } else {
      red = Channel(0xFF0000);
      green = Channel(0x00FF00);
      blue = Channel(0x0000FF);
    }
  }

  void read_colours(Bytes bytes, std::size_t entry_size, std::size_t stated_count) {
    if (bits != 1 && bits != 4 && bits != 8) {
      throw NoPicture("it is of an unknown kind");
    }
    const std::size_t max_count = std::size_t{1} << bits;
    // A count of 0 stands for a full table. A larger one is cut, so that 4 bits fill at most 16
    // entries. Entries that aren't stored stay transparent black.
    const std::size_t count = stated_count == 0 ? max_count : std::min(stated_count, max_count);
    for (std::size_t i = 0; i < count; ++i, end += entry_size) {
      const Bytes stored = part_of(bytes, end, 3);
      colours.at(i) = {stored[2], stored[1], stored[0], 255};
    }
  }
};

/// Unpacks runs of equal pixels into rows of one byte per pixel, the lowest row first. Pixels that are skipped have the
/// first colour.
std::vector<std::uint8_t> decode_runs(Bytes runs, const Header& header) {
  const auto [width, height] = header.size;
  const bool has_two_per_byte = header.compression == Compression::RLE4;
  std::vector<std::uint8_t> pixels(std::size_t{width} * height);
  std::size_t x = 0;
  std::size_t y = 0;
  const auto put = [&](std::uint32_t pixel) {
    if (x < width && y < height) {
      pixels[y * width + x] = static_cast<std::uint8_t>(pixel);
    }
    ++x;
  };
  const auto half = [](std::uint32_t pair, std::size_t number) { return number % 2 == 0 ? pair >> 4 : pair & 0xF; };
  // Data that ends early isn't an error here: the rows unpacked so far are kept.
  for (std::size_t offset = 0; y < height && offset + 2 <= runs.size(); offset += 2) {
    const std::size_t count = runs[offset];
    const std::uint32_t value = runs[offset + 1];
    // With RLE4, a count of 3 and the value 0x12 give the pixels 1, 2, 1.
    if (count > 0) {
      for (std::size_t i = 0; i < count; ++i) {
        put(has_two_per_byte ? half(value, i) : value);
      }
    } else if (value == 0) {
      x = 0;
      ++y;
    } else if (value == 1) {
      break;
    } else if (value == 2) {
      const Bytes jump = bytes_from(runs, offset + 2);
      if (jump.size() < 2) {
        break;
      }
      x += jump[0];
      y += jump[1];
      offset += 2;
    } else {  // `value` single pixels, padded to an even number of bytes
      const std::size_t size = has_two_per_byte ? (value + 1) / 2 : value;
      const Bytes single = bytes_from(runs, offset + 2);
      for (std::size_t i = 0; i < value && (has_two_per_byte ? i / 2 : i) < single.size(); ++i) {
        put(has_two_per_byte ? half(single[i / 2], i) : single[i]);
      }
      // With RLE4, 5 single pixels take 3 bytes and one of padding, so 4 are skipped here and 2
      // more by the loop.
      offset += size + size % 2;
    }
  }
  return pixels;
}

}  // namespace

void read_bmp(std::FILE* stream, Canvas& canvas) {
  const std::vector<std::uint8_t> file = contents_of(stream);
  constexpr std::size_t FILE_HEADER = 14;
  Header header(bytes_from(file, FILE_HEADER));
  // Checks the size, so it must come before `decode_runs` reserves a byte per pixel, and before
  // `line.front()`, which needs a width above 0.
  canvas.measure(header.size);
  // The stated offset is overruled if it points into the headers or the colour table.
  Bytes pixels = bytes_from(file, std::max<std::size_t>(number_at(file, 10), FILE_HEADER + header.end));
  std::vector<std::uint8_t> plain;
  if (header.compression != Compression::NONE && header.bits <= 8) {
    plain = decode_runs(pixels, header);
    pixels = plain;
    // Unpacked rows have one byte per pixel and no padding, so `colour_at` must read 8 bits even
    // after RLE4, and a row is as long as the width.
    header.bits = 8;
  }
  const auto [width, height] = header.size;
  const std::size_t row_bytes = plain.empty() ? header.row_bytes() : width;

  canvas.begin(header.size);
  std::vector<Colour> line(width);
  for (std::size_t y = 0; y < height; ++y) {
    const Bytes row = part_of(pixels, (header.is_top_down ? y : height - 1 - y) * row_bytes, row_bytes);
    for (std::size_t x = 0; x < width; ++x) {
      line[x] = header.colour_at(row, x);
    }
    canvas.add(line.front().data());
  }
}

namespace {

/// Reads an icon's bitmap. A mask with one bit per pixel follows its pixels: where it is set, the icon is transparent.
/// Newer icons also store the opacity in the pixels, which then counts instead.
void read_icon_bitmap(Bytes bytes, Canvas& canvas) {
  Header header(bytes);
  // An icon's header counts the rows of the mask too: 64 for an icon 32 pixels high.
  header.size.height /= 2;
  canvas.measure(header.size);
  const auto [width, height] = header.size;
  const std::size_t row_bytes = header.row_bytes();
  const std::size_t mask_row_bytes = (std::size_t{width} + 31) / 32 * 4;
  const Bytes pixels = part_of(bytes, header.end, row_bytes * height);
  const Bytes mask = bytes_from(bytes, header.end + row_bytes * height);

  bool has_alpha = false;
  // Looks at the fourth byte of each pixel. If all are 0, the pixels store no opacity, and the
  // mask decides.
  for (std::size_t i = 3; header.bits == 32 && i < pixels.size() && !has_alpha; i += 4) {
    has_alpha = pixels[i] != 0;
  }
  if (has_alpha) {
    header.alpha = Channel(0xFF000000);
  }
  canvas.begin(header.size);
  std::vector<Colour> line(width);
  for (std::size_t y = height; y-- > 0;) {
    const Bytes row = pixels.subspan(y * row_bytes, row_bytes);
    for (std::size_t x = 0; x < width; ++x) {
      const std::size_t bits = y * mask_row_bytes + x / 8;
      // Where the mask is cut short, the pixels count as not masked.
      const bool is_masked = !has_alpha && bits < mask.size() && (mask[bits] >> (7 - x % 8) & 1) != 0;
      line[x] = is_masked ? Colour{} : header.colour_at(row, x);
    }
    canvas.add(line.front().data());
  }
}

}  // namespace

void read_ico(std::FILE* stream, Canvas& canvas) {
  const std::vector<std::uint8_t> file = contents_of(stream);
  constexpr std::size_t HEADER = 6;
  constexpr std::size_t ENTRY = 16;
  const auto side_at = [&](std::size_t offset) {
    // 0 gives 255 % 256 + 1 = 256, and 16 gives 271 % 256 + 1 = 16.
    return (number_at(file, offset, 1) + 255) % 256 + 1;  // 0 stands for 256
  };
  Bytes largest;
  std::pair<std::uint32_t, std::uint32_t> best;
  for (std::size_t i = 0; i < number_at(file, 4, 2); ++i) {
    const std::size_t entry = HEADER + i * ENTRY;
    // Pairs compare by area first and by bits per pixel second, and of equal entries the earlier
    // one stays. An area is at least 1, so the first entry beats the empty start.
    const std::pair size(side_at(entry) * side_at(entry + 1), number_at(file, entry + 6, 2));
    if (size > best) {
      best = size;
      largest = part_of(file, number_at(file, entry + 12), number_at(file, entry + 8));
    }
  }
  // A PNG begins with 0x89 and "P", while a bitmap begins with the length of its header, such as
  // 40, whose second byte is 0. Without entries, `largest` is empty, and `Header` throws
  // NoPicture.
  if (largest.size() > 4 && largest[1] == 'P') {
    const std::unique_ptr<std::FILE, int (*)(std::FILE*)> inner(
        fmemopen(const_cast<std::uint8_t*>(largest.data()), largest.size(), "rb"), std::fclose);  // for reading
    read_png(inner.get(), canvas);
  } else {
    read_icon_bitmap(largest, canvas);
  }
}

}  // namespace qv_core::pictures
