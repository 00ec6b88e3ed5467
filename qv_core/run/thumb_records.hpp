#pragma once

#include <cstddef>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "qv_core/storage/project_db.hpp"
#include "qv_core/thumbs/request.hpp"

namespace qv_core::run {

/// What the records have about an item's thumbnail. A file's version is the moment of its last change. Once there is a
/// newer one, the thumbnail isn't shown any more, and a file that held no picture is worth another try.
struct ThumbState {
  storage::ItemState state;
  std::optional<std::string> path;  ///< from the destination folder
  std::string updated_at;
  std::optional<std::string> thumb_at;         ///< the version that the stored thumbnail was made of
  std::optional<std::string> thumb_failed_at;  ///< the version that had no picture in it

  bool has_file() const { return state == storage::ItemState::DONE && path && !path->empty(); }
  bool fresh() const { return thumb_at == updated_at; }
  bool refused() const { return thumb_failed_at == updated_at; }
};

/// Reads and writes what a project's database has about the thumbnails of one plug-in's files. Writing that doesn't
/// change a file's version.
class ThumbRecords {
 public:
  ThumbRecords(storage::Database& project_db, std::string plugin_id)
      : db_(project_db), plugin_id_(std::move(plugin_id)) {}

  std::optional<ThumbState> thumb_state(std::string_view key) const;

  struct Outcome {
    std::string key;
    thumbs::MediaProperties found;
  };

  /// Stores outcomes for the present versions of the files, in one commit. The measures of a file are replaced
  /// together, or not at all if there are no new ones.
  void note(std::span<const Outcome> outcomes);

  struct Representative {
    std::string key;
    std::string path;  ///< from the destination folder
  };

  /// Returns the first `limit` files of any plug-in that have one of these extensions, and aren't known to hold no
  /// picture. They stay the same from run to run, or a card would look like another project's.
  std::vector<Representative> representatives(std::span<const std::string_view> extensions, std::size_t limit) const;

 private:
  void note(const Outcome& outcome);

  storage::Database& db_;
  std::string plugin_id_;
};

}  // namespace qv_core::run
