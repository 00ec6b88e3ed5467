#pragma once

#include <limits>

#include "qv_sdk/clock_scale.hpp"

namespace qv_sdk::transfer {

/// Learns the interval between requests that a host accepts, from those that it refuses as too many. Few sites name
/// their limit or a time to wait, so it is found by trying: from the second refusal on, each doubles the interval.
class LearnedPace {
 public:
  static constexpr double MIN_INTERVAL = 0.05;  ///< seconds
  static constexpr double MAX_INTERVAL = 1.0;
  static constexpr double HALVED_AFTER = 600.0;  ///< seconds without a refusal

  /// Call it when the host has refused a request that began at `asked`. One that was on its way during the last refusal
  /// teaches nothing new.
  void refused(ClockSeconds asked, ClockSeconds now);

  /// Returns the interval in seconds, or 0 if none is needed.
  double interval(ClockSeconds now) const;

 private:
  static constexpr ClockSeconds NEVER{-std::numeric_limits<double>::infinity()};

  ClockSeconds last_refusal_ = NEVER;
  double interval_ = 0;  ///< as of the last refusal
};

}  // namespace qv_sdk::transfer
