#include "qv_core/catalog/local_catalog.hpp"

#include <fmt/core.h>

#include <algorithm>
#include <chrono>
#include <iterator>

#include "qv_core/catalog/install.hpp"
#include "qv_core/isotime.hpp"
#include "qv_sdk/semver.hpp"
#include "qv_sdk/support/files.hpp"
#include "qv_sdk/support/logger.hpp"
#include "qv_sdk/version.hpp"

namespace qv_core::catalog {
namespace {

namespace fs = std::filesystem;

constexpr qv_sdk::Logger LOG("qv_core.catalog.updater");

std::string now() { return utc_stamp(std::chrono::floor<std::chrono::microseconds>(std::chrono::system_clock::now())); }

bool is_too_new(const Entry& entry) { return qv_sdk::is_newer(entry.required, qv_sdk::VERSION); }

}  // namespace

LocalCatalog::LocalCatalog(CatalogStore store, const std::vector<std::string>& keys) : store_(std::move(store)) {
  std::ranges::transform(keys, std::back_inserter(keys_), load_public_key);
}

void LocalCatalog::take_snapshot(const fs::path& snapshot) const {
  std::string envelope;
  try {
    envelope = qv_sdk::read_file(snapshot / "index.json");
  } catch (const fs::filesystem_error&) {
    return;  // none has come
  }
  try {
    const Index index = open_index(envelope, keys_);
    if (const CatalogStore::State state = store_.state(); index.number > state.number) {
      store_.accept(envelope, index, std::nullopt, state.checked_at);
      LOG.info("Catalogue: index {} taken from the build", index.number);
    }
  } catch (const std::runtime_error& error) {
    LOG.warning("Catalogue: the build's copy is not taken: {}", error.what());
  }
}

/// Nothing before there was any. Throws IndexRefused.
std::optional<Index> LocalCatalog::last_index() const {
  std::optional<std::string> envelope;
  try {
    envelope = store_.accepted();
  } catch (const fs::filesystem_error& error) {
    throw IndexRefused(error.what());
  }
  return envelope ? std::optional(open_index(*envelope, keys_)) : std::nullopt;
}

LocalCatalog::Last LocalCatalog::last() const {
  try {
    if (std::optional<Index> index = last_index()) {
      return {std::make_shared<const Index>(*std::move(index)), store_.state().etag};
    }
  } catch (const IndexRefused& refusal) {
    LOG.warning("Catalogue: the index taken last does not read: {}", refusal.what());
  }
  return {};
}

void LocalCatalog::confirm() const {
  CatalogStore::State state = store_.state();
  state.checked_at = now();
  store_.write_state(state);
}

std::shared_ptr<const Index> LocalCatalog::take(const CatalogService::Envelope& envelope) const try {
  auto index = std::make_shared<const Index>(open_index(envelope.bytes, keys_));
  const std::int64_t last = store_.state().number;
  if (index->number < last) {
    LOG.warning("Catalogue: index {} is older than {} taken before; not taken", index->number, last);
    return nullptr;
  }
  store_.accept(envelope.bytes, *index, envelope.etag, now());
  if (index->number != last) {
    LOG.info("Catalogue: index {} taken (published {})", index->number, index->published);
  }
  return index;
} catch (const IndexRefused& refusal) {
  LOG.warning("Catalogue: the index is not taken: {}", refusal.what());
  return nullptr;
}

std::optional<Entry> LocalCatalog::missing(const CatalogStore::Key& key) const {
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
  if (is_too_new(*entry)) {
    throw InstallRefused(fmt::format("it needs Quivane {} or newer", entry->required), InstallRefused::Kind::TOO_NEW);
  }
  const auto installed = store_.installed();
  const auto present = installed.find(key);
  return present != installed.end() && present->second >= entry->version ? std::nullopt : std::optional(*entry);
}

LocalCatalog::Difference LocalCatalog::compare(const Index& index) const {
  Difference difference;
  const auto installed = store_.installed();
  for (const CatalogStore::Key& key : store_.folders()) {
    const Entry* const entry = index.find(key.first, key.second);
    if (entry == nullptr) {
      difference.withdrawn.push_back(key);
      continue;
    }
    const auto present = installed.find(key);
    if (present != installed.end() && entry->version > present->second && !is_too_new(*entry)) {
      difference.outdated.push_back(key);
    }
  }
  return difference;
}

qv_sdk::text::Json LocalCatalog::fix_for(std::string_view plugin_id, std::string_view entry,
                                         std::int64_t version) const {
  const std::shared_ptr<const Index> index = last().index;
  const Entry* const listed = index ? index->find(plugin_id, entry) : nullptr;
  if (listed == nullptr || listed->version <= version || !is_too_new(*listed)) {
    return {};
  }
  return qv_sdk::text::JsonObject{{"version", listed->version}, {"requires", listed->required}};
}

}  // namespace qv_core::catalog
