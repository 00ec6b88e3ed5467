/*
 * Decides when each plug-in's engines are checked, and runs the checks one after the other. The
 * periodic task calls check_if_due(), which works through the due plug-ins and returns how long to
 * sleep. A plug-in stops being due once check() has noted the time, in the store or, if that
 * fails, in `unsaved_checks_`.
 */
#include "qv_core/engines/updater.hpp"

#include <algorithm>

#include "qv_core/daily.hpp"
#include "qv_core/isotime.hpp"
#include "qv_sdk/support/logger.hpp"

namespace qv_core::engines {
namespace {

using qv_sdk::text::Instant;

constexpr qv_sdk::Logger LOG("qv_core.engines.updater");

}  // namespace

EngineUpdater::EngineUpdater(Services services)
    : services_(std::move(services)),
      daily_check_("engine-update", services_.clock, [this] { return check_if_due(); },
                   {{LOG, "The engine check failed"}}) {}

awaitable<ClockSeconds> EngineUpdater::check_if_due() {
  co_await check_what_is_due();
  // While updates are disabled there is nothing to wait for but a day's end; wake() cuts the wait
  // short when the setting changes.
  co_return time_until_clock_check(services_.enabled() ? time_until_next_due() : DAY);
}

awaitable<void> EngineUpdater::check_what_is_due() {
  // A check may take minutes. The setting and the plug-ins may have changed by then.
  while (const auto manifest = services_.enabled() ? first_due() : nullptr) {
    // `manifest` shares ownership, so it stays valid during the check even if the plug-in is
    // removed. The loop ends because check() makes the plug-in no longer due, or leaves early to
    // have it looked at afresh.
    co_await check(*manifest);
  }
}

std::shared_ptr<const qv_sdk::Manifest> EngineUpdater::first_due() const {
  const Manifests manifests = manifests_with_engines();
  // An unreadable state gives `std::nullopt`, which doesn't equal zero, so that plug-in is passed
  // over.
  const auto due = std::ranges::find_if(
      manifests, [this](const auto& manifest) { return time_until_due(manifest->id) == RealSeconds::zero(); });
  return due == manifests.end() ? nullptr : *due;
}

awaitable<void> EngineUpdater::check(const qv_sdk::Manifest& manifest) {
  const std::uint64_t revision = services_.store.revision();
  try {
    for (const Engine& engine : engines_of(manifest)) {
      co_await services_.update(engine, manifest.directory, services_.now());
      if (!services_.enabled() || services_.store.revision() != revision) {
        co_return;  // the check isn't complete, or the plug-in may have changed
      }
    }
  } catch (const std::exception&) {
    // A cancelled check must end here. Otherwise it would be logged as a failure and its time
    // noted as if it were complete.
    loop::rethrow_cancellation();
    LOG.because(std::current_exception()).error("The engine check of {} failed", manifest.id);
  }
  // Reached after a failure too, so a failing plug-in is tried again after a day and not at once.
  try {
    services_.store.note_check(manifest.id, services_.now());
    unsaved_checks_.erase(manifest.id);
  } catch (const std::runtime_error& error) {
    // Without this entry the plug-in would stay due, and check_what_is_due() would repeat its
    // check without end.
    unsaved_checks_[manifest.id] = services_.now();
    LOG.warning("Engines of {}: the time of the check is not written: {}", manifest.id, error.what());
  }
}

Manifests EngineUpdater::manifests_with_engines() const {
  Manifests manifests = services_.manifests();
  std::erase_if(manifests, [](const auto& manifest) { return manifest->engine_updates.empty(); });
  return manifests;
}

/// Returns `std::nullopt` if the plug-in's state can't be read: it is left alone, rather than checked every minute.
std::optional<RealSeconds> EngineUpdater::time_until_due(std::string_view plugin_id) const {
  std::optional<Instant> last;
  try {
    last = parse_iso(services_.store.read(plugin_id).checked_at);
  } catch (const UnreadableState&) {
    return std::nullopt;
  }
  const auto unsaved = unsaved_checks_.find(plugin_id);
  // The unsaved time wins, since the store still holds that of an earlier check.
  return time_left_in_day(unsaved == unsaved_checks_.end() ? last : unsaved->second, services_.now());
}

RealSeconds EngineUpdater::time_until_next_due() const {
  RealSeconds next = DAY;
  for (const auto& manifest : manifests_with_engines()) {
    // An unreadable state counts as a full day and so can't shorten the wait: 5 hours, unreadable
    // and 9 hours give 5 hours.
    next = std::min(next, time_until_due(manifest->id).value_or(DAY));
  }
  return next;
}

}  // namespace qv_core::engines
