/*
 * Decodes a PNG into rows of four bytes per pixel. Decoder wraps libpng, whose errors arrive in
 * `jump` and leave the current `run` as NoPicture. Its methods have to be called in order:
 * `read_header`, `orientation` and `start`, and then `read_row` for all rows of each pass.
 */
#include <png.h>

#include <vector>

#include "qv_core/pictures/decoders.hpp"
#include "qv_core/pictures/longjmp_catcher.hpp"

namespace qv_core::pictures {
namespace {

class Decoder {
 public:
  explicit Decoder(std::FILE* file) {
    png_ = png_create_read_struct(PNG_LIBPNG_VER_STRING, this, jump, ignore);
    info_ = png_ == nullptr ? nullptr : png_create_info_struct(png_);
    if (info_ == nullptr) {
      throw std::bad_alloc();
    }
    png_init_io(png_, file);
  }
  // The library holds a pointer to this object for its error handler, so the object must not be
  // copied or moved.
  Decoder(const Decoder&) = delete;
  Decoder& operator=(const Decoder&) = delete;
  ~Decoder() { png_destroy_read_struct(&png_, &info_, nullptr); }

  Size read_header() {
    catcher_.run([&] { png_read_info(png_, info_); });
    return {png_get_image_width(png_, info_), png_get_image_height(png_, info_)};
  }

  Orientation orientation() {
    png_uint_32 size = 0;
    png_bytep exif = nullptr;
    // The library returns 0 if it has met no Exif data. Reading the header stops at the pixels, so
    // data that follows them isn't found.
    return png_get_eXIf_1(png_, info_, &size, &exif) == 0 ? Orientation() : orientation_in({exif, size});
  }

  /// Makes the library return four bytes per pixel, whatever the file has.
  void start() {
    constexpr png_uint_32 OPAQUE = 0xFF;
    // Turns palettes and small grey values into full bytes, and a transparent colour into opacity.
    // The next steps reduce 16 bits to 8, turn grey into RGB, and add opacity where there is none.
    catcher_.run([&] { png_set_expand(png_); });
    catcher_.run([&] { png_set_scale_16(png_); });
    catcher_.run([&] { png_set_gray_to_rgb(png_); });
    catcher_.run([&] { png_set_add_alpha(png_, OPAQUE, PNG_FILLER_AFTER); });
    passes_ = catcher_.run([&] { return png_set_interlace_handling(png_); });
    // Has to come last: it applies the settings above to `info_`, from which `row_size` is taken.
    catcher_.run([&] { png_read_update_info(png_, info_); });
  }

  int passes() const { return passes_; }
  std::size_t row_size() { return png_get_rowbytes(png_, info_); }

  void read_row(std::uint8_t* row) {
    catcher_.run([&] { png_read_row(png_, row, nullptr); });
  }

 private:
  // Must not return, since libpng can't go on after an error.
  [[noreturn]] static void jump(png_structp png, png_const_charp /*why*/) {
    static_cast<Decoder*>(png_get_error_ptr(png))->catcher_.jump();
  }
  static void ignore(png_structp /*png*/, png_const_charp /*why*/) {}

  LongjmpCatcher catcher_;
  png_structp png_ = nullptr;
  png_infop info_ = nullptr;
  int passes_ = 1;
};

}  // namespace

void read_png(std::FILE* file, Canvas& canvas) {
  Decoder decoder(file);
  const Size size = decoder.read_header();
  canvas.measure(size);
  canvas.set_orientation(decoder.orientation());
  decoder.start();
  canvas.begin(size);

  // An interlaced picture comes in passes, each of which fills in more of every row.
  const bool is_whole = decoder.passes() > 1;
  // A pass writes just its own pixels into a row, so the earlier ones must still be there. An
  // interlaced picture of 800 x 600 thus takes 800 * 4 * 600 = 1,920,000 bytes, a plain one 3,200.
  std::vector<std::uint8_t> rows(decoder.row_size() * (is_whole ? size.height : 1));
  const auto row = [&](std::size_t number) { return rows.data() + (is_whole ? number * decoder.row_size() : 0); };
  for (int pass = 1; pass <= decoder.passes(); ++pass) {
    for (std::size_t number = 0; number < size.height; ++number) {
      decoder.read_row(row(number));
      // Rows are complete in the last pass only. If the file breaks off before it, the canvas has
      // no rows and `draw` fails.
      if (pass == decoder.passes()) {
        canvas.add(row(number));
      }
    }
  }
}

}  // namespace qv_core::pictures
