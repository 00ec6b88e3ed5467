#pragma once

#include <cstdint>
#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "qv_core/catalog/service.hpp"
#include "qv_core/catalog/store.hpp"

namespace qv_core::catalog {

/// What is on this machine of the catalogue, and what its index says about that. The index is opened at every call,
/// since the file is anybody's to change. As with the store, call all of it in the pool, where copies serve as well;
/// and as there, what can't be read or written is a std::filesystem::filesystem_error.
class LocalCatalog {
 public:
  /// An index counts if one of the keys has signed it; without any, nothing is ever taken. They are PEM texts. Throws
  /// std::invalid_argument for one that is no key.
  LocalCatalog(CatalogStore store, const std::vector<std::string>& keys);

  const CatalogStore& store() const { return store_; }
  bool has_keys() const { return !keys_.empty(); }

  /// Takes the catalogue that has come with the program, where that is newer.
  void take_snapshot(const std::filesystem::path& snapshot) const;

  /// An index that is fit to go by, and the tag that the service gave it.
  struct Last {
    std::shared_ptr<const Index> index{};  ///< null when there is none, or it doesn't read any more
    std::optional<std::string> etag{};
  };
  Last last() const;

  /// Notes that it is still the newest one.
  void confirm() const;

  /// Takes a newer one, or the same again. Null for one that isn't to be used.
  std::shared_ptr<const Index> take(const CatalogService::Envelope& envelope) const;

  /// The entry that has to be installed so that its plug-in has it; nothing if that is so already. Throws
  /// InstallRefused.
  std::optional<Entry> missing(const CatalogStore::Key& key) const;

  /// How what is installed differs from an index.
  struct Difference {
    std::vector<CatalogStore::Key> withdrawn{};
    std::vector<CatalogStore::Key> outdated{};
  };
  Difference compare(const Index& index) const;

  /// The version of an entry that would follow this one, if the program weren't too old for it, and the program's that
  /// it needs; null otherwise.
  qv_sdk::text::Json fix_for(std::string_view plugin_id, std::string_view entry, std::int64_t version) const;

 private:
  std::optional<Index> last_index() const;

  CatalogStore store_;
  std::vector<RsaPublicKey> keys_;
};

}  // namespace qv_core::catalog
