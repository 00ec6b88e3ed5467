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

inline constexpr std::int64_t LONGEST_PAGE = 5000;  ///< of files, for a person as for a worker

/// Which files of a project a person looks at, and in which order. A word that this build doesn't know is no error: as
/// a state or a category no file has it, and as an order it is `ARRIVAL`.
struct Selection {
  std::optional<std::string> state{};     ///< without one, those that have landed
  bool unseen = false;                    ///< those alone that aren't marked so
  bool favorite = false;                  ///< these, too
  std::optional<std::string> category{};  ///< names with commas between them
  std::optional<std::string> search{};    ///< words that must all stand in the file's name or its folders'
  std::string order = std::string(ARRIVAL);
  bool descending = false;

  /// Whether a run works on the project. Else nothing is in flight, and what a killed core has left so is pending.
  bool is_running = true;
};

/// A part of that list, or of what has landed after a point: the latter comes in the order in which it did.
struct Page {
  std::optional<std::int64_t> since{};  ///< the number of a landing
  std::int64_t offset = 0;
  std::int64_t limit = 200;  ///< `LONGEST_PAGE` at most
};

struct Listing {
  qv_sdk::text::JsonArray items{};
  std::int64_t matched = 0;  ///< how many files there are on all pages
  std::int64_t offset = 0;   ///< as it was used

  /// The number of the latest landing in the project. All up to that one were there when the items were read, so
  /// whoever goes on from here misses none.
  std::int64_t latest_landed = 0;
};

/// What a person says of a file, and no plug-in.
struct Marks {
  std::optional<bool> seen{};
  std::optional<bool> favorite{};
};

/// A project's files as a person sees them, in its database: those of one plug-in. A person's changes are written here
/// once they have happened on the disk, which nothing here touches.
class FileList {
 public:
  FileList(storage::Database& project_db, std::string plugin_id) : db_(project_db), plugin_id_(std::move(plugin_id)) {}

  /// `counts` are the project's, and may be those of a moment ago. With them, neither a page in order of arrival nor
  /// what has landed after a point takes longer in a project of a million files.
  Listing listing(const Selection& selection, const Page& page, const Counts& counts) const;

  /// The number of the latest landing, or 0.
  std::int64_t latest_landed() const;

  /// The place of a file in that list, from zero, or nothing when it isn't in there.
  std::optional<std::int64_t> locate(std::string_view key, const Selection& selection) const;

  /// Where the file lies, from the destination folder.
  std::optional<std::string> path_of(std::string_view key) const;

  /// Those of the files that lie anywhere.
  std::vector<std::string> paths_of(std::span<const std::string> keys) const;

  /// The source's own account of the file, as `run::meta_of` has it.
  std::optional<qv_sdk::text::JsonObject> meta_of(std::string_view key) const;

  // These answer how many files there were to change, whether or not they were so already. Many files are changed a few
  // at a time (`storage/gradual.hpp`).

  std::int64_t mark(std::span<const std::string> keys, const Marks& marks);

  /// A file that was seen before keeps the time at which it was, unless it was fetched anew since.
  std::int64_t mark_everything(const Marks& marks);

  /// Notes that the person has thrown these away, so that no run fetches them again.
  std::int64_t discard(std::span<const std::string> keys);

  void rename(std::string_view key, const std::string& path);

 private:
  bool is_read_in_order(const Selection& selection, std::optional<std::int64_t> since, const Counts& counts) const;
  template <class... Values>
  std::int64_t update(std::span<const std::string> keys, std::string_view set, const Values&... values);

  storage::Database& db_;
  std::string plugin_id_;
};

}  // namespace qv_core::run
