/*
 * Runs checks for a newer version, on a daily timer or on request, and keeps the outcome in the
 * state file. Both ways lead to `check`, which asks the feed, stores a whole new state and then
 * reports a changed offer. The stored time of the last attempt decides when the timer's next check
 * is due, so a requested check also puts off the daily one.
 */
#include "qv_core/updates/checker.hpp"

#include <utility>

#include "qv_core/daily.hpp"
#include "qv_core/isotime.hpp"
#include "qv_sdk/semver.hpp"
#include "qv_sdk/support/logger.hpp"
#include "qv_sdk/version.hpp"

namespace qv_core::updates {
namespace {

namespace text = qv_sdk::text;
using text::Json;

constexpr qv_sdk::Logger LOG("qv_core.updates.checker");

/// Returns the offer if it is newer than this version of the program.
std::optional<UpdateInfo> only_if_newer(std::optional<UpdateInfo> offer) {
  return offer && qv_sdk::is_newer(offer->version, qv_sdk::VERSION) ? std::move(offer) : std::nullopt;
}

}  // namespace

UpdateChecker::UpdateChecker(Services services, UpdateStateFile file)
    : services_(std::move(services)),
      file_(std::move(file)),
      requested_check_(services_.executor, "update-check-now"),
      daily_check_("update-check", services_.clock, [this] { return check_if_due(); },
                   {{LOG, "an update check failed"}}) {
  // A stored offer may have been installed since: if 2.1 was on offer and 2.1 now runs, it is
  // dropped here. The file is written only if that changed something.
  UpdateState state = file_.state();
  state.latest = only_if_newer(std::move(state.latest));
  if (state.latest != file_.state().latest) {
    file_.set(std::move(state));
  }
}

awaitable<ClockSeconds> UpdateChecker::check_if_due() {
  // The second condition lets the first pass of a run ask before the day is over, as long as the
  // feed has never responded. `has_checked_once_` keeps later passes from repeating that.
  if (services_.enabled() &&
      (time_until_due() == RealSeconds::zero() || !(has_checked_once_ || file_.state().first_done))) {
    co_await check();
  }
  has_checked_once_ = true;
  co_return time_until_clock_check(services_.enabled() ? time_until_due() : DAY);
}

RealSeconds UpdateChecker::time_until_due() const {
  return time_left_in_day(parse_iso(file_.state().last_check), services_.now());
}

awaitable<void> UpdateChecker::stop() {
  co_await loop::stop_background(requested_check_);
  co_await daily_check_.stop();
}

awaitable<void> UpdateChecker::check_now() {
  if (requested_check_.done()) {
    requested_check_.start(check());
  }
  co_await requested_check_.wait();
}

awaitable<void> UpdateChecker::check() {
  CheckResult result = co_await services_.ask(!file_.state().first_done);
  // Copied only after the wait. A daily and a requested check can overlap, and an older copy would
  // undo what the other has stored meanwhile.
  UpdateState state = file_.state();
  state.last_check = text::write_iso_date(services_.now());
  state.reachable = result.reached;
  // Without a response, `first_done` and the earlier offer stay as they were. A response without
  // an offer clears the earlier one.
  if (result.reached) {
    state.first_done = true;
    state.latest = only_if_newer(std::move(result.info));
  }
  // Compared before `set` replaces the old state. The callback comes after it, so that `status`
  // already shows the new offer there.
  const bool has_changed = state.latest != file_.state().latest;
  file_.set(std::move(state));
  if (has_changed) {
    services_.changed();
  }
}

text::JsonObject UpdateChecker::status() const {
  const UpdateState& state = file_.state();
  return {{"current", qv_sdk::VERSION},
          {"latest", state.latest ? Json(state.latest->as_dict()) : Json()},
          {"enabled", services_.enabled()},
          {"checked_at", state.last_check},
          {"reachable", state.reachable}};
}

}  // namespace qv_core::updates
