#pragma once

#include <chrono>
#include <optional>
#include <string_view>

#include "qv_sdk/flag.hpp"

/// The time of a process, and how its threads use it; `clock.hpp` has the same for coroutines.
///
/// A test shortens every wait by one factor, which workers inherit with the environment. It governs sleeping and
/// measuring alike: at 0.01 a sleep of 8 seconds takes 80 milliseconds, and those read back as 8 seconds.
namespace qv_sdk {

inline constexpr const char* SCALE_ENV = "QV_TEST_CLOCK_SCALE";

/// The factor that the variable names. A broken value means real speed and a warning: a worker that died of a typing
/// error would show only as a handshake that never comes.
double parse_scale(std::optional<std::string_view> raw);

/// The factor of this process, read when it is first needed and never again. 1.0 is real time.
double clock_scale();

/// Throws std::invalid_argument unless the factor is positive and finite. The message shows it as `written`.
void check_scale(double scale, std::string_view written);

/// Seconds as a duration that any timer takes: not below zero, and at most a hundred years, whatever a server asked
/// for. Throws std::invalid_argument for NaN.
std::chrono::nanoseconds to_duration(double seconds);

/// Real seconds since some moment, which no correction of the wall clock moves.
double real_monotonic();

double system_monotonic();
void system_sleep(double seconds);

/// Whether the flag is set, or was before the time ran out.
bool system_wait(const Flag& flag, double seconds);

}  // namespace qv_sdk
