#include "qv_core/run/missing_files.hpp"

#include <algorithm>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "qv_core/storage/project_db.hpp"
#include "qv_sdk/platform/disks.hpp"
#include "qv_sdk/platform/real_path.hpp"
#include "qv_sdk/text/split.hpp"
#include "qv_sdk/text/unicode.hpp"
#include "qv_sdk/text/utf8.hpp"

namespace qv_core::run {
namespace {

namespace fs = std::filesystem;

/// The names of what is in the folders of a destination. Each folder is read once and whole: of a million files, a
/// share tells the names much faster than it answers for each.
class Listings {
 public:
  Listings(const fs::path& destination, qv_sdk::NameRules names)
      : destination_(qv_sdk::platform::real_path(destination)), names_(std::move(names)) {}

  /// Also returns true if the folder can't be read, or if a link leads to another disk, which may not answer.
  bool contains(std::string_view path) {
    const std::string_view name = qv_sdk::text::after_last(path, "/");
    const std::string_view folder = path.substr(0, path.size() - name.size());
    auto listing = folders_.find(folder);
    if (listing == folders_.end()) {
      listing = folders_.emplace(folder, read(destination_ / qv_sdk::text::to_path(folder))).first;
    }
    return !listing->second || std::ranges::binary_search(*listing->second, hash_of(name));
  }

 private:
  using Listing = std::optional<std::vector<std::size_t>>;  ///< sorted hashes: a million names would take 100 MB

  Listing read(const fs::path& folder) const {
    if (mounts_.path_on_other_disk(folder)) {
      return std::nullopt;
    }
    std::vector<std::size_t> found;
    std::error_code error;
    for (fs::directory_iterator entry(folder, error), end; !error && entry != end; entry.increment(error)) {
      found.push_back(hash_of(qv_sdk::text::after_last(entry->path().native(), "/")));
    }
    std::ranges::sort(found);
    const bool is_there = error != std::errc::no_such_file_or_directory && error != std::errc::not_a_directory;
    return error && is_there ? std::nullopt : Listing(std::move(found));
  }

  /// Some disks list a name decomposed that was created composed.
  std::size_t hash_of(std::string_view name) const {
    return std::hash<std::string>()(qv_sdk::text::composed(names_.fold(name)));
  }

  const fs::path destination_;
  const qv_sdk::NameRules names_;
  const qv_sdk::platform::Mounts mounts_;
  std::map<std::string, Listing, std::less<>> folders_;
};

}  // namespace

/// An index has all paths. The rows themselves take ten times as long, so only those of missing files are read.
std::int64_t count_missing_files(storage::Database& project_db, std::string_view plugin_id, const fs::path& destination,
                                 const qv_sdk::NameRules& names, std::string_view until) {
  Listings listings(destination, names);
  std::int64_t missing = 0;
  for (const storage::Row& row : project_db.query("SELECT path, rowid FROM item WHERE path > ''")) {
    if (!listings.contains(row.get<std::string_view>(0))) {
      missing += project_db.value<std::int64_t>(
          "SELECT COUNT(*) FROM item WHERE rowid = ? AND plugin_id = ? AND state = ? AND updated_at < ?",
          row.get<std::int64_t>(1), plugin_id, storage::ItemState::DONE, until);
    }
  }
  return missing;
}

}  // namespace qv_core::run
