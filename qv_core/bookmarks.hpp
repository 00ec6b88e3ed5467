#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <stdexcept>
#include <string>
#include <string_view>
#include <unordered_map>

#include "qv_core/events.hpp"
#include "qv_core/storage/database.hpp"
#include "qv_sdk/text/json.hpp"

/// The bookmarks of the interface's browser, with the icons of their sites.
namespace qv_core::bookmarks {

/// A request was refused, and nothing has changed.
class BookmarkError : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
};

/// There is no such bookmark, or no icon for the site.
class UnknownBookmark : public BookmarkError {
  using BookmarkError::BookmarkError;
};

/// The request has an invalid address, title, position or picture.
class BadBookmark : public BookmarkError {
  using BookmarkError::BookmarkError;
};

/// A root can't be edited, moved or removed.
class FixedRoot : public BookmarkError {
  using BookmarkError::BookmarkError;
};

/// A folder can't be moved into itself.
class FolderLoop : public BookmarkError {
  using BookmarkError::BookmarkError;
};

class IconTooBig : public BookmarkError {
  using BookmarkError::BookmarkError;
};

inline constexpr std::size_t MAX_URL = 4096;     ///< characters
inline constexpr std::size_t MAX_TITLE = 300;    ///< characters, after which a title is cut
inline constexpr std::size_t MAX_ICON = 262144;  ///< bytes

struct Icon {
  std::string type;  ///< "image/png"
  std::string bytes;
};

/// The tree of bookmarks: folders and links in the order that the person gave them. The entries of each folder have the
/// positions from 0 on, without gaps. A root is a folder without a parent, and has a role in the interface.
///
/// The functions check JSON as the interface has sent it, and throw BookmarkError if they refuse it. `add`, `edit` and
/// `move` return the entry as `tree` shows it, a folder with all that it contains. Every change is published. Belongs
/// to the loop's thread.
class Bookmarks {
 public:
  Bookmarks(storage::Database& core_db, Broadcaster& events) : db_(core_db), events_(events) {}

  /// Returns {"roots": [...]}.
  qv_sdk::text::JsonObject tree();

  /// Adds a link with the given `parent`, `url`, `title` and `position`. Without a position, or with one beyond the
  /// end, it becomes the last in its folder.
  qv_sdk::text::JsonObject add(const qv_sdk::text::JsonObject& link);

  /// Changes the `title` and the `url`. A null or missing member changes nothing.
  qv_sdk::text::JsonObject edit(std::int64_t id, const qv_sdk::text::JsonObject& changes);

  /// Moves an entry to a `position`, which it has afterwards, and into another folder if a `parent` is given.
  qv_sdk::text::JsonObject move(std::int64_t id, const qv_sdk::text::JsonObject& target);

  /// Removes an entry with all that it contains. Returns what was `removed`, its `parent` and its `position`, so that
  /// `add` can bring a link back.
  qv_sdk::text::JsonObject remove(std::int64_t id);

  /// Stores the icon of the site that `address` belongs to, and replaces an earlier one. Returns the `site` and the
  /// picture's `type`.
  qv_sdk::text::JsonObject keep_icon(const qv_sdk::text::Json& address, std::string picture);
  Icon icon(std::string_view address);

 private:
  struct Entry;
  using Icons = std::unordered_map<std::string, std::string>;  ///< by site: when its icon was stored

  Icons icons();
  qv_sdk::text::JsonArray entries_where(std::string_view condition, std::optional<std::int64_t> value,
                                        const Icons& icons);
  qv_sdk::text::JsonObject entry_json(std::int64_t id);
  Entry find(const qv_sdk::text::Json& id);
  Entry find_changeable(std::string_view action, std::int64_t id);
  std::int64_t folder(const qv_sdk::text::Json& id);
  std::int64_t size_of(std::int64_t folder);
  bool is_inside(std::int64_t folder, std::int64_t entry);
  void open_gap(std::int64_t folder, std::int64_t position);
  void close_gap(const Entry& removed);
  void publish_change() { events_.publish(BOOKMARKS_CHANGED, {}); }

  storage::Database& db_;
  Broadcaster& events_;
  std::chrono::sys_time<std::chrono::milliseconds> last_icon_;
};

}  // namespace qv_core::bookmarks
