/*
 * Reads and updates the thumbnail columns of the `item` table. Noting an outcome copies the row's
 * `updated_at` into `thumb_at` or `thumb_failed_at`. Once `updated_at` moves on, the copy differs
 * and the outcome is out of date, without any column being reset. `thumb_state` and `note` keep to
 * one plug-in, while `representatives` looks at the files of all.
 */
#include "qv_core/run/thumb_records.hpp"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include "qv_sdk/categories.hpp"

namespace qv_core::run {

using storage::Row;
using MaybeText = std::optional<std::string>;

std::optional<ThumbState> ThumbRecords::thumb_state(std::string_view key) const {
  for (const Row& row : db_.query("SELECT state, path, updated_at, thumb_at, thumb_failed_at FROM item "
                                  "WHERE key = ? AND plugin_id = ?",
                                  key, plugin_id_)) {
    return ThumbState{.state = row.get<storage::ItemState>("state"),
                      .path = row.get<MaybeText>("path"),
                      .updated_at = row.get<std::string>("updated_at"),
                      .thumb_at = row.get<MaybeText>("thumb_at"),
                      .thumb_failed_at = row.get<MaybeText>("thumb_failed_at")};
  }
  return std::nullopt;
}

void ThumbRecords::note(std::span<const Outcome> outcomes) {
  db_.transaction([&] {
    for (const Outcome& outcome : outcomes) {
      note(outcome);
    }
  });
}

void ThumbRecords::note(const Outcome& outcome) {
  const auto& [key, found] = outcome;
  // `set` becomes part of the SQL text, so it has to be a constant of this method, while the
  // values are bound. The key and the plug-in come last, as their placeholders do.
  const auto update = [&](std::string_view set, const auto&... values) {
    db_.execute(fmt::format("UPDATE item SET {} WHERE key = ? AND plugin_id = ?", set), values..., key, plugin_id_);
  };
  // One column gets the version and the other is emptied in the same statement, so no row is left
  // both fresh and refused.
  update(found.has_picture ? "thumb_at = updated_at, thumb_failed_at = NULL"
                           : "thumb_failed_at = updated_at, thumb_at = NULL");
  if (found.has_measures()) {
    update("width = ?, height = ?, duration = ?", found.width, found.height, found.duration);
  }
  if (found.audio_only) {
    update("category = ?", qv_sdk::FileCategory::AUDIO);
  }
}

std::vector<ThumbRecords::Representative> ThumbRecords::representatives(std::span<const std::string_view> extensions,
                                                                        std::size_t limit) const {
  std::vector<std::string> patterns;
  for (const std::string_view extension : extensions) {
    patterns.push_back(fmt::format("%.{}", extension));
  }
  // Two extensions give "path LIKE ? OR path LIKE ?". The query puts this in brackets, since AND
  // would otherwise bind to the last pattern alone.
  const std::vector<std::string_view> conditions(patterns.size(), "path LIKE ?");  // LIKE ignores case
  std::vector<Representative> found;
  // `IS NOT` also holds for a null `thumb_failed_at`, where `<>` would drop the files that never
  // failed. A null path matches no pattern, so `path` can be read as plain text.
  for (const Row& row :
       db_.query(fmt::format("SELECT key, path FROM item WHERE ({}) AND thumb_failed_at IS NOT updated_at "
                             "ORDER BY rowid LIMIT {}",
                             fmt::join(conditions, " OR "), limit),
                 patterns)) {
    found.push_back({row.get<std::string>("key"), row.get<std::string>("path")});
  }
  return found;
}

}  // namespace qv_core::run
