#pragma once

#include <atomic>
#include <cstddef>
#include <filesystem>
#include <list>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "qv_core/storage/database.hpp"

namespace qv_core::thumbs {

inline constexpr std::string_view THUMBS_DB_NAME = "thumbs.db";

/// Keeps the thumbnails of every project by the keys of its files, in a database in that project's own folder. It is a
/// cache: lost thumbnails are made again. Thread-safe; every call may block on the disk, or on another thread's call.
///
/// Throws DatabaseError if a cache can't be used. `write` also throws it if the project's folder is gone, since no
/// function here creates a folder. Throws std::filesystem::filesystem_error if a damaged cache can't be removed.
class ThumbStore {
 public:
  /// Returns `std::nullopt` if there is no such thumbnail. Creates no cache if there is none.
  std::optional<std::string> read(const std::filesystem::path& project_dir, std::string_view key);

  /// Stores a thumbnail. Does nothing if `is_dropped` is set by the time that the store is free to write.
  void write(const std::filesystem::path& project_dir, std::string_view key, std::string_view picture,
             const std::atomic<bool>& is_dropped);

  /// Removes these thumbnails, and leaves nothing of them in the cache's files. If that fails, as it may on a full
  /// disk, removes the project's whole cache.
  void remove(const std::filesystem::path& project_dir, std::span<const std::string> keys);

  /// Closes the project's cache, so that its folder can be removed.
  void release(const std::filesystem::path& project_dir);

  void close();

 private:
  /// How many caches stay open. A person looks at few projects at a time, and has hundreds.
  static constexpr std::size_t MAX_OPEN = 8;

  struct Cache {
    std::filesystem::path project_dir;
    storage::Database db;
  };

  // Call these with `mutex_` locked.
  auto with_cache(const std::filesystem::path& project_dir, const auto& work);
  storage::Database& open(const std::filesystem::path& project_dir);
  void close_cache(const std::filesystem::path& project_dir);
  void recreate(const std::filesystem::path& project_dir);

  std::mutex mutex_;
  std::list<Cache> open_caches_;  ///< most recently used first
  bool is_closed_ = false;
};

}  // namespace qv_core::thumbs
