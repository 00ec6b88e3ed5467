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

/// The thumbnails of every project, each in that project's own folder, by the keys of its files. It is a cache: what is
/// lost is made anew. Any thread may use it, and every call may wait for the disk or for another thread's call.
///
/// Failures are DatabaseErrors. One is a project whose folder is gone: nothing here makes a folder.
class ThumbStore {
 public:
  /// Makes nothing when there is no such thumbnail, or no cache.
  std::optional<std::string> read(const std::filesystem::path& project_dir, std::string_view key);

  /// Writes nothing if it `is_dropped` by the time that it would.
  void write(const std::filesystem::path& project_dir, std::string_view key, std::string_view picture,
             const std::atomic<bool>& is_dropped);

  /// Leaves nothing of these pictures in the cache's files. If that fails, as it may on a full disk, the whole cache is
  /// begun anew.
  void remove(const std::filesystem::path& project_dir, std::span<const std::string> keys);

  /// Lets go of the project's cache, so that its folder can be removed.
  void release(const std::filesystem::path& project_dir);

  void close();

 private:
  /// A person looks at few projects at a time, and has hundreds.
  static constexpr std::size_t MOST_OPEN = 8;

  struct Cache {
    std::filesystem::path project_dir;
    storage::Database db;
  };

  // Of whoever has the lock.
  auto with_cache(const std::filesystem::path& project_dir, const auto& work);
  storage::Database& open(const std::filesystem::path& project_dir);
  void forget(const std::filesystem::path& project_dir);
  void begin_anew(const std::filesystem::path& project_dir);

  std::mutex mutex_;
  std::list<Cache> open_;  ///< the one that was used last comes first
  bool is_closed_ = false;
};

}  // namespace qv_core::thumbs
