#pragma once

#include <cstdint>
#include <filesystem>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

#include "qv_core/catalog/service.hpp"
#include "qv_core/catalog/store.hpp"

namespace qv_core::catalog {

/// A recipe isn't installed, and `what()` says why. One that was there before is still there.
class InstallRefused : public std::runtime_error {
 public:
  enum class Kind {
    FAILED,
    UNKNOWN,  ///< the catalogue has no such entry
    TOO_NEW,  ///< it needs a newer program
  };

  explicit InstallRefused(const std::string& reason, Kind kind = Kind::FAILED)
      : std::runtime_error(reason), kind_(kind) {}

  Kind kind() const { return kind_; }

 private:
  Kind kind_;
};

constexpr auto texts_of(InstallRefused::Kind) {
  return std::to_array<std::string_view>({"failed", "unknown", "too_new"});
}

/// The catalogue as far as it is on this machine: its last index, and the recipes that were installed by it. Here alone
/// they change, one change at a time, and never but as an index says that somebody trusted has signed.
///
/// Every call waits for the disk, so it belongs in the pool. What can't be read or written is a
/// std::filesystem::filesystem_error.
class LocalCatalog {
 public:
  using Key = CatalogStore::Key;

  /// The keys are PEM texts. Without any, no index is ever taken. Throws std::invalid_argument for one that is no key.
  LocalCatalog(std::filesystem::path folder, const std::vector<std::string>& keys);

  bool has_keys() const { return !keys_.empty(); }

  /// Before anything else: tidies up after an earlier launch that was killed, and takes the catalogue that has come
  /// with the program, if that is newer.
  void begin(const std::filesystem::path& snapshot);

  /// An index that is fit to go by, and the tag that the service gave it.
  struct Last {
    std::shared_ptr<const Index> index{};  ///< null when there is none, or it doesn't read any more
    std::optional<std::string> etag{};
  };
  Last last() const;

  /// What an answer of the service has changed, and what is still to be done.
  struct Changes {
    std::set<std::string> withdrawn{};  ///< plug-ins that have lost a recipe, since the index has dropped it
    std::vector<Key> outdated{};
  };

  /// Goes by the fresh index, or without one by the last, which the service has confirmed. A fresh one that is refused
  /// changes nothing.
  Changes follow(const Last& last, const std::optional<CatalogService::Envelope>& fresh);

  /// The entry that has to be installed so that its plug-in has it; nothing if that is so already. Throws
  /// InstallRefused.
  std::optional<Entry> missing(const Key& key) const;

  /// A new folder for the files of a recipe, which is to be dropped in the end.
  std::filesystem::path staging(std::string_view entry) const { return store_.staging(entry); }
  void drop(const std::filesystem::path& folder);

  /// Puts such a folder in the entry's place, unless the entry isn't missing any more. Throws InstallRefused.
  void put(const Entry& entry, const std::filesystem::path& folder);

  CatalogStore::State state() const { return store_.state(); }

  /// A newer version of the entry that only a newer program can take, as its "version" and the program's that it
  /// "requires". Null when there is none.
  qv_sdk::text::Json fix_for(std::string_view plugin_id, std::string_view entry, std::int64_t version) const;

 private:
  std::optional<Index> last_index() const;
  void accept_snapshot(const std::filesystem::path& snapshot) const;
  std::shared_ptr<const Index> accept(const CatalogService::Envelope& envelope) const;
  void confirm() const;
  bool withdraw(const Key& key) const;

  const CatalogStore store_;
  std::vector<RsaPublicKey> keys_;
  std::mutex changing_;
};

}  // namespace qv_core::catalog
