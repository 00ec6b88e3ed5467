/*
 * Fills a project's database with items whose keys and paths can be worked out again from their
 * numbers, which run from 0 to count - 1. SQLite's printf in write_items and the fmt patterns of
 * key_of and name_of must give the same text, so change them together.
 */
#pragma once

#include <fmt/core.h>

#include <cstdint>
#include <filesystem>
#include <string>

#include "qv_core/storage/project_db.hpp"

inline std::string key_of(std::int64_t number) {
  return fmt::format("https://www.site.example/albums/{:08}.jpg", number);
}
// A thousand files share a folder: 12345 gives "12/00012345.jpg".
inline std::string name_of(std::int64_t number) { return fmt::format("{}/{:08}.jpg", number / 1000, number); }

/// Writes items as earlier runs leave them. The person has looked at every second one.
inline void write_items(const std::filesystem::path& project_dir, std::int64_t count) {
  // The recursion starts with a row for 0 whatever the count, and the last WHERE drops it when the
  // count is 0.
  qv_core::storage::open_project_db(project_dir)
      .execute(R"(INSERT INTO item (key, plugin_id, state, created_at, updated_at, url, path, size, category, seq,
                                    landed_seq, seen_at)
      WITH RECURSIVE number(n) AS (SELECT 0 UNION ALL SELECT n + 1 FROM number WHERE n < ?1 - 1)
      SELECT printf('https://www.site.example/albums/%08d.jpg', n), 'site', 'done', '2026-01-01T00:00:00.000+00:00',
             '2026-01-01T00:00:00.000+00:00', printf('https://www.site.example/albums/%08d.jpg', n),
             printf('%d/%08d.jpg', n / 1000, n), 0, 'picture', n + 1, n + 1,
             iif(n % 2, '2026-01-02T00:00:00.000+00:00', NULL)
      FROM number WHERE ?1 > 0)",
               count);
}
