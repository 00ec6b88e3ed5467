#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "qv_core/run/counts.hpp"
#include "qv_core/storage/project_db.hpp"

namespace qv_core::run {

inline constexpr std::string_view ARRIVAL = "arrival";  ///< the order in which a plug-in has announced its files

inline constexpr std::int64_t MAX_PAGE_SIZE = 5000;  ///< in files, for a person as for a worker

/// Which files of a project a person looks at, and in which order. An unknown word is no error: no file has an unknown
/// state or category, and an unknown order is `ARRIVAL`.
struct Selection {
  std::optional<std::string> state{};     ///< by default, files that have landed
  bool unseen = false;                    ///< only files that aren't marked as seen
  bool favorite = false;                  ///< only files that are marked as favorites
  std::optional<std::string> category{};  ///< one or more, separated by commas
  std::optional<std::string> search{};    ///< words that must all occur in the path, or in the name that stands for it
  std::string order = std::string(ARRIVAL);
  bool descending = false;

  /// Whether a run works on the project. Otherwise nothing is in flight, and what a killed core has left so is shown as
  /// pending.
  bool is_running = true;
};

/// One page of the selected files. With `since`, it has only files that landed after that landing, in the order in
/// which they did.
struct Page {
  std::optional<std::int64_t> since{};  ///< the number of a landing
  std::int64_t offset = 0;
  std::int64_t limit = 200;  ///< `MAX_PAGE_SIZE` at most
};

struct Listing {
  qv_sdk::text::JsonArray items{};
  std::int64_t matched = 0;  ///< how many files there are on all pages
  std::int64_t offset = 0;   ///< of the first item, and never negative

  /// The number of the latest landing in the project. The items were read after it, so a caller who goes on with it as
  /// `Page::since` misses none.
  std::int64_t latest_landed = 0;
};

/// The marks that a person gives a file, and no plug-in does. `std::nullopt` leaves a mark as it is.
struct Marks {
  std::optional<bool> seen{};
  std::optional<bool> favorite{};
};

/// The files of one plug-in in a project's database, as a person sees them. Nothing here touches the files themselves:
/// what a person changes is written here once it has happened on the disk.
class FileList {
 public:
  FileList(storage::Database& project_db, std::string plugin_id) : db_(project_db), plugin_id_(std::move(plugin_id)) {}

  /// Returns one page of the list. `counts` are the project's, and may be those of a moment ago. With them, neither a
  /// page in order of arrival nor what has landed after a point takes longer in a project of a million files.
  Listing listing(const Selection& selection, const Page& page, const Counts& counts) const;

  /// Returns the number of the latest landing, or 0.
  std::int64_t latest_landed() const;

  /// Returns the place of a file in that list, from 0, or `std::nullopt` if the file isn't in it.
  std::optional<std::int64_t> locate(std::string_view key, const Selection& selection) const;

  /// Returns the file's path from the destination, or `std::nullopt` if it has none.
  std::optional<std::string> path_of(std::string_view key) const;

  /// Returns the paths of these files. Leaves out those that have none.
  std::vector<std::string> paths_of(std::span<const std::string> keys) const;

  /// Returns what the source says of the file, as `run::meta_of` does.
  std::optional<qv_sdk::text::JsonObject> meta_of(std::string_view key) const;

  // These return how many files there were to change, whether or not they were so already. Many files are changed a few
  // at a time (`storage/gradual.hpp`).

  std::int64_t mark(std::span<const std::string> keys, const Marks& marks);

  /// Marks all files of the plug-in. A file that has these marks already isn't written, and keeps the time at which it
  /// was seen. One that was fetched anew since then counts as unseen.
  std::int64_t mark_everything(const Marks& marks);

  struct DiscardedItems {
    std::int64_t items = 0;
    std::vector<std::string> paths{};  ///< that they had on record until now
  };

  // These also change the items of other plug-ins that have the same files. Only they would look for them otherwise.

  /// Notes that the person has thrown these away, so that no run fetches them again.
  DiscardedItems discard(std::span<const std::string> keys);

  /// Notes that a file is about to get another path, or with `std::nullopt` that it isn't any more. If the core is
  /// killed before it calls `rename`, the project's next run finds out where the file is.
  void note_rename(std::string_view key, const std::optional<std::string>& path);
  void rename(std::string_view key, const std::string& path);

 private:
  bool is_read_in_order(const Selection& selection, std::optional<std::int64_t> since, const Counts& counts) const;
  void read_paths(const auto& keys, std::vector<std::string>& paths) const;
  template <class... Values>
  std::int64_t update(const auto& keys, std::string_view set, const Values&... values);

  storage::Database& db_;
  std::string plugin_id_;
};

}  // namespace qv_core::run
