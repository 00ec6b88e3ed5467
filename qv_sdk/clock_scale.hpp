#pragma once

#include <compare>
#include <optional>
#include <string_view>

#include "qv_sdk/support/real_time.hpp"

/// The scale of time in a process. `clock.hpp` has the clock that coroutines wait on.
///
/// A test shortens every wait by one factor, which workers inherit with the environment. It applies to sleeping and to
/// measuring: at 0.01 a sleep of 8 seconds takes 80 milliseconds, and those are measured as 8 seconds.
namespace qv_sdk {

/// Seconds as a Clock counts them, which a test may shorten or move by hand. `RealSeconds` are never scaled.
class ClockSeconds {
 public:
  constexpr ClockSeconds() = default;
  constexpr explicit ClockSeconds(double count) : count_(count) {}

  constexpr double count() const { return count_; }

  constexpr auto operator<=>(const ClockSeconds&) const = default;
  constexpr ClockSeconds operator+(ClockSeconds other) const { return ClockSeconds(count_ + other.count_); }
  constexpr ClockSeconds operator-(ClockSeconds other) const { return ClockSeconds(count_ - other.count_); }

 private:
  double count_ = 0;
};

inline constexpr const char* SCALE_ENV = "QV_TEST_CLOCK_SCALE";

/// Returns the factor in `raw`, the value of that variable. For an invalid one, logs a warning and returns 1.0: a
/// worker that died of a typing error would show only as a handshake that never comes.
double parse_scale(std::optional<std::string_view> raw);

/// Returns the factor of this process, which is read from the environment once. 1.0 is real time.
double clock_scale();

/// Throws std::invalid_argument unless the factor is positive and finite. The message shows it as `written`.
void check_scale(double scale, std::string_view written);

/// Returns how long `time` really takes on a clock of this factor.
inline RealSeconds in_real_time(ClockSeconds time, double scale = clock_scale()) {
  return RealSeconds(time.count() * scale);
}

/// The reading of `system_clock()`, for threads without a loop.
ClockSeconds system_monotonic();

}  // namespace qv_sdk
