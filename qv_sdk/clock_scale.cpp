#include "qv_sdk/clock_scale.hpp"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <stdexcept>
#include <thread>

#include "qv_sdk/logger.hpp"
#include "qv_sdk/text/quote.hpp"
#include "qv_sdk/text/real.hpp"
#include "qv_sdk/text/trim.hpp"

namespace qv_sdk {
namespace {

using Seconds = std::chrono::duration<double>;

constexpr Logger LOG("qv_sdk.clock");

/// Timers add it to the present in 64 bits of nanoseconds, which end after 292 years.
constexpr Seconds LONGEST_WAIT = std::chrono::years(100);

bool is_scale(double scale) { return scale > 0 && std::isfinite(scale); }

double read_scale() {
  const char* const raw = std::getenv(SCALE_ENV);
  const double scale = parse_scale(raw == nullptr ? "" : raw);
  if (scale != 1.0) {
    LOG.warning("clock scaled by {} via {}; waits are not real seconds", text::write_real(scale), SCALE_ENV);
  }
  return scale;
}

}  // namespace

double parse_scale(std::optional<std::string_view> raw) {
  if (!raw || text::is_blank(*raw)) {
    return 1.0;
  }
  const auto scale = text::read_real(*raw);
  if (scale && is_scale(*scale)) {
    return *scale;
  }
  LOG.warning("{}={} is not {}; running at real speed", SCALE_ENV, text::quote(*raw),
              scale ? "a positive finite factor" : "a number");
  return 1.0;
}

double clock_scale() {
  static const double scale = read_scale();
  return scale;
}

void check_scale(double scale, std::string_view written) {
  if (!is_scale(scale)) {
    throw std::invalid_argument(fmt::format("clock scale must be a positive finite number, got {}", written));
  }
}

std::chrono::nanoseconds to_duration(double seconds) {
  if (std::isnan(seconds)) {
    throw std::invalid_argument("a duration must be a number, got nan");
  }
  // Upwards, so that a wait is never over before its time.
  return std::chrono::ceil<std::chrono::nanoseconds>(std::clamp(Seconds(seconds), Seconds(0), LONGEST_WAIT));
}

double real_monotonic() { return Seconds(std::chrono::steady_clock::now().time_since_epoch()).count(); }

double system_monotonic() { return real_monotonic() / clock_scale(); }

void system_sleep(double seconds) { std::this_thread::sleep_for(to_duration(seconds * clock_scale())); }

bool system_wait(const Flag& flag, double seconds) { return flag.wait(to_duration(seconds * clock_scale())); }

}  // namespace qv_sdk
