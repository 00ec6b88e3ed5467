/*
 * Decodes a TIFF strip by strip. The library reaches the stream through the callbacks below, and
 * converts whatever the file holds to four bytes per pixel. Rows go to the canvas as they are
 * stored, together with the orientation, so that the canvas does the turning.
 */
#include <tiffio.h>

#include <algorithm>
#include <cstdio>
#include <memory>
#include <vector>

#include "qv_core/pictures/decoders.hpp"

namespace qv_core::pictures {
namespace {

std::FILE* stream(thandle_t handle) { return static_cast<std::FILE*>(handle); }

tmsize_t read(thandle_t handle, void* buffer, tmsize_t size) {
  return static_cast<tmsize_t>(std::fread(buffer, 1, static_cast<std::size_t>(size), stream(handle)));
}

tmsize_t refuse_to_write(thandle_t /*handle*/, void* /*bytes*/, tmsize_t /*size*/) { return 0; }

toff_t seek(thandle_t handle, toff_t offset, int from) {
  const bool worked = fseeko(stream(handle), static_cast<off_t>(offset), from) == 0;
  return worked ? static_cast<toff_t>(ftello(stream(handle))) : static_cast<toff_t>(-1);
}

// The stream belongs to the caller of `read_tiff`, so closing the TIFF must not close it.
int leave_open(thandle_t /*handle*/) { return 0; }

toff_t size(thandle_t handle) {
  const toff_t position = seek(handle, 0, SEEK_CUR);
  const toff_t end = seek(handle, 0, SEEK_END);
  // Puts the stream back, as asking for the size shouldn't move it.
  seek(handle, position, SEEK_SET);
  return end;
}

/// Returns how many rows are stored together. Reading fewer at a time would decode them again each time.
std::uint32_t rows_per_strip(TIFF* file, std::uint32_t height) {
  std::uint32_t rows = height;
  TIFFGetField(file, TIFFIsTiled(file) != 0 ? TIFFTAG_TILELENGTH : TIFFTAG_ROWSPERSTRIP, &rows);
  // A file may give 0, or a huge number for a single strip. With a height of 100, these become 1
  // and 100, so the loop in `read_tiff` advances and its buffer stays within the picture.
  return std::clamp(rows, 1U, height);
}

}  // namespace

void read_tiff(std::FILE* bytes, Canvas& canvas) {
  TIFFSetErrorHandler(nullptr);
  TIFFSetWarningHandler(nullptr);
  // The "m" turns off memory mapping, for which there are no callbacks.
  const std::unique_ptr<TIFF, decltype(&TIFFClose)> file(
      TIFFClientOpen("", "rm", bytes, read, refuse_to_write, seek, leave_open, size, nullptr, nullptr), TIFFClose);
  require(file != nullptr);
  // A missing tag leaves a 0 here, and `measure` is where the size is checked.
  Size whole;
  TIFFGetField(file.get(), TIFFTAG_IMAGEWIDTH, &whole.width);
  TIFFGetField(file.get(), TIFFTAG_IMAGELENGTH, &whole.height);
  canvas.measure(whole);

  TIFFRGBAImage image;
  char error_text[1024];
  constexpr int STOPS_ON_ERROR = 1;
  require(TIFFRGBAImageBegin(&image, file.get(), STOPS_ON_ERROR, error_text) != 0);
  // Declared after `file`, and so released before the TIFF is closed.
  const std::unique_ptr<TIFFRGBAImage, decltype(&TIFFRGBAImageEnd)> end(&image, TIFFRGBAImageEnd);
  image.req_orientation = image.orientation;  // the library would turn only some of them
  canvas.set_orientation(orientation_of(image.orientation));
  canvas.begin(whole, Alpha::PREMULTIPLIED);

  const std::uint32_t step = rows_per_strip(file.get(), whole.height);
  std::vector<std::uint32_t> rows(std::size_t{whole.width} * step);
  for (std::uint32_t top = 0; top < whole.height; top += step) {
    // The last strip may be shorter: with 250 rows and a step of 100, it begins at 200 and has 50.
    const std::uint32_t count = std::min(step, whole.height - top);
    image.row_offset = static_cast<int>(top);
    // If a strip fails, the rows of those before it are already on the canvas, and `draw` keeps
    // them.
    require(TIFFRGBAImageGet(&image, rows.data(), whole.width, count) != 0);
    for (std::size_t row = 0; row < count; ++row) {
      // The library packs red into the lowest byte of each number, which on a little-endian
      // machine gives the canvas's order of bytes.
      canvas.add(reinterpret_cast<const std::uint8_t*>(rows.data() + row * whole.width));
    }
  }
}

}  // namespace qv_core::pictures
