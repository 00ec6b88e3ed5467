/*
 * Reads a whole WebP file into memory, asks the demuxer for its dimensions and flags, and hands
 * the canvas premultiplied RGBA rows. An animation gives its first frame at full size, while the
 * decoder itself may scale a still picture down. The canvas has to be measured first, since that
 * yields the minimum size for the scaling, and both readers take the full size from the canvas
 * afterwards.
 */
#include <webp/decode.h>
#include <webp/demux.h>

#include <algorithm>
#include <cmath>
#include <memory>

#include "qv_core/pictures/decoders.hpp"

namespace qv_core::pictures {
namespace {

/// Returns the smallest size with the proportions of `whole` that isn't below `min_size`, and isn't larger than
/// `whole`.
Size scaled_size(Size whole, Size min_size) {
  // The larger share wins, so that neither side falls short: 4000x2000 with a minimum of 500x500
  // gives 0.125 and 0.25, and so 1000x500.
  const double share =
      std::max(static_cast<double>(min_size.width) / whole.width, static_cast<double>(min_size.height) / whole.height);
  const auto side = [&](std::uint32_t full) { return static_cast<std::uint32_t>(std::ceil(full * share)); };
  return share < 1 ? Size{side(whole.width), side(whole.height)} : whole;
}

void add_rows(Canvas& canvas, Size size, const std::uint8_t* rows) {
  canvas.begin(size, Alpha::PREMULTIPLIED);
  for (std::size_t row = 0; row < size.height; ++row) {
    canvas.add(rows + row * size.width * 4);
  }
}

void read_still(const WebPData& file, Canvas& canvas, Size min_size) {
  WebPDecoderConfig config;
  require(WebPInitDecoderConfig(&config) != 0);
  const Size decoded = scaled_size(canvas.size(), min_size);
  config.options.use_scaling = decoded != canvas.size() ? 1 : 0;
  config.options.scaled_width = static_cast<int>(decoded.width);
  config.options.scaled_height = static_cast<int>(decoded.height);
  // Premultiplied, in four bytes per pixel, as `add_rows` announces it and steps through it.
  config.output.colorspace = MODE_rgbA;
  const VP8StatusCode status = WebPDecode(file.bytes, file.size, &config);
  // Takes ownership before the status is checked, so that a failed decoding frees its buffer too.
  const std::unique_ptr<WebPDecBuffer, decltype(&WebPFreeDecBuffer)> output(&config.output, WebPFreeDecBuffer);
  require(status == VP8_STATUS_OK);
  add_rows(canvas, decoded, config.output.u.RGBA.rgba);
}

void read_first_frame(const WebPData& file, Canvas& canvas) {
  WebPAnimDecoderOptions options;
  require(WebPAnimDecoderOptionsInit(&options) != 0);
  options.color_mode = MODE_rgbA;
  const std::unique_ptr<WebPAnimDecoder, decltype(&WebPAnimDecoderDelete)> decoder(WebPAnimDecoderNew(&file, &options),
                                                                                   WebPAnimDecoderDelete);
  std::uint8_t* rows = nullptr;
  int time = 0;
  require(decoder != nullptr && WebPAnimDecoderGetNext(decoder.get(), &rows, &time) != 0);
  // The decoder owns these rows, so they are handed on while it still lives.
  add_rows(canvas, canvas.size(), rows);
}

}  // namespace

/// Ignores the orientation in the file's Exif data, as browsers do for this format. Otherwise the thumbnail would lie
/// on its side, next to the picture that a browser shows.
void read_webp(std::FILE* file, Canvas& canvas) {
  const std::vector<std::uint8_t> contents = contents_of(file);
  // Only points into `contents`, which therefore has to outlive the demuxer and both readers.
  const WebPData data{contents.data(), contents.size()};
  const std::unique_ptr<WebPDemuxer, decltype(&WebPDemuxDelete)> parts(WebPDemux(&data), WebPDemuxDelete);
  require(parts != nullptr);
  const Size min_size = canvas.measure(
      {WebPDemuxGetI(parts.get(), WEBP_FF_CANVAS_WIDTH), WebPDemuxGetI(parts.get(), WEBP_FF_CANVAS_HEIGHT)});
  if ((WebPDemuxGetI(parts.get(), WEBP_FF_FORMAT_FLAGS) & ANIMATION_FLAG) != 0) {
    read_first_frame(data, canvas);
  } else {
    read_still(data, canvas, min_size);
  }
}

}  // namespace qv_core::pictures
