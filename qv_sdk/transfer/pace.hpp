#pragma once

#include <limits>

#include "qv_sdk/clock_scale.hpp"

namespace qv_sdk::transfer {

/// The interval between requests that a host has taught by refusing some as too many. Few sites name their limit or a
/// time to wait, so it is found by trying: from the second refusal on, each doubles the interval.
class LearnedPace {
 public:
  static constexpr double SHORTEST = 0.05;  ///< seconds
  static constexpr double LONGEST = 1.0;
  static constexpr double HALVED_AFTER = 600.0;  ///< seconds without a refusal

  /// `asked` is when the refused request began. One that was on its way during the last refusal teaches nothing new.
  void refused(ClockSeconds asked, ClockSeconds now);

  /// In seconds; 0 for none.
  double interval(ClockSeconds now) const;

 private:
  static constexpr ClockSeconds NEVER{-std::numeric_limits<double>::infinity()};

  ClockSeconds last_refusal_ = NEVER;
  double interval_ = 0;  ///< as of then
};

}  // namespace qv_sdk::transfer
