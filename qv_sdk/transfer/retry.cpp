#include "qv_sdk/transfer/retry.hpp"

#include <fmt/core.h>

#include <algorithm>
#include <cmath>
#include <random>
#include <stdexcept>

namespace qv_sdk::transfer {
namespace {

/// Throws unless `holds`. The callers write each condition so that it is false for NaN.
template <class... Values>
void require(bool holds, fmt::format_string<const Values&...> complaint, const Values&... values) {
  if (!holds) {
    throw std::invalid_argument(fmt::format(complaint, values...));
  }
}

/// Keeps no state, which threads would have to share and a forked child would repeat.
double random_between(double low, double high) {
  std::random_device device;
  return std::uniform_real_distribution(low, high)(device);
}

}  // namespace

void RetryPolicy::check() const {
  const double ceiling = max_retry_after.value_or(0);
  require(attempts >= 1, "attempts must be at least 1, got {}", attempts);
  require(base_delay >= 0 && max_delay >= 0, "delays must not be negative");
  require(ceiling >= 0, "the ceiling on a server's delay must not be negative, got {}", ceiling);
  require(factor >= 1, "factor must be at least 1, got {}", factor);
  require(jitter >= 0 && jitter <= 1, "jitter must be a fraction of the delay, got {}", jitter);
}

double RetryPolicy::delay_before(std::int64_t attempt, std::optional<double> retry_after, const Jitter& source) const {
  require(attempt >= 2, "the first attempt is not delayed, got attempt={}", attempt);
  if (retry_after) {
    return std::max(0.0, *retry_after);
  }
  const double growth = base_delay == 0 ? 0 : std::pow(factor, attempt - 2);  // which may be infinite
  const double delay = std::min(max_delay, base_delay * growth);
  if (jitter == 0) {
    return delay;
  }
  const double spread = delay * jitter;
  return std::max(0.0, (source ? source : random_between)(delay - spread, delay + spread));
}

bool RetryPolicy::worth_waiting(std::optional<double> retry_after) const {
  return !retry_after || !max_retry_after || *retry_after <= *max_retry_after;
}

bool is_transient_status(int status) {
  return std::ranges::count(TRANSIENT_STATUSES, status) > 0 || (status >= 500 && status <= 599);
}

}  // namespace qv_sdk::transfer
