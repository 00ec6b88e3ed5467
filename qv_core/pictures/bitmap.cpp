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

/// Returns the part of the file from `place` on. Throws NoPicture if the file ends before. Every offset that a file
/// states goes through here.
Bytes from(Bytes bytes, std::size_t place) {
  if (place > bytes.size()) {
    throw NoPicture("it is cut short");
  }
  return bytes.subspan(place);
}

Bytes part_of(Bytes bytes, std::size_t place, std::size_t size) {
  const Bytes rest = from(bytes, place);
  if (size > rest.size()) {
    throw NoPicture("it is cut short");
  }
  return rest.first(size);
}

/// Returns a number that has its lowest byte first.
std::uint32_t number_at(Bytes bytes, std::size_t place, std::size_t length = 4) {
  const Bytes part = part_of(bytes, place, length);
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
  explicit Channel(std::uint32_t mask)
      : mask_(mask), shift_(mask == 0 ? 0 : std::countr_zero(mask)), most_(mask >> shift_) {}

  explicit operator bool() const { return mask_ != 0; }

  std::uint8_t in(std::uint32_t pixel) const {
    return most_ == 0 ? 0 : static_cast<std::uint8_t>(std::uint64_t{(pixel & mask_) >> shift_} * 255 / most_);
  }

 private:
  std::uint32_t mask_ = 0;
  int shift_ = 0;
  std::uint32_t most_ = 0;
};

enum class Packing : std::uint32_t { NONE = 0, RUNS_OF_8 = 1, RUNS_OF_4 = 2, MASKS = 3, MASKS_WITH_ALPHA = 6 };

/// The header, which comes before the pixels.
class Header {
 public:
  /// `bytes` begins with the header.
  explicit Header(Bytes bytes) {
    const std::size_t length = number_at(bytes, 0);
    if (length == OLDEST) {
      size = {number_at(bytes, 4, 2), number_at(bytes, 6, 2)};
      bits = number_at(bytes, 10, 2);
    } else if (length >= INFO_HEADER_SIZE) {
      const auto height = static_cast<std::int32_t>(number_at(bytes, 8));
      is_upright = height < 0;
      size = {number_at(bytes, 4), static_cast<std::uint32_t>(height < 0 ? -std::int64_t{height} : height)};
      bits = number_at(bytes, 14, 2);
      packing = static_cast<Packing>(number_at(bytes, 16));
    } else {
      throw NoPicture("it is of an unknown kind");
    }
    const bool has_runs = (packing == Packing::RUNS_OF_8 && bits == 8) || (packing == Packing::RUNS_OF_4 && bits == 4);
    const bool has_masks = (packing == Packing::MASKS || packing == Packing::MASKS_WITH_ALPHA) && bits > 8;
    if (packing != Packing::NONE && !has_runs && !has_masks) {
      throw NoPicture("it is of an unknown kind");
    }
    end = length;
    if (bits > 8) {
      read_channels(bytes, length);
    } else {
      read_colours(bytes, length == OLDEST ? 3 : 4, length == OLDEST ? 0 : number_at(bytes, 32));
    }
  }

  std::size_t row_bytes() const { return (std::size_t{size.width} * bits + 31) / 32 * 4; }

  Colour colour_at(Bytes row, std::size_t column) const {
    if (bits > 8) {
      const std::uint32_t pixel = number_at(row, column * bits / 8, bits / 8);
      return {red.in(pixel), green.in(pixel), blue.in(pixel), alpha ? alpha.in(pixel) : std::uint8_t{255}};
    }
    const std::size_t bit = column * bits;
    return colours.at(row[bit / 8] >> (8 - bits - bit % 8) & ((1U << bits) - 1));
  }

  Size size;
  std::uint32_t bits = 0;  ///< of a pixel
  Packing packing = Packing::NONE;
  bool is_upright = false;  ///< otherwise the lowest row comes first
  std::size_t end = 0;      ///< where the pixels begin, unless the file says otherwise
  std::array<Colour, 256> colours{};
  Channel red, green, blue, alpha;

 private:
  static constexpr std::size_t OLDEST = 12;
  static constexpr std::size_t INFO_HEADER_SIZE = 40;
  static constexpr std::size_t WITH_ALPHA = 56;

