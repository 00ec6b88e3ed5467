#include "qv_sdk/transfer/pace.hpp"

#include <algorithm>
#include <cmath>

namespace qv_sdk::transfer {

void LearnedPace::refused(ClockSeconds asked, ClockSeconds now) {
  if (asked > last_refusal_) {
    interval_ = last_refusal_ == NEVER ? 0 : std::clamp(2 * interval(now), MIN_INTERVAL, MAX_INTERVAL);
    last_refusal_ = now;
  }
}

double LearnedPace::interval(ClockSeconds now) const {
  const double halvings = std::floor((now - last_refusal_).count() / HALVED_AFTER);
  const double left = interval_ * std::exp2(-halvings);
  return left < MIN_INTERVAL ? 0 : left;
}

}  // namespace qv_sdk::transfer
