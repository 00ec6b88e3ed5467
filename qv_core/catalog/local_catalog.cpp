/*
 * Decides which index counts on this machine and what it means for the installed recipes; the
 * store does the reading and writing. An index comes from the build or from the service, must pass
 * open_index, and is not replaced by one with a lower number. It is verified again whenever it is
 * read back from the disk. Applying it removes recipes that are no longer listed and reports those
 * with a newer version, which are then installed through put. The functions that change the
 * catalogue hold one mutex, and their private helpers rely on it.
 */
#include "qv_core/catalog/local_catalog.hpp"

#include <fmt/core.h>

#include <algorithm>
#include <iterator>

#include "qv_core/isotime.hpp"
#include "qv_sdk/semver.hpp"
#include "qv_sdk/support/files.hpp"
#include "qv_sdk/support/logger.hpp"
#include "qv_sdk/version.hpp"

namespace qv_core::catalog {
namespace {

namespace fs = std::filesystem;

constexpr qv_sdk::Logger LOG("qv_core.catalog.updater");

// Shared by apply, missing and fix_for, so that they agree on which entries this program can run.
bool is_too_new(const Entry& entry) { return qv_sdk::is_newer(entry.required, qv_sdk::VERSION); }

}  // namespace

LocalCatalog::LocalCatalog(fs::path folder, const std::vector<std::string>& keys) : store_(std::move(folder)) {
  // One key that doesn't load makes the constructor throw, even if the others are good.
  std::ranges::transform(keys, std::back_inserter(keys_), load_public_key);
}

void LocalCatalog::prepare(const fs::path& snapshot) {
  const std::scoped_lock lock(mutex_);
  // Leftovers that can't be cleaned up are only logged, so they don't keep the snapshot from being
  // accepted.
  try {
    store_.settle();
  } catch (const fs::filesystem_error& error) {
    LOG.warning("Catalogue: what the last launch has left stays: {}", error.what());
  }
  // Without keys open_index would refuse the snapshot anyway, and log a warning at each launch.
  if (has_keys()) {
    accept_snapshot(snapshot);
  }
}

void LocalCatalog::accept_snapshot(const fs::path& snapshot) const {
  std::string envelope;
  try {
    envelope = qv_sdk::read_file(snapshot / "index.json");
  } catch (const fs::filesystem_error&) {
    return;  // the program ships without one
  }
  try {
    const Index index = open_index(envelope, keys_);
    // Only a higher number is taken: with index 42 accepted, a build with 42 or 41 changes
    // nothing.
    if (const CatalogStore::State state = store_.state(); index.number > state.number) {
      // The service has given no ETag for this copy, so none is stored. The time of the last check
      // is kept, because reading the build's copy is no check with the service.
      store_.accept(envelope, index, std::nullopt, state.checked_at);
      LOG.info("Catalogue: index {} taken from the build", index.number);
    }
  } catch (const std::runtime_error& error) {
    LOG.warning("Catalogue: the build's copy is not taken: {}", error.what());
  }
}

/// Returns `std::nullopt` before there was an index. Verifies the signature each time, since any program can change the
/// file. Throws IndexRefused.
std::optional<Index> LocalCatalog::last_index() const {
  std::optional<std::string> envelope;
  try {
    envelope = store_.accepted();
  } catch (const fs::filesystem_error& error) {
    // Callers treat a file that can't be read like an index that isn't valid, so both arrive as
    // IndexRefused.
    throw IndexRefused(error.what());
  }
  return envelope ? std::optional(open_index(*envelope, keys_)) : std::nullopt;
}

LocalCatalog::LastIndex LocalCatalog::last() const {
  try {
    if (std::optional<Index> index = last_index()) {
      return {std::make_shared<const Index>(*std::move(index)), store_.state().etag};
    }
  } catch (const IndexRefused& refusal) {
    LOG.warning("Catalogue: the index taken last does not read: {}", refusal.what());
  }
  // The ETag is left out along with the index. Sent alone, it could bring the answer "unchanged"
  // for an index that can't be used.
  return {};
}

LocalCatalog::Changes LocalCatalog::apply(const LastIndex& last,
                                          const std::optional<CatalogClient::Envelope>& new_envelope) {
  const std::scoped_lock lock(mutex_);
  Changes changes;
  // Null in two cases: the new index was refused, or the service confirmed one that `last` doesn't
  // hold. Neither gives grounds to remove anything, so apply stops there.
  const std::shared_ptr<const Index> index = new_envelope ? accept(*new_envelope) : last.index;
  if (!index) {
    return changes;
  }
  // accept stores the time of the check itself, so only a confirmed index needs this.
  if (!new_envelope) {
    note_check();
  }
  // Goes through what is on the disk, not through the index, so listed recipes that aren't
  // installed are not reported.
  for (const Key& key : store_.folders()) {
    const Entry* const entry = index->find(key.first, key.second);
    if (entry == nullptr) {
      if (remove_withdrawn(key)) {
        changes.withdrawn.insert(key.first);
      }
    } else if (const auto installed = store_.installed_version(key);
               installed && *installed < entry->version && !is_too_new(*entry)) {
      changes.outdated.push_back(key);
    }
  }
  return changes;
}

/// Returns null if the index is refused.
std::shared_ptr<const Index> LocalCatalog::accept(const CatalogClient::Envelope& envelope) const try {
  auto index = std::make_shared<const Index>(open_index(envelope.bytes, keys_));
  const std::int64_t last = store_.state().number;
  // An older index has a valid signature too, so only its number gives it away. An equal number is
  // accepted and stored again, which renews the ETag and the time of the check.
  if (index->number < last) {
    LOG.warning("Catalogue: index {} is older than {} taken before; not taken", index->number, last);
    return nullptr;
  }
  store_.accept(envelope.bytes, *index, envelope.etag, utc_stamp(utc_now()));
  if (index->number != last) {
    LOG.info("Catalogue: index {} taken (published {})", index->number, index->published);
  }
  return index;
} catch (const IndexRefused& refusal) {
  // Catches refusals only. A disk error while storing the index goes up to the caller of apply.
  LOG.warning("Catalogue: the index is not taken: {}", refusal.what());
  return nullptr;
}

// Reads the whole state and writes it back with one field changed, so the number and ETag survive.
// apply's lock keeps another change from coming in between.
void LocalCatalog::note_check() const {
  CatalogStore::State state = store_.state();
  state.checked_at = utc_stamp(utc_now());
  store_.write_state(state);
}

/// Returns false if the recipe can't be removed now.
bool LocalCatalog::remove_withdrawn(const Key& key) const {
  const auto& [plugin_id, entry] = key;
  try {
    store_.remove(key);
  } catch (const fs::filesystem_error& error) {
    // The failure ends here so that apply can go on with the other recipes. The folder is still
    // there, so the next apply tries again.
    LOG.warning("Catalogue: entry {} of {} is withdrawn but stays for now: {}", entry, plugin_id, error.what());
    return false;
  }
  LOG.info("Catalogue: entry {} of {} withdrawn", entry, plugin_id);
  return true;
}

// Takes no lock, because put calls it while holding the mutex, and locking a std::mutex twice on
// one thread is undefined behaviour.
std::optional<Entry> LocalCatalog::missing(const Key& key) const {
  std::optional<Index> index;
  try {
    index = last_index();
  } catch (const IndexRefused& refusal) {
    throw InstallRefused(fmt::format("the index taken last does not read: {}", refusal.what()));
  }
  const auto& [plugin_id, number] = key;
  const Entry* const entry = index ? index->find(plugin_id, number) : nullptr;
  if (entry == nullptr) {
    throw InstallRefused(fmt::format("entry {} of {} is not in the catalogue", number, plugin_id),
                         InstallRefused::Kind::UNKNOWN);
  }
  // Checked before the installed version, so an entry that needs a newer program throws even if
  // that version is already on the disk.
  if (is_too_new(*entry)) {
    throw InstallRefused(fmt::format("it needs Quivane {} or newer", entry->required), InstallRefused::Kind::TOO_NEW);
  }
  const auto installed = store_.installed_version(key);
  // With 4 listed, an installed 3 returns the entry and an installed 4 or 5 returns nothing. The
  // entry is copied, since the index it points into ends with this function.
  return installed && *installed >= entry->version ? std::nullopt : std::optional(*entry);
}

void LocalCatalog::put(const Entry& entry, const fs::path& folder) {
  // The check and the installation share one lock, so apply can't withdraw the entry between them.
  const std::scoped_lock lock(mutex_);
  if (missing({entry.plugin, entry.entry})) {  // the index may have dropped it since it was asked for
    store_.put(entry, folder);
  }
}

void LocalCatalog::remove_staging(const fs::path& folder) {
  const std::scoped_lock lock(mutex_);
  store_.remove_staging(folder);
}

qv_sdk::text::Json LocalCatalog::fix_for(std::string_view plugin_id, std::string_view entry,
                                         std::int64_t version) const {
  std::optional<Index> index;
  try {
    index = last_index();
  } catch (const IndexRefused&) {
    return {};
  }
  const Entry* const listed = index ? index->find(plugin_id, entry) : nullptr;
  // For version 3, a listed 4 gives an answer only if this program is too old for it. If it could
  // run 4, the result is null, as it is for an entry that isn't listed or an index that doesn't
  // read.
  if (listed == nullptr || listed->version <= version || !is_too_new(*listed)) {
    return {};
  }
  return qv_sdk::text::JsonObject{{"version", listed->version}, {"requires", listed->required}};
}

}  // namespace qv_core::catalog
