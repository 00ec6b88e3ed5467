/*
 * Draws the first image of a GIF on a canvas of the size of the file's screen. `read_gif` opens
 * the stream and has the canvas check the screen's size. FirstImage then reads on to the image,
 * resolves its colours and keeps its colour numbers in memory, because interlaced rows come out of
 * order. At last `put_row` yields the rows from top to bottom, over a transparent line. The
 * library reads the stream in sequence, so the order of its calls is fixed.
 */
#include <gif_lib.h>

#include <algorithm>
#include <array>
#include <memory>
#include <vector>

#include "qv_core/pictures/decoders.hpp"

namespace qv_core::pictures {
namespace {

struct GifCloser {
  void operator()(GifFileType* file) const { DGifCloseFile(file, nullptr); }
};
using Decoder = std::unique_ptr<GifFileType, GifCloser>;

// `UserData` is the stream that `DGifOpen` was given. A short count tells the library that the
// file has ended.
int read(GifFileType* file, GifByteType* buffer, int size) {
  return static_cast<int>(
      std::fread(buffer, 1, static_cast<std::size_t>(size), static_cast<std::FILE*>(file->UserData)));
}

/// Reads on to the first picture. Returns which of its colours is transparent, or `NO_TRANSPARENT_COLOR`.
int find_picture(GifFileType& file) {
  int transparent = NO_TRANSPARENT_COLOR;
  for (GifRecordType kind = UNDEFINED_RECORD_TYPE; kind != IMAGE_DESC_RECORD_TYPE;) {
    // A file that ends before it has an image counts as damaged. This also ends the loop.
    require(DGifGetRecordType(&file, &kind) == GIF_OK && kind != TERMINATE_RECORD_TYPE);
    if (kind != EXTENSION_RECORD_TYPE) {
      continue;
    }
    int code = 0;
    GifByteType* block = nullptr;
    require(DGifGetExtension(&file, &code, &block) == GIF_OK);
    while (block != nullptr) {
      GraphicsControlBlock control;
      // The first byte of a block is its length, and the data follows. If several such blocks
      // precede the image, the last one counts.
      if (code == GRAPHICS_EXT_FUNC_CODE && DGifExtensionToGCB(block[0], block + 1, &control) == GIF_OK) {
        transparent = control.TransparentColor;
      }
      require(DGifGetExtensionNext(&file, &block) == GIF_OK);
    }
  }
  require(DGifGetImageDesc(&file) == GIF_OK);
  return transparent;
}

using Colour = std::array<std::uint8_t, 4>;

std::array<Colour, 256> colours_of(const GifFileType& file, int transparent) {
  std::array<Colour, 256> colours{};
  // An image's own colours take precedence over those of the screen.
  const ColorMapObject* const map = file.Image.ColorMap != nullptr ? file.Image.ColorMap : file.SColorMap;
  require(map != nullptr);
  for (int i = 0; i < std::min(map->ColorCount, 256); ++i) {
    const auto& [red, green, blue] = map->Colors[i];
    // A transparent pixel is zero in all four bytes. If there is no transparent colour,
    // `transparent` is negative and equals no index.
    colours.at(static_cast<std::size_t>(i)) = i == transparent ? Colour{} : Colour{red, green, blue, 255};
  }
  return colours;
}

/// Returns the numbers of the rows, in the order in which the file has them.
std::vector<std::size_t> row_order(std::size_t height, bool is_interlaced) {
  struct Pass {
    std::size_t first;
    std::size_t step;
  };
  constexpr Pass INTERLACED[] = {{0, 8}, {4, 8}, {2, 4}, {1, 2}};
  constexpr Pass PLAIN[] = {{0, 1}};
  std::vector<std::size_t> order;
  // Ten interlaced rows come as 0, 8, then 4, then 2, 6, then 1, 3, 5, 7, 9.
  for (const auto& [first, step] : is_interlaced ? std::span<const Pass>(INTERLACED) : std::span<const Pass>(PLAIN)) {
    for (std::size_t row = first; row < height; row += step) {
      order.push_back(row);
    }
  }
  return order;
}

/// The first picture. It may cover only a part of the file's screen, and extend beyond its edge.
class FirstImage {
 public:
  explicit FirstImage(GifFileType& file)
      : colours_(colours_of(file, find_picture(file))),
        left_(static_cast<std::size_t>(file.Image.Left)),
        top_(static_cast<std::size_t>(file.Image.Top)),
        width_(static_cast<std::size_t>(file.Image.Width)) {
    const auto height = static_cast<std::size_t>(file.Image.Height);
    // The image has a size of its own, apart from the screen's, so it is checked before memory is
    // allocated for it.
    check({static_cast<std::uint32_t>(width_), static_cast<std::uint32_t>(height)});
    pixels_.resize(width_ * height);
    for (const std::size_t row : row_order(height, file.Image.Interlace)) {
      if (DGifGetLine(&file, pixels_.data() + row * width_, file.Image.Width) != GIF_OK) {
        // Row 0 comes first in either order. If it fails, there is nothing to draw; if a later one
        // does, the rows not reached keep colour number 0.
        require(row > 0);
        break;
      }
    }
  }

  void put_row(std::size_t row, std::span<Colour> line) const {
    // With `top_` 2, a width of 3 and 12 pixels, row 6 is the first one below the image: (6 - 2) *
    // 3 = 12.
    if (row < top_ || (row - top_) * width_ >= pixels_.size()) {
      return;
    }
    const GifPixelType* const pixels = pixels_.data() + (row - top_) * width_;
    for (std::size_t x = left_; x < std::min(left_ + width_, line.size()); ++x) {
      line[x] = colours_[pixels[x - left_]];
    }
  }

 private:
  // Must stay ahead of the next three members: its initialiser calls `find_picture`, which reads
  // the position and size that they copy.
  std::array<Colour, 256> colours_;
  std::size_t left_;
  std::size_t top_;
  std::size_t width_;
  std::vector<GifPixelType> pixels_;
};

}  // namespace

void read_gif(std::FILE* stream, Canvas& canvas) {
  int error = 0;
  const Decoder file(DGifOpen(stream, read, &error));
  require(file != nullptr);
  const Size size{static_cast<std::uint32_t>(file->SWidth), static_cast<std::uint32_t>(file->SHeight)};
  canvas.measure(size);
  const FirstImage image(*file);
  canvas.begin(size);
  std::vector<Colour> line(size.width);
  for (std::size_t row = 0; row < size.height; ++row) {
    // `put_row` leaves pixels outside of the image alone, so those of the previous row would
    // remain.
    std::ranges::fill(line, Colour{});
    image.put_row(row, line);
    canvas.add(line.front().data());
  }
}

}  // namespace qv_core::pictures
