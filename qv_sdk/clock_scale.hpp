#pragma once

#include <compare>
#include <optional>
#include <string_view>

#include "qv_sdk/support/real_time.hpp"

/// The time of a process. `clock.hpp` has what waits by it.
///
/// A test shortens every wait by one factor, which workers inherit with the environment. It governs sleeping and
/// measuring alike: at 0.01 a sleep of 8 seconds takes 80 milliseconds, and those read back as 8 seconds.
namespace qv_sdk {

/// Seconds as a clock counts them, which a test may shorten or drive by hand. `RealSeconds` are the other kind.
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

/// The factor that the variable names. A broken value means real speed and a warning: a worker that died of a typing
/// error would show only as a handshake that never comes.
double parse_scale(std::optional<std::string_view> raw);

/// The factor of this process, read when it is first needed and never again. 1.0 is real time.
double clock_scale();

/// Throws std::invalid_argument unless the factor is positive and finite. The message shows it as `written`.
void check_scale(double scale, std::string_view written);

/// How long that really takes on a clock of this factor.
inline RealSeconds in_real_time(ClockSeconds time, double scale = clock_scale()) {
  return RealSeconds(time.count() * scale);
}

ClockSeconds system_monotonic();

}  // namespace qv_sdk
