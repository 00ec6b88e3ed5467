#include "qv_core/catalog/updater.hpp"

#include <fmt/ranges.h>

#include <algorithm>
#include <utility>

#include "qv_core/isotime.hpp"
#include "qv_sdk/loop/closing.hpp"
#include "qv_sdk/loop/ending.hpp"
#include "qv_sdk/semver.hpp"
#include "qv_sdk/support/files.hpp"
#include "qv_sdk/support/logger.hpp"
#include "qv_sdk/version.hpp"

namespace qv_core::catalog {
namespace {

namespace fs = std::filesystem;
namespace http = qv_sdk::http;
using Keys = std::vector<RsaPublicKey>;
using Envelope = CatalogService::Envelope;
using qv_sdk::text::Json;
using qv_sdk::text::JsonObject;

constexpr qv_sdk::Logger LOG("qv_core.catalog.updater");

constexpr ClockSeconds DAY{86400.0};
constexpr ClockSeconds MIN_SLEEP{60.0};

bool is_too_new(const Entry& entry) { return qv_sdk::is_newer(entry.required, qv_sdk::VERSION); }

// All of these wait for the disk, and belong in the pool.

/// The index that was taken last, if any was. It is checked each time: the file is anybody's to change. Throws
/// IndexRefused.
std::optional<Index> last_index(const CatalogStore& store, const Keys& keys) {
  const std::optional<std::string> envelope = store.accepted();
  return envelope ? std::optional(open_index(*envelope, keys)) : std::nullopt;
}

/// The entry that must be installed so that the plug-in has it; nothing when it does. Throws InstallRefused.
std::optional<Entry> missing(const CatalogStore& store, const Keys& keys, const CatalogStore::Key& key) {
  std::optional<Index> index;
  try {
    index = last_index(store, keys);
  } catch (const IndexRefused& refusal) {
    throw InstallRefused(fmt::format("the index taken last does not read: {}", refusal.what()));
  }
  const auto& [plugin_id, number] = key;
  const Entry* const entry = index ? index->find(plugin_id, number) : nullptr;
  if (entry == nullptr) {
    throw InstallRefused(fmt::format("entry {} of {} is not in the catalogue", number, plugin_id),
                         InstallRefused::Kind::UNKNOWN);
  }
  if (is_too_new(*entry)) {
    throw InstallRefused(fmt::format("it needs Quivane {} or newer", entry->required), InstallRefused::Kind::TOO_NEW);
  }
  const auto installed = store.installed();
  const auto present = installed.find(key);
  return present != installed.end() && present->second >= entry->version ? std::nullopt : std::optional(*entry);
}

void settle(const CatalogStore& store) {
  try {
    store.settle();
  } catch (const fs::filesystem_error& error) {
    LOG.warning("Catalogue: what the last launch has left stays: {}", error.what());
  }
}

/// Takes the index that came with the program, where it is newer than the last one.
void take_snapshot(const CatalogStore& store, const Keys& keys, const fs::path& snapshot) {
  std::string envelope;
  try {
    envelope = qv_sdk::read_file(snapshot / "index.json");
  } catch (const fs::filesystem_error&) {
    return;  // none has come
  }
  try {
    const Index index = open_index(envelope, keys);
    if (const CatalogStore::State state = store.state(); index.number > state.number) {
      store.accept(envelope, index, std::nullopt, state.checked_at);
      LOG.info("Catalogue: index {} taken from the build", index.number);
    }
  } catch (const std::runtime_error& error) {
    LOG.warning("Catalogue: the build's copy is not taken: {}", error.what());
  }
}

std::string now() { return utc_stamp(std::chrono::floor<std::chrono::microseconds>(std::chrono::system_clock::now())); }

struct Last {
  std::shared_ptr<const Index> index;  ///< null when none can be used
  std::optional<std::string> etag;
};

/// An index that doesn't read any more is as good as none: the service must send it again.
Last last_taken(const CatalogStore& store, const Keys& keys) {
  try {
    if (std::optional<Index> index = last_index(store, keys)) {
      return {std::make_shared<const Index>(*std::move(index)), store.state().etag};
    }
  } catch (const IndexRefused& refusal) {
    LOG.warning("Catalogue: the index taken last does not read: {}", refusal.what());
  }
  return {};
}

void note_check(const CatalogStore& store) {
  CatalogStore::State state = store.state();
  state.checked_at = now();
  store.write_state(state);
}

/// Null for an index that isn't to be used.
std::shared_ptr<const Index> take(const CatalogStore& store, const Keys& keys, const Envelope& envelope) try {
  auto index = std::make_shared<const Index>(open_index(envelope.bytes, keys));
  const std::int64_t last = store.state().number;
  if (index->number < last) {
    LOG.warning("Catalogue: index {} is older than {} taken before; not taken", index->number, last);
    return nullptr;
  }
  store.accept(envelope.bytes, *index, envelope.etag, now());
  if (index->number != last) {
    LOG.info("Catalogue: index {} taken (published {})", index->number, index->published);
  }
  return index;
} catch (const IndexRefused& refusal) {
  LOG.warning("Catalogue: the index is not taken: {}", refusal.what());
  return nullptr;
}

/// What the disk has, against the index.
struct Difference {
  std::vector<CatalogStore::Key> withdrawn;
  std::vector<Entry> outdated;
};

Difference compare(const CatalogStore& store, const Index& index) {
  Difference difference;
  const auto installed = store.installed();
  for (const CatalogStore::Key& key : store.folders()) {
    const Entry* const entry = index.find(key.first, key.second);
    if (entry == nullptr) {
      difference.withdrawn.push_back(key);
      continue;
    }
    const auto present = installed.find(key);
    if (present != installed.end() && entry->version > present->second && !is_too_new(*entry)) {
      difference.outdated.push_back(*entry);
    }
  }
  return difference;
}

}  // namespace

CatalogUpdater::CatalogUpdater(Surroundings core)
    : core_(std::move(core)),
      tasks_(core_.executor, "the changes to recipes"),
      rhythm_("catalog-update", core_.clock, [this] { return beat(); }) {}

void CatalogUpdater::start() {
  tasks_.start(tidy_up());
  if (core_.keys.empty()) {
    LOG.info("Catalogue: this build carries no catalogue key; the catalogue is not checked");
    return;
  }
  rhythm_.start(core_.executor);
}

/// The first in the line: neither a check nor an install may come before it.
awaitable<void> CatalogUpdater::tidy_up() {
  const Turn turn = co_await next_turn();
  co_await core_.sources.pool.run([store = core_.sources.store, keys = core_.keys, snapshot = core_.sources.snapshot] {
    settle(store);
    if (!keys.empty()) {
      take_snapshot(store, keys, snapshot);
    }
  });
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
    try {
      co_await change(co_await next_turn(), [this](Plugins& changed) { return check(changed); });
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

/// Waits until nobody else is at the recipes. Whoever leaves meanwhile holds up nobody behind.
awaitable<CatalogUpdater::Turn> CatalogUpdater::next_turn() {
  auto turn = std::make_unique<loop::Lock::Turn>(lock_);
  co_await turn->comes();
  co_return turn;
}

/// Does the work, and then says whose recipes have changed, even if it has failed by then.
awaitable<void> CatalogUpdater::change(Turn turn, Work work) const {
  Plugins changed;
  co_await loop::finally(work(changed), [&]() -> awaitable<void> {
    turn.reset();
    announce(changed);
    co_return;
  });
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

awaitable<void> CatalogUpdater::install(std::string plugin_id, std::string entry) {
  const CatalogStore::Key key(std::move(plugin_id), std::move(entry));
  Turn turn = co_await next_turn();
  co_await tasks_.see_through(change(std::move(turn), [this, key](Plugins& changed) -> awaitable<void> {
    const auto entry = co_await core_.sources.pool.run(
        [store = core_.sources.store, keys = core_.keys, key] { return missing(store, keys, key); });
    if (entry) {
      co_await catalog::install(core_.sources, *entry);
      changed.insert(entry->plugin);
    }
  }));
}

awaitable<void> CatalogUpdater::check(Plugins& changed) {
  const std::shared_ptr<const Index> index = co_await ask_for_index();
  if (!index) {
    co_return;
  }
  const Difference difference =
      co_await core_.sources.pool.run([store = core_.sources.store, index] { return compare(store, *index); });
  for (const CatalogStore::Key& key : difference.withdrawn) {
    co_await withdraw(key, changed);
  }
  for (const Entry& entry : difference.outdated) {
    try {
      co_await catalog::install(core_.sources, entry);
      changed.insert(entry.plugin);
    } catch (const InstallRefused&) {
      continue;  // the log has it, and the next check tries again
    }
  }
}

/// Null when there is none to go by.
awaitable<std::shared_ptr<const Index>> CatalogUpdater::ask_for_index() {
  const Sources& sources = core_.sources;
  const Last last =
      co_await sources.pool.run([store = sources.store, keys = core_.keys] { return last_taken(store, keys); });
  std::optional<Envelope> fresh;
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
  co_return co_await sources.pool.run(
      [store = sources.store, keys = core_.keys, last = last.index, fresh = std::move(fresh)] {
        if (fresh) {
          return take(store, keys, *fresh);
        }
        note_check(store);
        return last;
      });
}

awaitable<void> CatalogUpdater::withdraw(CatalogStore::Key key, Plugins& changed) {
  const auto& [plugin_id, entry] = key;
  try {
    co_await core_.sources.pool.run([store = core_.sources.store, key] { store.remove(key); });
    LOG.info("Catalogue: entry {} of {} withdrawn", entry, plugin_id);
    changed.insert(plugin_id);
  } catch (const fs::filesystem_error& error) {
    LOG.warning("Catalogue: entry {} of {} is withdrawn but stays for now: {}", entry, plugin_id, error.what());
  }
}

awaitable<JsonObject> CatalogUpdater::status() const {
  const CatalogStore::State state =
      co_await core_.sources.pool.run([store = core_.sources.store] { return store.state(); });
  co_return JsonObject{
      {"enabled", !core_.keys.empty() && core_.enabled()},
      {"number", state.number == 0 ? Json() : Json(state.number)},
      {"checked_at", state.checked_at},
      {"reachable", is_reachable_},
  };
}

awaitable<Json> CatalogUpdater::fix_for(std::string plugin_id, std::string entry, std::int64_t version) const {
  return core_.sources.pool.run([store = core_.sources.store, keys = core_.keys, plugin_id = std::move(plugin_id),
                                 entry = std::move(entry), version]() -> Json {
    try {
      const std::optional<Index> index = last_index(store, keys);
      const Entry* const listed = index ? index->find(plugin_id, entry) : nullptr;
      if (listed == nullptr || listed->version <= version || !is_too_new(*listed)) {
        return {};
      }
      return JsonObject{{"version", listed->version}, {"requires", listed->required}};
    } catch (const IndexRefused&) {
      return {};
    }
  });
}

}  // namespace qv_core::catalog
