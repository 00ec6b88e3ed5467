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

/// What is asked of the bookmarks can't be done, and nothing has changed.
class BookmarkError : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
};

/// There is no such bookmark, or no icon for the site.
class UnknownBookmark : public BookmarkError {
  using BookmarkError::BookmarkError;
};

/// An address, a title, a place or a picture that can't be taken.
class BadBookmark : public BookmarkError {
  using BookmarkError::BookmarkError;
};

/// A root is there for good.
class FixedRoot : public BookmarkError {
  using BookmarkError::BookmarkError;
};

/// A folder was to go into itself.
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

/// Folders and links in the order that the person gave them. In each folder the entries have the positions from 0 on,
/// with none left out. A root is a folder that has a role in the interface and stands in no other.
///
/// Whatever is to change comes as the interface has sent it, and is checked here. The answer is the entry as the tree
/// shows it, a folder with all that it holds. Every change is announced. All throw BookmarkError.
class Bookmarks {
 public:
  Bookmarks(storage::Database& core_db, Broadcaster& events) : db_(core_db), events_(events) {}

  /// {"roots": [...]}
  qv_sdk::text::JsonObject tree();

  /// Makes a link of `parent`, `url`, `title` and `position`. Without a position, or with a larger one than there is,
  /// it goes to the end.
  qv_sdk::text::JsonObject add(const qv_sdk::text::JsonObject& link);

  /// Takes a `title` and a `url`. Null changes nothing, as if it were missing.
  qv_sdk::text::JsonObject edit(std::int64_t id, const qv_sdk::text::JsonObject& changes);

  /// Takes a `position`, which the entry has afterwards, and, for another folder, a `parent`.
  qv_sdk::text::JsonObject move(std::int64_t id, const qv_sdk::text::JsonObject& place);

  /// Answers with all that `add` needs to bring it back: what was `removed`, its `parent` and its `position`.
  qv_sdk::text::JsonObject remove(std::int64_t id);

  /// Keeps the icon of the site that any address belongs to, in place of an earlier one. Answers with the `site` and
  /// the picture's `type`.
  qv_sdk::text::JsonObject keep_icon(const qv_sdk::text::Json& address, std::string picture);
  Icon icon(std::string_view address);

 private:
  struct Entry;
  using Icons = std::unordered_map<std::string, std::string>;  ///< by its site, when each icon was kept

  Icons icons();
  qv_sdk::text::JsonArray shown(std::string_view condition, std::optional<std::int64_t> value, const Icons& icons);
  qv_sdk::text::JsonObject shown(std::int64_t id);
  Entry find(const qv_sdk::text::Json& id);
  Entry find_to_be(std::string_view changed, std::int64_t id);
  std::int64_t folder(const qv_sdk::text::Json& id);
  std::int64_t size_of(std::int64_t folder);
  bool is_inside(std::int64_t folder, std::int64_t entry);
  void make_room(std::int64_t folder, std::int64_t position);
  void close_gap(const Entry& left);
  void announce() { events_.publish(BOOKMARKS_CHANGED, {}); }

  storage::Database& db_;
  Broadcaster& events_;
  std::chrono::sys_time<std::chrono::milliseconds> last_icon_;
};

}  // namespace qv_core::bookmarks