  void read_channels(Bytes bytes, std::size_t length) {
    if (bits != 16 && bits != 24 && bits != 32) {
      throw NoPicture("it is of an unknown kind");
    }
    if (packing != Packing::NONE) {
      red = Channel(number_at(bytes, INFO_HEADER_SIZE));
      green = Channel(number_at(bytes, INFO_HEADER_SIZE + 4));
      blue = Channel(number_at(bytes, INFO_HEADER_SIZE + 8));
      const bool has_alpha = packing == Packing::MASKS_WITH_ALPHA || length >= WITH_ALPHA;
      alpha = Channel(has_alpha ? number_at(bytes, INFO_HEADER_SIZE + 12) : 0);
      end = std::max(length, INFO_HEADER_SIZE + (packing == Packing::MASKS_WITH_ALPHA ? 16 : 12));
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

  void read_colours(Bytes bytes, std::size_t entry, std::size_t stated) {
    if (bits != 1 && bits != 4 && bits != 8) {
      throw NoPicture("it is of an unknown kind");
    }
    const std::size_t most = std::size_t{1} << bits;
    const std::size_t count = stated == 0 ? most : std::min(stated, most);
    for (std::size_t i = 0; i < count; ++i, end += entry) {
      const Bytes stored = part_of(bytes, end, 3);
      colours.at(i) = {stored[2], stored[1], stored[0], 255};
    }
  }
};

/// Unpacks runs of equal pixels into rows of one byte per pixel, the lowest row first. Pixels that are skipped have the
/// first colour.
std::vector<std::uint8_t> unpacked(Bytes runs, const Header& header) {
  const auto [width, height] = header.size;
  const bool are_halves = header.packing == Packing::RUNS_OF_4;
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
  for (std::size_t place = 0; y < height && place + 2 <= runs.size(); place += 2) {
    const std::size_t count = runs[place];
    const std::uint32_t value = runs[place + 1];
    if (count > 0) {
      for (std::size_t i = 0; i < count; ++i) {
        put(are_halves ? half(value, i) : value);
      }
    } else if (value == 0) {
      x = 0;
      ++y;
    } else if (value == 1) {
      break;
    } else if (value == 2) {
      const Bytes jump = from(runs, place + 2);
      if (jump.size() < 2) {
        break;
      }
      x += jump[0];
      y += jump[1];
      place += 2;
    } else {  // `value` single pixels, padded to an even number of bytes
      const std::size_t size = are_halves ? (value + 1) / 2 : value;
      const Bytes single = from(runs, place + 2);
      for (std::size_t i = 0; i < value && (are_halves ? i / 2 : i) < single.size(); ++i) {
        put(are_halves ? half(single[i / 2], i) : single[i]);
      }
      place += size + size % 2;
    }
  }
  return pixels;
}

}  // namespace

void read_bmp(std::FILE* stream, Canvas& canvas) {
  const std::vector<std::uint8_t> file = contents_of(stream);
  constexpr std::size_t FILE_HEADER = 14;
  Header header(from(file, FILE_HEADER));
  canvas.measure(header.size);
  Bytes pixels = from(file, std::max<std::size_t>(number_at(file, 10), FILE_HEADER + header.end));
  std::vector<std::uint8_t> plain;
  if (header.packing != Packing::NONE && header.bits <= 8) {
    plain = unpacked(pixels, header);
    pixels = plain;
    header.bits = 8;
  }
  const auto [width, height] = header.size;
  const std::size_t row_bytes = plain.empty() ? header.row_bytes() : width;

  canvas.begin(header.size);
  std::vector<Colour> line(width);
  for (std::size_t y = 0; y < height; ++y) {
    const Bytes row = part_of(pixels, (header.is_upright ? y : height - 1 - y) * row_bytes, row_bytes);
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
  header.size.height /= 2;
  canvas.measure(header.size);
  const auto [width, height] = header.size;
  const std::size_t row_bytes = header.row_bytes();
  const std::size_t mask_row_bytes = (std::size_t{width} + 31) / 32 * 4;
  const Bytes pixels = part_of(bytes, header.end, row_bytes * height);
  const Bytes mask = from(bytes, header.end + row_bytes * height);

  bool has_alpha = false;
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
  const auto side = [&](std::size_t place) { return (number_at(file, place, 1) + 255) % 256 + 1; };  // 0 stands for 256
  Bytes largest;
  std::pair<std::uint32_t, std::uint32_t> best;
  for (std::size_t i = 0; i < number_at(file, 4, 2); ++i) {
    const std::size_t entry = HEADER + i * ENTRY;
    const std::pair size(side(entry) * side(entry + 1), number_at(file, entry + 6, 2));
    if (size > best) {
      best = size;
      largest = part_of(file, number_at(file, entry + 12), number_at(file, entry + 8));
    }
  }
  if (largest.size() > 4 && largest[1] == 'P') {
    const std::unique_ptr<std::FILE, int (*)(std::FILE*)> inner(
        fmemopen(const_cast<std::uint8_t*>(largest.data()), largest.size(), "rb"), std::fclose);  // for reading
    read_png(inner.get(), canvas);
  } else {
    read_icon_bitmap(largest, canvas);
  }
}

}  // namespace qv_core::pictures
