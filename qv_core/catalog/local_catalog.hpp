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

#include "qv_core/catalog/client.hpp"
#include "qv_core/catalog/store.hpp"

namespace qv_core::catalog {

/// A recipe can't be installed, and `what()` says why. A version that was installed before stays.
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

/// The catalogue on this machine: the last accepted index, and the recipes that are installed from it. They are changed
/// only through this class, one change at a time, and only as an index says that a trusted key has signed.
///
/// Thread-safe. All functions but `has_keys` block on the disk, so call them on the pool. They throw a
/// std::filesystem::filesystem_error for what can't be read or written.
class LocalCatalog {
 public:
  using Key = CatalogStore::Key;

  /// `keys` are PEM texts. Without any, no index is ever accepted. Throws std::invalid_argument if one isn't a key that
  /// can be trusted.
  LocalCatalog(std::filesystem::path folder, const std::vector<std::string>& keys);

  bool has_keys() const { return !keys_.empty(); }

  /// Call this before anything else. Cleans up after an earlier launch that was killed, and accepts the index in
  /// `snapshot`, the catalogue that ships with the program, if it is newer.
  void prepare(const std::filesystem::path& snapshot);

  /// The last accepted index, and the ETag that the service gave it.
  struct LastIndex {
    std::shared_ptr<const Index> index{};  ///< null if there is none, or if it is no longer valid
    std::optional<std::string> etag{};
  };
  LastIndex last() const;

  /// What `apply` has removed, and which installed recipes have a newer version that this program can install.
  struct Changes {
    std::set<std::string> withdrawn{};  ///< plug-ins that have lost a recipe, since the index no longer lists it
    std::vector<Key> outdated{};
  };

  /// Applies a response of the service: accepts the new index or, without one, goes by `last`, which the service has
  /// confirmed. Removes the recipes that the index no longer lists. A new index that is refused changes nothing.
  Changes apply(const LastIndex& last, const std::optional<CatalogClient::Envelope>& new_envelope);

  /// Returns the entry of the last index if it still has to be installed, and `std::nullopt` if that version or a newer
  /// one is installed. Throws InstallRefused if the index doesn't list it or isn't valid, or if it needs a newer
  /// program.
  std::optional<Entry> missing(const Key& key) const;

  /// Creates a folder for the files of a recipe, and returns its path. The caller passes it to `remove_staging` in the
  /// end, also after `put`.
  std::filesystem::path staging(std::string_view entry) const { return store_.staging(entry); }
  void remove_staging(const std::filesystem::path& folder);

  /// Installs the recipe from a folder that `staging` has created, unless the entry isn't `missing` any more. Throws
  /// InstallRefused as `missing` does.
  void put(const Entry& entry, const std::filesystem::path& folder);

  CatalogStore::State state() const { return store_.state(); }

  /// If the entry has a newer version that only a newer program can install, returns that "version" and the program's
  /// version that it "requires". Otherwise returns null.
  qv_sdk::text::Json fix_for(std::string_view plugin_id, std::string_view entry, std::int64_t version) const;

 private:
  std::optional<Index> last_index() const;
  void accept_snapshot(const std::filesystem::path& snapshot) const;
  std::shared_ptr<const Index> accept(const CatalogClient::Envelope& envelope) const;
  void note_check() const;
  bool remove_withdrawn(const Key& key) const;

  const CatalogStore store_;
  std::vector<RsaPublicKey> keys_;
  std::mutex mutex_;
};

}  // namespace qv_core::catalog
