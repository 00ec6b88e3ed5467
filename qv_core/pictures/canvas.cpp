/*
 * Scales a picture to its thumbnail while its rows arrive, so that the whole picture is never held
 * here. `measure` fixes the final size, `begin` works out which source pixels count for each final
 * one, `add` takes the rows from the top, and `finish` returns the result. They must be called in
 * that order. Colours stay multiplied by their opacity until `finish` divides them again.
 */
#include "qv_core/pictures/canvas.hpp"

#include <algorithm>
#include <bit>
#include <cmath>
#include <numbers>

namespace qv_core::pictures {
namespace {

/// A decoder leaves this many times the final pixels of a side, so that the last scaling, on which the quality depends,
/// is done here.
constexpr std::uint32_t OVERSAMPLING = 2;

constexpr double FILTER_RADIUS = 3.0;  ///< in pixels of the smaller picture

double lanczos(double x) {
  const double angle = std::numbers::pi * x;
  // At 0, the formula would divide 0 by 0, so its limit is returned.
  return angle == 0.0 ? 1.0 : FILTER_RADIUS * std::sin(angle) * std::sin(angle / FILTER_RADIUS) / (angle * angle);
}

std::uint32_t scaled(std::uint32_t side, std::uint32_t longer) {
  // The longer side becomes exactly THUMBNAIL_SIDE. The shorter side of a very narrow picture
  // keeps 1 pixel where rounding would leave none.
  return std::max(1U, static_cast<std::uint32_t>(std::lround(static_cast<double>(side) * THUMBNAIL_SIDE / longer)));
}

}  // namespace

void check(Size size) {
  const std::uint64_t pixels = std::uint64_t{size.width} * size.height;
  if (pixels == 0) {
    throw NoPicture("it is empty");
  }
  if (pixels > MAX_PIXELS) {
    throw NoPicture("it has too many pixels");
  }
}

Size Canvas::measure(Size whole) {
  check(whole);
  const auto [width, height] = whole;
  full_size_ = whole;
  const std::uint32_t longer = std::max(width, height);
  if (shape_ == Shape::COVER) {
    scaled_size_ = {THUMBNAIL_SIDE, THUMBNAIL_SIDE};
  } else if (longer <= THUMBNAIL_SIDE) {
    scaled_size_ = whole;
  } else {
    scaled_size_ = {scaled(width, longer), scaled(height, longer)};
  }
  return {scaled_size_.width * OVERSAMPLING, scaled_size_.height * OVERSAMPLING};
}

std::vector<Canvas::PixelWeights> Canvas::weights_for(std::size_t first, std::size_t length, std::size_t count) {
  const double scale = static_cast<double>(length) / static_cast<double>(count);
  const double stretch = std::max(scale, 1.0);
  std::vector<PixelWeights> all(count);
  for (std::size_t i = 0; i < count; ++i) {
    // Reducing 400 pixels to 100 gives a scale of 4. For pixel 10, the centre is then 42, and the
    // source pixels 30 to 53 count.
    const double centre = (static_cast<double>(i) + 0.5) * scale;
    const auto begin = static_cast<std::size_t>(std::max(0.0, std::floor(centre - FILTER_RADIUS * stretch)));
    const auto end = std::min(length, static_cast<std::size_t>(std::ceil(centre + FILTER_RADIUS * stretch)));
    all[i].first = first + begin;
    double sum = 0;
    for (std::size_t source_pixel = begin; source_pixel < end; ++source_pixel) {
      const double distance = (static_cast<double>(source_pixel) + 0.5 - centre) / stretch;
      const double weight = std::abs(distance) < FILTER_RADIUS ? lanczos(distance) : 0.0;
      all[i].weights.push_back(static_cast<float>(weight));
      sum += weight;
    }
    // Makes the weights add up to 1, also where an edge cuts the filter off. Otherwise the
    // brightness would change there.
    for (float& weight : all[i].weights) {
      weight /= static_cast<float>(sum);
    }
  }
  return all;
}

void Canvas::begin(Size decoded, Alpha alpha) {
  const std::uint32_t side = std::min(decoded.width, decoded.height);
  const Size cut = shape_ == Shape::COVER ? Size{side, side} : decoded;
  // For a cover from 300 x 200 pixels, the columns start at 50 and the rows at 0.
  columns_ = weights_for((decoded.width - cut.width) / 2, cut.width, scaled_size_.width);
  rows_ = weights_for((decoded.height - cut.height) / 2, cut.height, scaled_size_.height);
  alpha_ = alpha;
  line_.resize(decoded.width);
  scaled_line_.resize(scaled_size_.width);
  // `add` only adds to these pixels, so they must start at zero.
  pixels_.resize(static_cast<std::size_t>(scaled_size_.width) * scaled_size_.height);
}

void Canvas::add(const std::uint8_t* row) {
  const std::size_t row_number = rows_taken_++;
  // The first condition holds once every final row is complete, and keeps the index in the second
  // one in range.
  if (first_open_row_ == rows_.size() || row_number < rows_[first_open_row_].first) {
    return;  // it is outside the cover's square
  }
  for (std::size_t i = 0; i < line_.size(); ++i) {
    const std::uint8_t* const bytes = row + i * 4;
    line_[i] = Pixel{static_cast<float>(bytes[0]), static_cast<float>(bytes[1]), static_cast<float>(bytes[2]),
                     static_cast<float>(bytes[3])};
  }
  // Without this, the colour of transparent pixels would bleed into their neighbours.
  if (alpha_ == Alpha::STRAIGHT) {
    for (Pixel& pixel : line_) {
      const float share = pixel[3] / 255;
      pixel *= Pixel{share, share, share, 1};
    }
  }
  for (std::size_t x = 0; x < columns_.size(); ++x) {
    const PixelWeights& pixel_weights = columns_[x];
    const Pixel* const source = line_.data() + pixel_weights.first;
    Pixel mixed{};
    for (std::size_t i = 0; i < pixel_weights.weights.size(); ++i) {
      mixed += source[i] * pixel_weights.weights[i];
    }
    scaled_line_[x] = mixed;
  }
  // A source row can count for several final rows: when 400 rows become 100, row 42 counts for the
  // rows 8 to 13.
  for (std::size_t y = first_open_row_; y < rows_.size() && rows_[y].first <= row_number; ++y) {
    const float weight = rows_[y].weights[row_number - rows_[y].first];
    Pixel* const target = pixels_.data() + y * scaled_line_.size();
    for (std::size_t x = 0; x < scaled_line_.size(); ++x) {
      target[x] += scaled_line_[x] * weight;
    }
  }
  // Several final rows may end with the same source row, as at the lower edge, so one step
  // wouldn't do.
  while (first_open_row_ < rows_.size() && rows_[first_open_row_].end() == row_number + 1) {
    ++first_open_row_;
  }
}

Pixels Canvas::finish() const {
  Pixels result{scaled_size_, {}};
  result.values.reserve(pixels_.size());
  for (const Pixel& pixel : pixels_) {
    // The filter has negative weights, so a sum can leave the range of 0 to 255.
    const float opacity = std::clamp(pixel[3], 0.0F, 255.0F);
    const float share = opacity / 255;
    // Undoes the multiplication: 40 at an opacity of 51, which is a share of 0.2, becomes 200.
    const auto colour = [&](float value) {
      return share == 0 ? std::uint8_t{0}
                        : static_cast<std::uint8_t>(std::lround(std::clamp(value / share, 0.0F, 255.0F)));
    };
    result.values.push_back(std::bit_cast<std::uint32_t>(std::array{
        colour(pixel[0]), colour(pixel[1]), colour(pixel[2]), static_cast<std::uint8_t>(std::lround(opacity))}));
  }
  // Turning comes last, so that `add` can take the rows in the order in which they are stored.
  return apply_orientation(std::move(result), orientation_);
}

}  // namespace qv_core::pictures
