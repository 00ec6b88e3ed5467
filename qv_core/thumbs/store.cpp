/*
 * Keeps each project's pictures in an SQLite database in that project's folder, over a short list
 * of open connections. The public calls share one mutex, so a slow call for one project also holds
 * up those for others. Reads and writes go through `with_cache`, which gets its connection from
 * `open` and starts again with an empty database if the old one is damaged. Removal recovers on
 * its own, more strictly, since no picture may stay behind. After `close`, `open` throws.
 */
#include "qv_core/thumbs/store.hpp"

#include <algorithm>

#include "qv_core/storage/connection.hpp"
#include "qv_sdk/support/logger.hpp"

namespace qv_core::thumbs {
namespace {

namespace fs = std::filesystem;

constexpr qv_sdk::Logger LOG("qv_core.thumbs.store");

// Keys per transaction and per hold of the lock: 1,200 keys go as 500, 500 and 200.
constexpr std::size_t REMOVE_BATCH_SIZE = 500;

constexpr storage::Migration MIGRATIONS[] = {
    {1, "thumbnails by the keys of their files",
     [](storage::Database& db) {
       storage::apply_statements(db, {"CREATE TABLE thumb (key TEXT PRIMARY KEY, picture BLOB NOT NULL)"});
     }},
};

}  // namespace

/// Returns what `work` returns for the project's cache. If that is damaged, removes it, and calls `work` again with a
/// new one.
auto ThumbStore::with_cache(const fs::path& project_dir, const auto& work) {
  // `work` may run twice, so it must be harmless to repeat.
  try {
    return work(open(project_dir));
  } catch (const storage::DatabaseError& error) {
    // Other errors leave the file as it is and go to the caller, since good thumbnails shouldn't
    // be lost to them.
    if (!error.is_damage()) {
      throw;
    }
    LOG.because(std::current_exception()).warning("the thumbnails in {} are made anew", project_dir.string());
  }
  // Outside the `try`, so a second failure reaches the caller instead of starting another round.
  recreate(project_dir);
  return work(open(project_dir));
}

std::optional<std::string> ThumbStore::read(const fs::path& project_dir, std::string_view key) {
  const std::lock_guard lock(mutex_);
  // Without this check, `open` would create a database just to find nothing in it. If the disk
  // can't tell, the file counts as absent.
  if (std::error_code unknown; !fs::exists(project_dir / THUMBS_DB_NAME, unknown)) {
    return std::nullopt;
  }
  auto picture = with_cache(project_dir, [&](storage::Database& cache) {
    return cache.value<std::optional<storage::Blob>>("SELECT picture FROM thumb WHERE key = ?", key);
  });
  return picture ? std::optional(std::move(picture->bytes)) : std::nullopt;
}

void ThumbStore::write(const fs::path& project_dir, std::string_view key, std::string_view picture,
                       const std::atomic<bool>& is_dropped) {
  const std::lock_guard lock(mutex_);
  // Checked only with the lock held: a write that waited behind a `remove` would otherwise put
  // back a picture whose job has been dropped meanwhile.
  if (is_dropped) {
    return;
  }
  with_cache(project_dir, [&](storage::Database& cache) {
    return cache.execute("INSERT OR REPLACE INTO thumb (key, picture) VALUES (?, ?)", key,
                         storage::Blob{std::string(picture)});
  });
}

void ThumbStore::remove(const fs::path& project_dir, std::span<const std::string> keys) {
  const auto change = [&](const auto& work) {
    const std::lock_guard lock(mutex_);
    // Looked up anew for each batch, since the lock was free in between. After `recreate` there is
    // no file, so the later batches end here unless a write has made a new one.
    if (std::error_code unknown; !fs::exists(project_dir / THUMBS_DB_NAME, unknown)) {
      return;
    }
    try {
      work(open(project_dir));
    } catch (const storage::DatabaseError&) {
      LOG.because(std::current_exception()).warning("the thumbnails in {} are made anew", project_dir.string());
      // Any database error leads here, not only damage: losing the whole cache is better than
      // keeping a picture that should be gone.
      recreate(project_dir);
    }
  };
  while (!keys.empty()) {  // in batches, so that other threads get the lock in between
    const auto batch = keys.first(std::min(keys.size(), REMOVE_BATCH_SIZE));
    keys = keys.subspan(batch.size());
    change([&](storage::Database& cache) {
      cache.transaction([&] {
        std::ranges::for_each(batch, [&](const auto& key) { cache.execute("DELETE FROM thumb WHERE key = ?", key); });
      });
    });
  }
  // SQLite's log may still have the pictures.
  change([](storage::Database& cache) { cache.execute("PRAGMA wal_checkpoint(TRUNCATE)"); });
}

// The reference holds until the cache is closed or pushed off the list, so use it only while the
// lock is held.
storage::Database& ThumbStore::open(const fs::path& project_dir) {
  if (is_closed_) {
    throw storage::DatabaseError("the thumbnails are closed");
  }
  const auto found = std::ranges::find(open_caches_, project_dir, &Cache::project_dir);
  if (found != open_caches_.end()) {
    // Moves the list node to the front without touching the connection in it.
    open_caches_.splice(open_caches_.begin(), open_caches_, found);
    open_caches_.front().db.move_to_this_thread();
  } else {
    storage::Database db = storage::open_database(project_dir / THUMBS_DB_NAME, MIGRATIONS,
                                                  {.create_parents = false, .allow_exclusive_mode = true});
    db.execute("PRAGMA secure_delete = ON");    // otherwise a deleted picture stays readable in free pages
    db.execute("PRAGMA synchronous = NORMAL");  // a power cut may cost the last thumbnails, and nothing else
    // Listed only after both settings have succeeded, so a connection without them is never
    // reused.
    open_caches_.push_front({project_dir, std::move(db)});
    // A ninth cache closes the one at the back, which has been unused the longest.
    if (open_caches_.size() > MAX_OPEN) {
      open_caches_.pop_back();
    }
  }
  return open_caches_.front().db;
}

void ThumbStore::release(const fs::path& project_dir) {
  const std::lock_guard lock(mutex_);
  close_cache(project_dir);
}

void ThumbStore::close_cache(const fs::path& project_dir) {
  open_caches_.remove_if([&](const Cache& cache) { return cache.project_dir == project_dir; });
}

void ThumbStore::recreate(const fs::path& project_dir) {
  // The connection must be closed before its files are removed.
  close_cache(project_dir);
  // SQLite's log has to go with its database, or it could be taken for the log of the new one. A
  // file that doesn't exist is no error for `fs::remove`.
  for (const std::string_view suffix : {"", "-wal", "-shm"}) {
    fs::remove((project_dir / THUMBS_DB_NAME) += suffix);
  }
}

void ThumbStore::close() {
  const std::lock_guard lock(mutex_);
  is_closed_ = true;
  open_caches_.clear();
}

}  // namespace qv_core::thumbs
