#include "qv_core/catalog/updater.hpp"

#include <fmt/ranges.h>

#include <algorithm>
#include <utility>

#include "qv_sdk/loop/closing.hpp"
#include "qv_sdk/loop/ending.hpp"
#include "qv_sdk/support/logger.hpp"

namespace qv_core::catalog {
namespace {

namespace fs = std::filesystem;
namespace http = qv_sdk::http;
using qv_sdk::text::Json;
using qv_sdk::text::JsonObject;

constexpr qv_sdk::Logger LOG("qv_core.catalog.updater");

constexpr ClockSeconds DAY{86400.0};
constexpr ClockSeconds MIN_SLEEP{60.0};

}  // namespace

CatalogUpdater::CatalogUpdater(Surroundings core)
    : core_(std::move(core)),
      tasks_(core_.executor, "the changes to recipes"),
      rhythm_("catalog-update", core_.clock, [this] { return beat(); }) {}

void CatalogUpdater::start() {
  if (!core_.local.has_keys()) {
    LOG.info("Catalogue: this build carries no catalogue key; the catalogue is not checked");
  }
  tasks_.start(begin());
}

/// The first in the line, so that no install comes before it.
awaitable<void> CatalogUpdater::begin() {
  const Turn turn = co_await next_turn();
  co_await core_.sources.pool.run([local = core_.local, snapshot = core_.sources.snapshot] {
    try {
      local.store().settle();
    } catch (const fs::filesystem_error& error) {
      LOG.warning("Catalogue: what the last launch has left stays: {}", error.what());
    }
    if (local.has_keys()) {
      local.take_snapshot(snapshot);
    }
  });
  if (core_.local.has_keys()) {
    rhythm_.start(core_.executor);
  }
}

awaitable<void> CatalogUpdater::stop() {
  return loop::close_in_order({
      {"the changes to recipes", [this] { return loop::stop_background(tasks_); }},
      {"the checks of the catalogue", [this] { return rhythm_.stop(); }},
  });
}

awaitable<ClockSeconds> CatalogUpdater::beat() {
  if (core_.enabled() && due_in() == ClockSeconds()) {
    last_check_ = core_.clock.monotonic();
    Plugins changed;
    try {
      co_await loop::finally(check(changed), [&]() -> awaitable<void> {
        announce(changed);  // also after a failure: those recipes are others all the same
        co_return;
      });
    } catch (const std::exception&) {
      loop::rethrow_cancellation();
      LOG.because(std::current_exception()).error("The catalogue check failed");
    }
  }
  co_return core_.enabled() ? std::max(due_in(), MIN_SLEEP) : DAY;
}

ClockSeconds CatalogUpdater::due_in() const {
  return last_check_ ? std::max(DAY - (core_.clock.monotonic() - *last_check_), ClockSeconds()) : ClockSeconds();
}

awaitable<void> CatalogUpdater::check(Plugins& changed) {
  const std::shared_ptr<const Index> index = co_await ask_for_index();
  if (!index) {
    co_return;
  }
  for (const CatalogStore::Key& key : co_await withdraw_by(index, changed)) {
    try {
      if (co_await bring(co_await next_turn(), key)) {
        changed.insert(key.first);
      }
    } catch (const InstallRefused&) {
      continue;  // the log has it, and the next check tries again
    }
  }
}

/// Null when there is none to go by.
awaitable<std::shared_ptr<const Index>> CatalogUpdater::ask_for_index() {
  const Sources& sources = core_.sources;
  const LocalCatalog::Last last = co_await sources.pool.run([local = core_.local] { return local.last(); });
  std::optional<CatalogService::Envelope> fresh;
  try {
    fresh = co_await sources.service.index(last.etag);
    is_reachable_ = true;
  } catch (const http::Failure& failure) {
    is_reachable_ = false;
    LOG.info("Catalogue: no index this time: {}", failure.what());
    co_return nullptr;
  } catch (const Damaged& error) {
    is_reachable_ = true;
    LOG.warning("Catalogue: the index is not taken: {}", error.what());
    co_return nullptr;
  }
  const Turn turn = co_await next_turn();
  co_return co_await sources.pool.run([local = core_.local, last = last.index, fresh = std::move(fresh)] {
    if (fresh) {
      return local.take(*fresh);
    }
    local.confirm();
    return last;
  });
}

/// Removes what the index doesn't have any more. Answers with what it has a newer version of.
awaitable<std::vector<CatalogStore::Key>> CatalogUpdater::withdraw_by(std::shared_ptr<const Index> index,
                                                                      Plugins& changed) {
  const Turn turn = co_await next_turn();
  LocalCatalog::Difference difference =
      co_await core_.sources.pool.run([local = core_.local, index] { return local.compare(*index); });
  for (const CatalogStore::Key& key : difference.withdrawn) {
    const auto& [plugin_id, entry] = key;
    try {
      co_await core_.sources.pool.run([local = core_.local, key] { local.store().remove(key); });
      LOG.info("Catalogue: entry {} of {} withdrawn", entry, plugin_id);
      changed.insert(plugin_id);
    } catch (const fs::filesystem_error& error) {
      LOG.warning("Catalogue: entry {} of {} is withdrawn but stays for now: {}", entry, plugin_id, error.what());
    }
  }
  co_return std::move(difference.outdated);
}

awaitable<void> CatalogUpdater::install(std::string plugin_id, std::string entry) {
  Turn turn = co_await next_turn();
  co_await tasks_.see_through(bring_in(std::move(turn), {std::move(plugin_id), std::move(entry)}));
}

awaitable<void> CatalogUpdater::bring_in(Turn turn, CatalogStore::Key key) {
  if (co_await bring(std::move(turn), key)) {
    announce({key.first});
  }
}

/// Waits until nobody else is at the recipes. Whoever leaves meanwhile holds up nobody behind.
awaitable<CatalogUpdater::Turn> CatalogUpdater::next_turn() {
  auto turn = std::make_unique<loop::Lock::Turn>(lock_);
  co_await turn->comes();
  co_return turn;
}

/// Installs what the last index has of an entry, and answers whether that wasn't there yet. Throws InstallRefused.
awaitable<bool> CatalogUpdater::bring(Turn turn, CatalogStore::Key key) {
  const Turn held = std::move(turn);  // which ends with this function; the parameter may live on
  const auto entry = co_await core_.sources.pool.run([local = core_.local, key] { return local.missing(key); });
  if (entry) {
    co_await catalog::install(core_.sources, core_.local.store(), *entry);
  }
  co_return entry.has_value();
}

void CatalogUpdater::announce(const Plugins& changed) const {
  if (changed.empty()) {
    return;
  }
  try {
    core_.changed(changed);
  } catch (const std::exception&) {
    LOG.because(std::current_exception())
        .error("Catalogue: the change to {} was not announced", fmt::join(changed, ", "));
  }
}

awaitable<JsonObject> CatalogUpdater::status() const {
  const CatalogStore::State state =
      co_await core_.sources.pool.run([local = core_.local] { return local.store().state(); });
  co_return JsonObject{
      {"enabled", core_.local.has_keys() && core_.enabled()},
      {"number", state.number == 0 ? Json() : Json(state.number)},
      {"checked_at", state.checked_at},
      {"reachable", is_reachable_},
  };
}

awaitable<Json> CatalogUpdater::fix_for(std::string plugin_id, std::string entry, std::int64_t version) const {
  return core_.sources.pool.run([local = core_.local, plugin_id = std::move(plugin_id), entry = std::move(entry),
                                 version] { return local.fix_for(plugin_id, entry, version); });
}

}  // namespace qv_core::catalog
