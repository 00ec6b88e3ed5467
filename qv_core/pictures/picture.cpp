/*
 * Turns a file into a small WebP picture. `draw` picks a decoder by the first bytes of the file,
 * lets it fill a canvas, and encodes what the canvas returns. `contents_of` and `require` are
 * helpers that the decoders share.
 */
#include "qv_core/pictures/picture.hpp"

#include <webp/encode.h>

#include <algorithm>
#include <array>
#include <memory>
#include <string_view>

#include "qv_core/pictures/decoders.hpp"

namespace qv_core::pictures {
namespace {

using namespace std::string_view_literals;

struct Format {
  std::string_view signature;  ///< a question mark stands for any byte
  void (*read)(std::FILE* file, Canvas& canvas);
};

// The `sv` suffix keeps the zero bytes, at which a plain C string would end. A signature can have
// 12 bytes at most, as `format_of` reads no more.
constexpr Format FORMATS[] = {
    {"\xFF\xD8\xFF"sv, read_jpeg},
    {"\x89PNG\r\n\x1A\n"sv, read_png},
    {"GIF8?a"sv, read_gif},
    {"RIFF????WEBP"sv, read_webp},
    {"BM"sv, read_bmp},
    {"II*\0"sv, read_tiff},
    {"MM\0*"sv, read_tiff},
    {"II+\0"sv, read_tiff},
    {"MM\0+"sv, read_tiff},
    {"\0\0\x01\0"sv, read_ico},
    {"????ftypavif"sv, read_avif},
    {"????ftypavis"sv, read_avif},
    {"????ftypmif1"sv, read_avif},
};

const Format* format_of(std::FILE* file) {
  std::array<std::uint8_t, 12> signature{};
  if (std::fread(signature.data(), 1, signature.size(), file) < signature.size()) {
    return nullptr;
  }
  // The decoders expect the stream at its beginning.
  std::fseek(file, 0, SEEK_SET);
  const auto has_signature = [&](const Format& format) {
    return std::ranges::equal(
        format.signature, std::span(signature).first(format.signature.size()),
        [](char wanted, std::uint8_t byte) { return wanted == '?' || wanted == static_cast<char>(byte); });
  };
  const auto* const found = std::ranges::find_if(FORMATS, has_signature);
  return found == std::ranges::end(FORMATS) ? nullptr : found;
}

std::string encode(const Pixels& pixels) {
  const auto* const rows = reinterpret_cast<const std::uint8_t*>(pixels.values.data());
  const auto width = static_cast<int>(pixels.size.width);
  const auto height = static_cast<int>(pixels.size.height);
  const int row_bytes = width * 4;
  std::uint8_t* bytes = nullptr;
  // Lossy encoding halves the resolution of colours, which smears the single pixels that an icon is made of.
  const bool is_icon = std::max(pixels.size.width, pixels.size.height) <= MAX_LOSSLESS_SIDE;
  const std::size_t size = is_icon ? WebPEncodeLosslessRGBA(rows, width, height, row_bytes, &bytes)
                                   : WebPEncodeRGBA(rows, width, height, row_bytes, LOSSY_QUALITY, &bytes);
  // Takes ownership before anything can throw, be it the check below or the copy into the string.
  // The library allocates the output, so its own function has to free it.
  const std::unique_ptr<std::uint8_t, decltype(&WebPFree)> output(bytes, WebPFree);
  if (size == 0) {
    throw std::bad_alloc();
  }
  return {reinterpret_cast<const char*>(bytes), size};
}

}  // namespace

std::vector<std::uint8_t> contents_of(std::FILE* file) {
  fseeko(file, 0, SEEK_END);
  // `ftello` returns -1 if the stream can't seek, which becomes an empty result.
  std::vector<std::uint8_t> contents(static_cast<std::size_t>(std::max<off_t>(ftello(file), 0)));
  std::fseek(file, 0, SEEK_SET);
  // Drops the rest if fewer bytes could be read than the size promised.
  contents.resize(std::fread(contents.data(), 1, contents.size(), file));
  return contents;
}

void require(bool worked) {
  if (!worked) {
    throw NoPicture("it is damaged");
  }
}

DrawnPicture draw(std::FILE* file, Shape shape) {
  const Format* const format = format_of(file);
  if (format == nullptr) {
    throw NoPicture("it is of an unknown kind");
  }
  Canvas canvas(shape);
  try {
    format->read(file, canvas);
  } catch (const NoPicture&) {
    // A decoder that fails midway has still added rows, and these are worth drawing. Without any,
    // the exception goes on to the caller. Other exceptions, such as `std::bad_alloc`, are not
    // caught here.
    if (!canvas.has_rows()) {
      throw;
    }
  }
  return {encode(canvas.finish()), canvas.size()};
}

}  // namespace qv_core::pictures
