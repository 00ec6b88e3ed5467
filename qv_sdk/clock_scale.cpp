/*
 * Reads from the environment how fast time runs in this process, keeps that factor until the
 * process ends, and converts the real monotonic clock with it.
 */
#include "qv_sdk/clock_scale.hpp"

#include <cmath>
#include <stdexcept>

#include "qv_sdk/platform/environment.hpp"
#include "qv_sdk/support/logger.hpp"
#include "qv_sdk/text/quote.hpp"
#include "qv_sdk/text/real.hpp"
#include "qv_sdk/text/trim.hpp"

namespace qv_sdk {
namespace {

constexpr Logger LOG("qv_sdk.clock");

// NaN fails the first test, infinity the second.
bool is_scale(double scale) { return scale > 0 && std::isfinite(scale); }

double read_scale() {
  const double scale = parse_scale(platform::environment_value(SCALE_ENV));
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
  // "fast" is reported as not a number, "0" as not a positive finite factor.
  LOG.warning("{}={} is not {}; running at real speed", SCALE_ENV, text::quote(*raw),
              scale ? "a positive finite factor" : "a number");
  return 1.0;
}

double clock_scale() {
  // Initialised by the first call, even if several threads race for it, so the factor can't change
  // midway and a warning is logged once.
  static const double scale = read_scale();
  return scale;
}

void check_scale(double scale, std::string_view written) {
  if (!is_scale(scale)) {
    throw std::invalid_argument(fmt::format("clock scale must be a positive finite number, got {}", written));
  }
}

ClockSeconds system_monotonic() { return ClockSeconds(real_monotonic().count() / clock_scale()); }

}  // namespace qv_sdk
