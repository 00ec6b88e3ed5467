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
std::optional<UpdateInfo> if_newer(std::optional<UpdateInfo> offer) {
  return offer && qv_sdk::is_newer(offer->version, qv_sdk::VERSION) ? std::move(offer) : std::nullopt;
}

}  // namespace

UpdateChecker::UpdateChecker(Services core, UpdateStateFile file)
    : services_(std::move(core)),
      file_(std::move(file)),
      wanted_(services_.executor, "update-check-now"),
      daily_check_("update-check", services_.clock, [this] { return check_if_due(); },
                   {{LOG, "an update check failed"}}) {
  UpdateState known = file_.state();
  known.latest = if_newer(std::move(known.latest));
  if (known.latest != file_.state().latest) {
    file_.set(std::move(known));
  }
}

awaitable<ClockSeconds> UpdateChecker::check_if_due() {
  if (services_.enabled() && (due_in() == RealSeconds::zero() || !(has_begun_ || file_.state().first_done))) {
    co_await check();
  }
  has_begun_ = true;
  co_return nap_within_day(services_.enabled() ? due_in() : DAY);
}

RealSeconds UpdateChecker::due_in() const { return left_of_day(parse_iso(file_.state().last_check), services_.now()); }

awaitable<void> UpdateChecker::stop() {
  co_await loop::stop_background(wanted_);
  co_await daily_check_.stop();
}

awaitable<void> UpdateChecker::check_now() {
  if (wanted_.done()) {
    wanted_.start(check());
  }
  co_await wanted_.wait();
}

awaitable<void> UpdateChecker::check() {
  CheckResult result = co_await services_.ask(!file_.state().first_done);
  UpdateState known = file_.state();
  known.last_check = text::write_iso_date(services_.now());
  known.reachable = result.reached;
  if (result.reached) {
    known.first_done = true;
    known.latest = if_newer(std::move(result.info));
  }
  const bool is_news = known.latest != file_.state().latest;
  file_.set(std::move(known));
  if (is_news) {
    services_.changed();
  }
}

text::JsonObject UpdateChecker::status() const {
  const UpdateState& known = file_.state();
  return {{"current", qv_sdk::VERSION},
          {"latest", known.latest ? Json(known.latest->as_dict()) : Json()},
          {"enabled", services_.enabled()},
          {"checked_at", known.last_check},
          {"reachable", known.reachable}};
}

}  // namespace qv_core::updates
