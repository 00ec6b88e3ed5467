#include "qv_core/pictures/picture.hpp"

#include <fmt/core.h>
#include <gmock/gmock.h>
#include <webp/decode.h>

#include <memory>

#include "qv_core/pictures/orientation.hpp"
#include "tests/build_paths.hpp"
#include "tests/refusal.hpp"

namespace qv_core::pictures {
namespace {

using namespace std::string_literals;
using File = std::unique_ptr<std::FILE, int (*)(std::FILE*)>;

/// Returns the colour in the middle of each quarter: the upper two, and then the lower two.
std::string colours_of(const std::string& webp) {
  int width = 0;
  int height = 0;
  const auto* const bytes = reinterpret_cast<const std::uint8_t*>(webp.data());
  const std::unique_ptr<std::uint8_t, void (*)(void*)> pixels(WebPDecodeRGBA(bytes, webp.size(), &width, &height),
                                                              WebPFree);
  const auto colour_at = [&](std::ptrdiff_t column, std::ptrdiff_t row) {
    const std::uint8_t* const pixel = pixels.get() + 4 * (row * height / 4 * width + column * width / 4);
    const auto is_strong = [&](int channel) { return pixel[channel] > 128; };
    constexpr std::string_view NAMES[] = {"black", "red", "green", "yellow", "blue", "violet", "cyan", "white"};
    return is_strong(3) ? NAMES[is_strong(0) + 2 * is_strong(1) + 4 * is_strong(2)] : "clear";
  };
  return fmt::format("{}x{} {} {} {} {}", width, height, colour_at(1, 1), colour_at(3, 1), colour_at(1, 3),
                     colour_at(3, 3));
}

TEST(Pictures, ThumbnailOfEachFormat) {
  constexpr const char* WHOLE = "512x341 red green blue white";
  constexpr const char* TURNED = "341x512 blue red white green";
  const std::pair<const char*, std::string> cases[] = {
      {"photo.jpg", WHOLE},
      {"photo.png", WHOLE},
      {"photo.gif", WHOLE},
      {"photo.webp", WHOLE},
      {"photo.bmp", WHOLE},
      {"photo.tif", WHOLE},
      {"photo.avif", WHOLE},
      {"inked.jpg", WHOLE},
      {"turned.jpg", TURNED},
      {"turned.webp", WHOLE},  // browsers don't turn these either
      {"turned.tif", TURNED},
      {"turned.avif", TURNED},
      {"clear.png", "512x341 clear green clear green"},
      {"photo.ico", "48x48 red green clear clear"},
  };
  for (const auto& [file, thumbnail] : cases) {
    const auto drawn_as = [&](Shape shape) {
      const File stream(std::fopen((TESTS_DIR + "/pictures/"s + file).c_str(), "rb"), std::fclose);
      return colours_of(draw(stream.get(), shape).webp);
    };
    EXPECT_EQ(drawn_as(Shape::THUMBNAIL), thumbnail) << file;
    EXPECT_EQ(drawn_as(Shape::COVER), "512x512" + thumbnail.substr(thumbnail.find(' '))) << file;
  }
}

/// Returns a number's bytes, the lowest first.
std::string bytes(std::uint32_t number, int length = 4) {
  std::string text;
  for (; length > 0; --length, number >>= 8) {
    text += static_cast<char>(number);
  }
  return text;
}

TEST(Pictures, BitmapVariants) {
  struct Case {
    std::uint32_t bits;
    std::uint32_t packing;
    std::string between;      ///< colours or masks
    std::string pixels;       ///< two rows of two, the lower one first, each filled up to four bytes
    std::int32_t height = 2;  ///< a negative one puts the upper row first
    std::uint32_t header = 40;
    const char* seen = "512x512 red green blue white";
  };
  const std::string colours = "\0\0\xFF\0\0\xFF\0\0\xFF\0\0\0\xFF\xFF\xFF\0"s;
  const std::string colours_of_8 = colours + std::string(1008, '\0');
  const std::string masks_of_16 = bytes(0xF800) + bytes(0x07E0) + bytes(0x001F);
  const std::string masks_of_32 = bytes(0xFF) + bytes(0xFF00) + bytes(0xFF0000) + bytes(0xFF000000);
  const std::string plain = "\xFF\0\0\xFF\xFF\xFF\0\0\0\0\xFF\0\xFF\0\0\0"s;
  const Case cases[] = {
      {1, 0, "\0\0\xFF\0\xFF\0\0\0"s, "\x40\0\0\0\x40\0\0\0"s, 2, 40, "512x512 red blue red blue"},
      {4, 0, colours + std::string(48, '\0'), "\x23\0\0\0\x01\0\0\0"s},
      {8, 0, colours_of_8, "\2\3\0\0\0\1\0\0"s},
      {8, 0, colours_of_8, "\0\1\0\0\2\3\0\0"s, -2},
      {8, 1, colours_of_8,
       "\1\2\1\3\0\0\0\3\0\1\0\0\0\1"s},  // runs, the end of the row, three as they are, and the end
      {4, 2, colours + std::string(48, '\0'), "\2\x23\0\0\2\x01\0\1"s},
      {16, 0, "", bytes(0x1F, 2) + bytes(0x7FFF, 2) + bytes(0x7C00, 2) + bytes(0x3E0, 2)},
      {16, 3, masks_of_16, bytes(0x1F, 2) + bytes(0xFFFF, 2) + bytes(0xF800, 2) + bytes(0x7E0, 2)},
      {24, 0, "", plain},
      {32, 0, "", "\xFF\0\0\0\xFF\xFF\xFF\0\0\0\xFF\0\0\xFF\0\0"s},
      {32, 3, masks_of_32, bytes(0xFFFF0000) + bytes(0xFFFFFFFF) + bytes(0xFF0000FF) + bytes(0xFF00), 2, 56,
       "512x512 red clear blue white"},
  };
  for (const Case& each : cases) {
    const std::string header = bytes(each.header) + bytes(2) + bytes(static_cast<std::uint32_t>(each.height)) +
                               bytes(1, 2) + bytes(each.bits, 2) + bytes(each.packing) + std::string(20, '\0');
    std::string file = "BM" + std::string(12, '\0') + header + each.between + each.pixels;
    const File stream(fmemopen(file.data(), file.size(), "rb"), std::fclose);
    EXPECT_EQ(colours_of(draw(stream.get(), Shape::COVER).webp), each.seen)
        << each.bits << ' ' << each.packing << ' ' << each.height;
  }
}

TEST(Pictures, IconsEncodedWithoutLoss) {
  constexpr std::uint32_t WIDTH = 48;
  std::string pixels;
  for (std::uint32_t i = 0; i < WIDTH * WIDTH; ++i) {
    pixels += bytes(i * 2'654'435'761U | 0x80000000);  // all colours side by side, none of them below half opacity
  }
  const std::string header = bytes(56) + bytes(WIDTH) + bytes(-WIDTH) + bytes(1, 2) + bytes(32, 2) + bytes(3) +
                             std::string(20, '\0') + bytes(0xFF) + bytes(0xFF00) + bytes(0xFF0000) + bytes(0xFF000000);
  std::string file = "BM" + std::string(12, '\0') + header + pixels;
  const File stream(fmemopen(file.data(), file.size(), "rb"), std::fclose);
  const std::string webp = draw(stream.get(), Shape::THUMBNAIL).webp;
  std::string seen(pixels.size(), '\0');
  WebPDecodeRGBAInto(reinterpret_cast<const std::uint8_t*>(webp.data()), webp.size(),
                     reinterpret_cast<std::uint8_t*>(seen.data()), seen.size(), WIDTH * 4);
  EXPECT_TRUE(seen == pixels);
}

TEST(Pictures, ExifOrientation) {
  const char* const cases[] = {"abcdef", "abcdef", "badcfe", "fedcba", "efcdab",
                               "acebdf", "ecafdb", "fdbeca", "bdface"};
  for (unsigned number = 0; number < std::size(cases); ++number) {
    const Pixels pixels = apply_orientation({{2, 3}, {'a', 'b', 'c', 'd', 'e', 'f'}}, orientation_of(number));
    EXPECT_EQ(pixels.size, (number < 5 ? Size{2, 3} : Size{3, 2})) << number;
    EXPECT_EQ(std::string(pixels.values.begin(), pixels.values.end()), cases[number]) << number;
  }
}

}  // namespace
}  // namespace qv_core::pictures
