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

struct Kind {
  std::string_view beginning;  ///< a question mark stands for any byte
  void (*read)(std::FILE* file, Canvas& canvas);
};

constexpr Kind KINDS[] = {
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

const Kind* kind_of(std::FILE* file) {
  std::array<std::uint8_t, 12> beginning{};
  if (std::fread(beginning.data(), 1, beginning.size(), file) < beginning.size()) {
    return nullptr;
  }
  std::fseek(file, 0, SEEK_SET);
  const auto begins_it = [&](const Kind& kind) {
    return std::ranges::equal(
        kind.beginning, std::span(beginning).first(kind.beginning.size()),
        [](char wanted, std::uint8_t byte) { return wanted == '?' || wanted == static_cast<char>(byte); });
  };
  const auto* const found = std::ranges::find_if(KINDS, begins_it);
  return found == std::ranges::end(KINDS) ? nullptr : found;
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
                                   : WebPEncodeRGBA(rows, width, height, row_bytes, QUALITY, &bytes);
  const std::unique_ptr<std::uint8_t, decltype(&WebPFree)> output(bytes, WebPFree);
  if (size == 0) {
    throw std::bad_alloc();
  }
  return {reinterpret_cast<const char*>(bytes), size};
}

}  // namespace

std::vector<std::uint8_t> contents_of(std::FILE* file) {
  fseeko(file, 0, SEEK_END);
  std::vector<std::uint8_t> contents(static_cast<std::size_t>(std::max<off_t>(ftello(file), 0)));
  std::fseek(file, 0, SEEK_SET);
  contents.resize(std::fread(contents.data(), 1, contents.size(), file));
  return contents;
}

void require(bool worked) {
  if (!worked) {
    throw NoPicture("it is damaged");
  }
}

Drawn draw(std::FILE* file, Shape shape) {
  const Kind* const kind = kind_of(file);
  if (kind == nullptr) {
    throw NoPicture("it is of an unknown kind");
  }
  Canvas canvas(shape);
  try {
    kind->read(file, canvas);
  } catch (const NoPicture&) {
    if (!canvas.has_rows()) {
      throw;
    }
  }
  return {encode(canvas.finish()), canvas.size()};
}

}  // namespace qv_core::pictures
