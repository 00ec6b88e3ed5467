#include <avif/avif.h>

#include <algorithm>
#include <memory>
#include <vector>

#include "qv_core/pictures/decoders.hpp"

namespace qv_core::pictures {
namespace {

/// Pixels that are turned from brightness and tint into colours at once. A small picture is done in one piece, since
/// tints are smoothed within each.
constexpr std::size_t PIECE = 1 << 20;

void require(avifResult result) { pictures::require(result == AVIF_RESULT_OK); }

/// Debian 12 and 13 have the library with different names for this.
bool swaps_left_and_right(const auto& mirror) {
  if constexpr (requires { mirror.axis; }) {
    return mirror.axis == 1;
  } else {
    return mirror.mode == 1;
  }
}

Orientation orientation_of(const avifImage& image) {
  constexpr unsigned QUARTER_TURNS[] = {1, 8, 3, 6};  // to the left
  Orientation found;
  if ((image.transformFlags & AVIF_TRANSFORM_IROT) != 0) {
    found = pictures::orientation_of(QUARTER_TURNS[image.irot.angle % 4]);
  }
  if ((image.transformFlags & AVIF_TRANSFORM_IMIR) != 0) {
    bool& swaps = swaps_left_and_right(image.imir) ? found.swaps_left_and_right : found.swaps_top_and_bottom;
    swaps = !swaps;
  }
  return found;
}

}  // namespace

void read_avif(std::FILE* file, Canvas& canvas) {
  const std::vector<std::uint8_t> contents = contents_of(file);
  const std::unique_ptr<avifDecoder, decltype(&avifDecoderDestroy)> decoder(avifDecoderCreate(), avifDecoderDestroy);
  if (!decoder) {
    throw std::bad_alloc();
  }
  decoder->ignoreExif = AVIF_TRUE;  // the container itself says how the picture is turned
  decoder->ignoreXMP = AVIF_TRUE;
  decoder->strictFlags = AVIF_STRICT_DISABLED;
  decoder->imageSizeLimit = MOST_PIXELS;
  require(avifDecoderSetIOMemory(decoder.get(), contents.data(), contents.size()));
  require(avifDecoderParse(decoder.get()));
  const avifImage& image = *decoder->image;
  const Size size{image.width, image.height};
  canvas.measure(size);
  canvas.turn(orientation_of(image));
  require(avifDecoderNextImage(decoder.get()));

  // Tints are often shared by two rows, which must come in one piece.
  const auto step = static_cast<std::uint32_t>(std::max<std::size_t>(PIECE / size.width, 2) & ~std::size_t{1});
  std::vector<std::uint8_t> rows(std::size_t{4} * size.width * std::min(step, size.height));
  const std::unique_ptr<avifImage, decltype(&avifImageDestroy)> piece(avifImageCreateEmpty(), avifImageDestroy);
  canvas.begin(size, Alpha::PREMULTIPLIED);
  for (std::uint32_t top = 0; top < size.height; top += step) {
    const avifCropRect part{0, top, size.width, std::min(step, size.height - top)};
    require(avifImageSetViewRect(piece.get(), &image, &part));
    avifRGBImage colours;
    avifRGBImageSetDefaults(&colours, piece.get());
    colours.depth = 8;
    colours.alphaPremultiplied = AVIF_TRUE;
    colours.pixels = rows.data();
    colours.rowBytes = 4 * size.width;
    require(avifImageYUVToRGB(piece.get(), &colours));
    for (std::size_t row = 0; row < part.height; ++row) {
      canvas.add(rows.data() + row * colours.rowBytes);
    }
  }
}

}  // namespace qv_core::pictures
