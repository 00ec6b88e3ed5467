#include <avif/avif.h>

#include <algorithm>
#include <memory>
#include <vector>

#include "qv_core/pictures/decoders.hpp"

namespace qv_core::pictures {
namespace {

/// How many pixels are converted from YUV to RGB at once. A small picture is converted in one piece, since the library
/// smooths chroma only within a piece.
constexpr std::size_t MAX_PIXELS_PER_PIECE = 1 << 20;

void require(avifResult result) { pictures::require(result == AVIF_RESULT_OK); }

/// This field has another name in Debian 12 than in Debian 13.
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

using Decoder = std::unique_ptr<avifDecoder, decltype(&avifDecoderDestroy)>;

/// Parses everything but the picture itself.
Decoder open(const std::vector<std::uint8_t>& contents, avifCodecChoice codec) {
  Decoder decoder(avifDecoderCreate(), avifDecoderDestroy);
  if (!decoder) {
    throw std::bad_alloc();
  }
  decoder->codecChoice = codec;
  decoder->ignoreExif = AVIF_TRUE;  // the container itself says how the picture is turned
  decoder->ignoreXMP = AVIF_TRUE;
  decoder->strictFlags = AVIF_STRICT_DISABLED;
  decoder->imageSizeLimit = MAX_PIXELS;
  require(avifDecoderSetIOMemory(decoder.get(), contents.data(), contents.size()));
  require(avifDecoderParse(decoder.get()));
  return decoder;
}

void add_rows(const avifImage& image, Canvas& canvas) {
  // Two rows often share their chroma, and must be in the same piece then.
  const auto step =
      static_cast<std::uint32_t>(std::max<std::size_t>(MAX_PIXELS_PER_PIECE / image.width, 2) & ~std::size_t{1});
  std::vector<std::uint8_t> rows(std::size_t{4} * image.width * std::min(step, image.height));
  const std::unique_ptr<avifImage, decltype(&avifImageDestroy)> piece(avifImageCreateEmpty(), avifImageDestroy);
  canvas.begin({image.width, image.height}, Alpha::PREMULTIPLIED);
  for (std::uint32_t top = 0; top < image.height; top += step) {
    const avifCropRect part{0, top, image.width, std::min(step, image.height - top)};
    require(avifImageSetViewRect(piece.get(), &image, &part));
    avifRGBImage colours;
    avifRGBImageSetDefaults(&colours, piece.get());
    colours.depth = 8;
    colours.alphaPremultiplied = AVIF_TRUE;
    colours.pixels = rows.data();
    colours.rowBytes = 4 * image.width;
    require(avifImageYUVToRGB(piece.get(), &colours));
    for (std::size_t row = 0; row < part.height; ++row) {
      canvas.add(rows.data() + row * colours.rowBytes);
    }
  }
}

}  // namespace

void read_avif(std::FILE* file, Canvas& canvas) {
  const std::vector<std::uint8_t> contents = contents_of(file);
  Decoder decoder = open(contents, AVIF_CODEC_CHOICE_AUTO);
  canvas.measure({decoder->image->width, decoder->image->height});
  canvas.set_orientation(orientation_of(*decoder->image));
  if (avifDecoderNextImage(decoder.get()) != AVIF_RESULT_OK) {
    decoder = open(contents, AVIF_CODEC_CHOICE_AOM);  // slower, but it decodes some large pictures that others refuse
    require(avifDecoderNextImage(decoder.get()));
  }
  add_rows(*decoder->image, canvas);
}

}  // namespace qv_core::pictures
