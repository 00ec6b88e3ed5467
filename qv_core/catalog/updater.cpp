/*
 * Keeps installed recipes in step with a daily index and installs others on request. A periodic
 * task calls check_if_due, which runs check: that fetches the index, applies it to the local
 * catalogue on the pool, and passes each outdated recipe to install. Requests from elsewhere enter
 * at install too, where the map of running installs lets callers for one recipe share a single
 * task. Installs wait for prepare, which start sets going, so start has to be called first.
 */
#include "qv_core/catalog/updater.hpp"

#include <fmt/ranges.h>

#include <algorithm>
#include <exception>
#include <utility>

#include "qv_core/daily.hpp"
#include "qv_sdk/loop/closing.hpp"
#include "qv_sdk/loop/finally.hpp"
#include "qv_sdk/support/logger.hpp"

namespace qv_core::catalog {
namespace {

namespace http = qv_sdk::http;
using qv_sdk::text::Json;
using qv_sdk::text::JsonObject;

constexpr qv_sdk::Logger LOG("qv_core.catalog.updater");

constexpr const char* CLOSING = "the core is closing";

}  // namespace

// Shared by the task and its waiters. The task takes it out of the map when it ends, so each
// waiter holds its own pointer to read the failure.
struct CatalogUpdater::Install {
  bool has_ended = false;
  std::exception_ptr failure{};
  loop::Condition ending{};
};

CatalogUpdater::CatalogUpdater(Services services)
    : services_(std::move(services)),
      tasks_(services_.executor, "the installs of recipes"),
      daily_check_("catalog-update", services_.clock, [this] { return check_if_due(); },
                   {{LOG, "The catalogue check failed"}}) {}

void CatalogUpdater::start() {
  if (!services_.local->has_keys()) {
    LOG.info("Catalogue: this build carries no catalogue key; the catalogue is not checked");
  }
  // Runs even without a key, since install waits for is_prepared_ and would otherwise never go on.
  tasks_.start(prepare());
}

awaitable<void> CatalogUpdater::prepare() {
  co_await services_.sources.pool.run(
      [local = services_.local, snapshot = services_.sources.snapshot] { local->prepare(snapshot); });
  is_prepared_ = true;
  when_prepared_.notify();
  if (services_.local->has_keys()) {
    daily_check_.start(services_.executor);
  }
}

awaitable<void> CatalogUpdater::stop() {
  // The installs go first because a check may be waiting for one: a cancelled install ends with
  // InstallRefused, which check passes over.
  return loop::close_in_order({
      {"the installs of recipes", [this] { return loop::stop_background(tasks_); }},
      {"the checks of the catalogue", [this] { return daily_check_.stop(); }},
  });
}

awaitable<ClockSeconds> CatalogUpdater::check_if_due() {
  if (services_.enabled() && time_until_due() == RealSeconds::zero()) {
    // Set before the check, so a failed one also uses up the day. Otherwise the time until due
    // would stay zero, and the check would be repeated about every minute.
    last_check_ = {services_.now(), services_.clock.monotonic()};
    co_await check();
  }
  co_return time_until_clock_check(services_.enabled() ? time_until_due() : DAY);
}

/// Returns the time until the next check. A day in which the core was awake throughout is over, even if the wall clock
/// was set back meanwhile.
RealSeconds CatalogUpdater::time_until_due() const {
  if (!last_check_) {
    return {};
  }
  // Example: a check at 12:00, then ten hours awake, with the clock set back two hours, so now is
  // 20:00. The wall clock leaves 16 hours, the loop's clock 14, and the smaller counts. After a
  // sleep, it is the wall clock that leaves less.
  const RealSeconds awake_time((services_.clock.monotonic() - last_check_->loop_time).count());
  return std::min(time_left_in_day(last_check_->wall_time, services_.now()),
                  std::max<RealSeconds>(DAY - awake_time, {}));
}

awaitable<void> CatalogUpdater::check() {
  const InstallServices& install_services = services_.sources;
  const LocalCatalog::LastIndex last =
      co_await install_services.pool.run([local = services_.local] { return local->last(); });
  std::optional<CatalogClient::Envelope> new_envelope;
  try {
    new_envelope = co_await install_services.client.index(last.etag);
  } catch (const http::RequestError& failure) {
    is_reachable_ = false;
    LOG.info("Catalogue: no index this time: {}", failure.what());
    co_return;
  } catch (const DamagedDownload& error) {
    // An answer came, though a damaged one, so the service counts as reachable.
    is_reachable_ = true;
    LOG.warning("Catalogue: the index is not taken: {}", error.what());
    co_return;
  }
  auto apply = install_services.pool.run([local = services_.local, last, new_envelope = std::move(new_envelope)] {
    return local->apply(last, new_envelope);
  });
  // Not before: a client that waits for this expects the number of the new index.
  const LocalCatalog::Changes changes = co_await loop::finally(std::move(apply), [this]() -> awaitable<void> {
    is_reachable_ = true;
    co_return;
  });
  publish_change(changes.withdrawn);
  for (const auto& [plugin_id, entry] : changes.outdated) {
    try {
      co_await install(plugin_id, entry);
    } catch (const InstallRefused&) {
      continue;  // the log has it, and the next check tries again
    }
  }
}

awaitable<void> CatalogUpdater::install(std::string plugin_id, std::string entry) {
  const LocalCatalog::Key key(std::move(plugin_id), std::move(entry));
  co_await when_prepared_.wait([this] { return is_prepared_; });
  const auto [position, is_new] = installs_.try_emplace(key);
  if (is_new) {
    position->second = std::make_shared<Install>();
    if (!tasks_.start(run_install(key, position->second))) {
      // Without this, later callers would find the entry and wait for an install that never runs.
      installs_.erase(position);
      throw InstallRefused(CLOSING);
    }
  }
  const std::shared_ptr<Install> install = position->second;
  co_await install->ending.wait([&] { return install->has_ended; });
  if (install->failure) {
    std::rethrow_exception(install->failure);
  }
}

awaitable<void> CatalogUpdater::run_install(LocalCatalog::Key key, std::shared_ptr<Install> install) {
  try {
    co_await fetch_and_install(key);
  } catch (const std::exception&) {
    install->failure = std::current_exception();
    if (loop::is_cancellation(install->failure)) {  // the install was cancelled, not those who wait for it
      install->failure = std::make_exception_ptr(InstallRefused(CLOSING));
    }
  }
  // Leaves the map before the waiters wake, so that one who asks again after a failure gets a new
  // install and not the old result.
  installs_.erase(key);
  install->has_ended = true;
  install->ending.notify();
}

/// Installs the recipe if it is missing. There may be a newer index by the end of that, so it looks again until nothing
/// is missing.
awaitable<void> CatalogUpdater::fetch_and_install(LocalCatalog::Key key) {
  const auto missing = [&] {
    return services_.sources.pool.run([local = services_.local, key] { return local->missing(key); });
  };
  std::optional<Entry> entry = co_await missing();
  while (entry) {
    const std::int64_t tried_version = entry->version;
    // Kept for after the catch block, because co_await isn't allowed inside a handler.
    std::exception_ptr refusal;
    try {
      co_await catalog::install(services_.sources, services_.local, *std::move(entry));
      publish_change({key.first});
    } catch (const InstallRefused&) {
      refusal = std::current_exception();
    }
    entry = co_await missing();
    // Example: version 5 was refused. If 5 is still missing, the refusal goes to the waiters; if
    // version 6 is missing now, the loop tries that; if nothing is missing any more, the refusal
    // is dropped.
    if (refusal && entry && entry->version == tried_version) {
      std::rethrow_exception(refusal);
    }
  }
}

void CatalogUpdater::publish_change(const Plugins& changed) const {
  if (changed.empty()) {
    return;
  }
  // A failure to announce ends here; thrown on, it would make a finished install in
  // fetch_and_install count as failed.
  try {
    services_.changed(changed);
  } catch (const std::exception&) {
    LOG.because(std::current_exception())
        .error("Catalogue: the change to {} was not announced", fmt::join(changed, ", "));
  }
}

awaitable<JsonObject> CatalogUpdater::status() const {
  const std::optional<bool> is_reachable = is_reachable_;  // before the state, which is then as new at least
  const CatalogStore::State state =
      co_await services_.sources.pool.run([local = services_.local] { return local->state(); });
  co_return JsonObject{
      {"enabled", services_.local->has_keys() && services_.enabled()},
      {"number", state.number == 0 ? Json() : Json(state.number)},
      {"checked_at", state.checked_at},
      {"reachable", is_reachable},
  };
}

awaitable<Json> CatalogUpdater::fix_for(std::string plugin_id, std::string entry, std::int64_t version) const {
  return services_.sources.pool.run([local = services_.local, plugin_id = std::move(plugin_id),
                                     entry = std::move(entry),
                                     version] { return local->fix_for(plugin_id, entry, version); });
}

}  // namespace qv_core::catalog
