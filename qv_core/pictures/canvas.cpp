#include "qv_core/pictures/canvas.hpp"

#include <algorithm>
#include <bit>
#include <cmath>
#include <numbers>

namespace qv_core::pictures {
namespace {

/// A decoder leaves this many times the final pixels of a side, so that the last scaling, on which the quality depends,
/// is done here.
constexpr std::uint32_t SPARE = 2;

constexpr double REACH = 3.0;  ///< the filter's radius, in pixels of the smaller picture

double lanczos(double x) {
  const double angle = std::numbers::pi * x;
  return angle == 0.0 ? 1.0 : REACH * std::sin(angle) * std::sin(angle / REACH) / (angle * angle);
}

std::uint32_t scaled(std::uint32_t side, std::uint32_t longer) {
  return std::max(1U, static_cast<std::uint32_t>(std::lround(static_cast<double>(side) * SIDE / longer)));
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
  whole_ = whole;
  const std::uint32_t longer = std::max(width, height);
  if (shape_ == Shape::COVER) {
    small_ = {SIDE, SIDE};
  } else if (longer <= SIDE) {
    small_ = whole;
  } else {
    small_ = {scaled(width, longer), scaled(height, longer)};
  }
  return {small_.width * SPARE, small_.height * SPARE};
}

std::vector<Canvas::Mix> Canvas::mixes(std::size_t first, std::size_t length, std::size_t count) {
  const double scale = static_cast<double>(length) / static_cast<double>(count);
  const double stretch = std::max(scale, 1.0);
  std::vector<Mix> all(count);
  for (std::size_t i = 0; i < count; ++i) {
    const double centre = (static_cast<double>(i) + 0.5) * scale;
    const auto begin = static_cast<std::size_t>(std::max(0.0, std::floor(centre - REACH * stretch)));
    const auto end = std::min(length, static_cast<std::size_t>(std::ceil(centre + REACH * stretch)));
    all[i].first = first + begin;
    double sum = 0;
    for (std::size_t place = begin; place < end; ++place) {
      const double away = (static_cast<double>(place) + 0.5 - centre) / stretch;
      const double weight = std::abs(away) < REACH ? lanczos(away) : 0.0;
      all[i].weights.push_back(static_cast<float>(weight));
      sum += weight;
    }
    for (float& weight : all[i].weights) {
      weight /= static_cast<float>(sum);
    }
  }
  return all;
}

void Canvas::begin(Size decoded, Alpha alpha) {
  const std::uint32_t side = std::min(decoded.width, decoded.height);
  const Size cut = shape_ == Shape::COVER ? Size{side, side} : decoded;
  columns_ = mixes((decoded.width - cut.width) / 2, cut.width, small_.width);
  rows_ = mixes((decoded.height - cut.height) / 2, cut.height, small_.height);
  alpha_ = alpha;
  line_.resize(decoded.width);
  narrow_.resize(small_.width);
  pixels_.resize(static_cast<std::size_t>(small_.width) * small_.height);
}

void Canvas::add(const std::uint8_t* row) {
  const std::size_t place = rows_taken_++;
  if (first_open_row_ == rows_.size() || place < rows_[first_open_row_].first) {
    return;  // it is outside the cover's square
  }
  for (std::size_t i = 0; i < line_.size(); ++i) {
    const std::uint8_t* const bytes = row + i * 4;
    line_[i] = Pixel{static_cast<float>(bytes[0]), static_cast<float>(bytes[1]), static_cast<float>(bytes[2]),
                     static_cast<float>(bytes[3])};
  }
  if (alpha_ == Alpha::STRAIGHT) {
    for (Pixel& pixel : line_) {
      const float share = pixel[3] / 255;
      pixel *= Pixel{share, share, share, 1};
    }
  }
  for (std::size_t x = 0; x < columns_.size(); ++x) {
    const Mix& mix = columns_[x];
    const Pixel* const source = line_.data() + mix.first;
    Pixel mixed{};
    for (std::size_t i = 0; i < mix.weights.size(); ++i) {
      mixed += source[i] * mix.weights[i];
    }
    narrow_[x] = mixed;
  }
  for (std::size_t y = first_open_row_; y < rows_.size() && rows_[y].first <= place; ++y) {
    const float weight = rows_[y].weights[place - rows_[y].first];
    Pixel* const target = pixels_.data() + y * narrow_.size();
    for (std::size_t x = 0; x < narrow_.size(); ++x) {
      target[x] += narrow_[x] * weight;
    }
  }
  while (first_open_row_ < rows_.size() && rows_[first_open_row_].end() == place + 1) {
    ++first_open_row_;
  }
}

Pixels Canvas::finish() const {
  Pixels result{small_, {}};
  result.values.reserve(pixels_.size());
  for (const Pixel& pixel : pixels_) {
    const float opacity = std::clamp(pixel[3], 0.0F, 255.0F);
    const float share = opacity / 255;
    const auto colour = [&](float value) {
      return share == 0 ? std::uint8_t{0}
                        : static_cast<std::uint8_t>(std::lround(std::clamp(value / share, 0.0F, 255.0F)));
    };
    result.values.push_back(std::bit_cast<std::uint32_t>(std::array{
        colour(pixel[0]), colour(pixel[1]), colour(pixel[2]), static_cast<std::uint8_t>(std::lround(opacity))}));
  }
  return turned(std::move(result), orientation_);
}

}  // namespace qv_core::pictures
