// clang-format off
#include <cstdio>
#include <jpeglib.h>  // needs <cstdio>, and doesn't include it
// clang-format on

#include <vector>

#include "qv_core/pictures/decoders.hpp"
#include "qv_core/pictures/longjmp_catcher.hpp"

namespace qv_core::pictures {
namespace {

constexpr int EXIF_MARKER = JPEG_APP0 + 1;

/// Most scans of a progressive picture. Each costs as much as a plain picture, and some files have thousands.
constexpr int MAX_SCANS = 100;

constexpr unsigned MAX_MARKER_LENGTH = 0xFFFF;

class Decoder {
 public:
  Decoder() {
    info_.err = jpeg_std_error(&errors_);
    info_.client_data = this;
    errors_.error_exit = [](j_common_ptr info) { static_cast<Decoder*>(info->client_data)->catcher_.jump(); };
    errors_.emit_message = [](j_common_ptr /*info*/, int /*level*/) {};
    catcher_.run([&] { jpeg_create_decompress(&info_); });
    progress_.progress_monitor = [](j_common_ptr info) {
      auto& decoder = *static_cast<Decoder*>(info->client_data);
      if (decoder.info_.input_scan_number > MAX_SCANS) {
        decoder.catcher_.jump();
      }
    };
    info_.progress = &progress_;
  }
  Decoder(const Decoder&) = delete;
  Decoder& operator=(const Decoder&) = delete;
  ~Decoder() { jpeg_destroy_decompress(&info_); }

  Size read_header(std::FILE* file) {
    catcher_.run([&] { jpeg_stdio_src(&info_, file); });
    catcher_.run([&] { jpeg_save_markers(&info_, EXIF_MARKER, MAX_MARKER_LENGTH); });
    catcher_.run([&] { jpeg_read_header(&info_, TRUE); });
    return {info_.image_width, info_.image_height};
  }

  Orientation orientation() const {
    Orientation found;
    for (auto marker = info_.marker_list; marker != nullptr && found == Orientation(); marker = marker->next) {
      found = orientation_in({marker->data, marker->data_length});  // other programs use this marker for other things
    }
    return found;
  }

  /// Starts to decode at the smallest scale that gives at least `min_size`. Returns the size at that scale.
  Size start(Size min_size) {
    info_.scale_denom = 8;
    for (info_.scale_num = 1; info_.scale_num < 8; info_.scale_num *= 2) {
      if (info_.image_width * info_.scale_num >= 8 * min_size.width &&
          info_.image_height * info_.scale_num >= 8 * min_size.height) {
        break;
      }
    }
    is_cmyk_ = info_.jpeg_color_space == JCS_CMYK || info_.jpeg_color_space == JCS_YCCK;
    info_.out_color_space = is_cmyk_ ? JCS_CMYK : JCS_EXT_RGBA;
    catcher_.run([&] { jpeg_start_decompress(&info_); });
    row_.resize(static_cast<std::size_t>(info_.output_width) * 4);
    return {info_.output_width, info_.output_height};
  }

  const std::uint8_t* next_row() {
    std::uint8_t* row = row_.data();
    catcher_.run([&] { jpeg_read_scanlines(&info_, &row, 1); });
    if (is_cmyk_) {
      cmyk_to_rgb();
    }
    return row_.data();
  }

 private:
  /// Turns CMYK into RGB. Inks take light away, but Adobe's programs, which nearly all such files come from, store how
  /// much light is left.
  void cmyk_to_rgb() {
    const auto light = [&](unsigned ink) { return info_.saw_Adobe_marker != 0 ? ink : 255 - ink; };
    for (std::size_t i = 0; i < row_.size(); i += 4) {
      const unsigned black = light(row_[i + 3]);
      for (std::size_t colour = i; colour < i + 3; ++colour) {
        row_[colour] = static_cast<std::uint8_t>(light(row_[colour]) * black / 255);
      }
      row_[i + 3] = 255;
    }
  }

  LongjmpCatcher catcher_;
  jpeg_error_mgr errors_{};
  jpeg_progress_mgr progress_{};
  jpeg_decompress_struct info_{};
  bool is_cmyk_ = false;
  std::vector<std::uint8_t> row_;
};

}  // namespace

void read_jpeg(std::FILE* file, Canvas& canvas) {
  Decoder decoder;
  const Size min_size = canvas.measure(decoder.read_header(file));
  canvas.set_orientation(decoder.orientation());
  const Size decoded = decoder.start(min_size);
  canvas.begin(decoded);
  for (std::uint32_t row = 0; row < decoded.height; ++row) {
    canvas.add(decoder.next_row());
  }
}

}  // namespace qv_core::pictures
