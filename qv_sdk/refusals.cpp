#include "qv_sdk/refusals.hpp"

#include <fmt/core.h>

#include <cmath>
#include <stdexcept>

#include "qv_sdk/manners.hpp"
#include "qv_sdk/text/real.hpp"

namespace qv_sdk {
namespace {

void check_pause(std::string_view what, double seconds) {
  if (seconds < 0 || !std::isfinite(seconds)) {
    const std::string_view rule = seconds < 0 ? "not be negative" : "be finite";
    throw std::invalid_argument(fmt::format("{} must {}, got {}", what, rule, text::write_real(seconds)));
  }
}

RefusalVerdict checked(const auto& verdict) {
  verdict.check();
  return verdict;
}

}  // namespace

void HoldHost::check() const { check_pause("a hold", seconds); }

void RetryLater::check() const { check_pause("a wait", seconds.value_or(0)); }

RefusalVerdict standard(const RefusalFacts& refusal) {
  // The next address shows at once whether it works, while a pause may cost a minute and help nothing.
  if (!refusal.last) {
    return GiveUp{};
  }
  const auto pause = refusal.retry_after && std::isfinite(*refusal.retry_after) ? refusal.retry_after : std::nullopt;
  if (refusal.status == RATE_LIMITED) {
    return checked(HoldHost{pause.value_or(DEFAULT_RATE_LIMIT_PAUSE)});
  }
  // Any other status says that the service is unwell, not that we are too fast.
  return checked(RetryLater{pause});
}

}  // namespace qv_sdk
