/*
 * Keeps folders and links in the table `bookmark`, and icons by site in `bookmark_icon`. A change
 * checks its JSON and looks up the entries concerned before it writes, so that a refusal leaves
 * the tables as they were, and it is published after the writing. Entries are read back through
 * `entries_where`, which finds a link's icon by the same key, from `site_of`, under which
 * `keep_icon` stored it. `open_gap` and `close_gap` keep the positions in a folder contiguous, and
 * must share a transaction with the row that comes or goes.
 */
#include "qv_core/bookmarks.hpp"

#include <fmt/core.h>

#include <algorithm>
#include <utility>

#include "qv_core/isotime.hpp"
#include "qv_sdk/domains.hpp"
#include "qv_sdk/text/quote.hpp"
#include "qv_sdk/text/split.hpp"
#include "qv_sdk/text/trim.hpp"
#include "qv_sdk/text/utf8.hpp"

namespace qv_core::bookmarks {
namespace {

namespace text = qv_sdk::text;
using text::Json;
using text::JsonArray;
using text::JsonObject;

/// Returns the key by which the icon of an address is stored: its scheme, host and port, but not the scheme's default
/// port. Returns `std::nullopt` if it is no web address.
std::optional<std::string> site_of(std::string_view address) {
  const std::string unbroken = qv_sdk::without_control_characters(address);
  const auto web = qv_sdk::read_web_address(unbroken);
  if (!web) {
    return std::nullopt;
  }
  // A host with a colon in it is an IPv6 address, which needs brackets, or its end couldn't be
  // told from the port.
  std::string site =
      fmt::format("{}://{}", web->scheme, text::contains(web->host, ":") ? '[' + web->host + ']' : web->host);
  // Port 443 is left out for https and port 80 otherwise, so that an address with the default port
  // written out shares its icon with one without. An https address with port 80 keeps it.
  if (web->port && *web->port != (web->scheme == "https" ? 443 : 80)) {
    site += fmt::format(":{}", *web->port);
  }
  return site;
}

std::string checked_site(std::string_view address) {
  if (auto site = site_of(address)) {
    return *std::move(site);
  }
  throw BadBookmark("not a web address: " + text::quote(address));
}

std::string checked_address(const Json& url) {
  const auto* const address = url.get_if<std::string>();
  if (address == nullptr || text::length(*address) > MAX_URL) {
    throw BadBookmark(fmt::format("a bookmark's address must be a web address of at most {} characters", MAX_URL));
  }
  checked_site(*address);
  // The address is stored as it was sent; `checked_site` only serves to refuse it here.
  return *address;
}

std::string checked_title(const Json& title) {
  if (!title.is<std::string>()) {
    throw BadBookmark("a bookmark's title must be text");
  }
  // Trimming comes first, so blanks around a title don't use up its 300 characters.
  return std::string(text::truncated(text::trim(title.as<std::string>()), MAX_TITLE));
}

void check_whole(const Json& value, std::string_view name) {
  // A BigInteger passes too: as a position it is either negative or beyond the end, and as a
  // parent it is an id that `find` doesn't know.
  if (!value.is<std::int64_t>() && !value.is<text::BigInteger>()) {
    throw BadBookmark(fmt::format("{} must be a whole number", name));
  }
}

/// Returns the wanted position, or the end of a folder of `size` entries if it is beyond that.
std::int64_t checked_position(const Json& wanted, std::int64_t size) {
  check_whole(wanted, "position");
  const auto* const number = wanted.get_if<std::int64_t>();
  // A number too large for 64 bits is held as digits, so its sign is the first character.
  if (number != nullptr ? *number < 0 : wanted.as<text::BigInteger>().digits.starts_with('-')) {
    throw BadBookmark("a position is never negative");
  }
  // In a folder of 3 entries, both 7 and a number of 30 digits give 3, the place after the last
  // entry.
  return number != nullptr ? std::min(*number, size) : size;
}

/// Returns the picture's media type by its first bytes, whatever its sender calls it. An SVG is refused, since it may
/// contain a script.
std::string_view type_of(std::string_view picture) {
  using namespace std::string_view_literals;
  // The `sv` suffix keeps the full length. Without it, the beginning of an ICO would end at its
  // first null byte, and an empty beginning matches every picture.
  constexpr std::pair<std::string_view, std::string_view> BEGINNINGS[] = {{"\x89PNG\r\n\x1a\n"sv, "image/png"},
                                                                          {"\0\0\1\0"sv, "image/x-icon"},
                                                                          {"\xff\xd8\xff"sv, "image/jpeg"},
                                                                          {"GIF87a"sv, "image/gif"},
                                                                          {"GIF89a"sv, "image/gif"}};
  for (const auto& [beginning, type] : BEGINNINGS) {
    if (picture.starts_with(beginning)) {
      return type;
    }
  }
  // Bytes 4 to 7 hold a size that differs from picture to picture, so they are skipped. The `min`
  // keeps `substr` from throwing when there are fewer than 8 bytes; the rest is then empty and
  // doesn't match.
  if (picture.starts_with("RIFF") && picture.substr(std::min<std::size_t>(8, picture.size())).starts_with("WEBP")) {
    return "image/webp";
  }
  throw BadBookmark("an icon must be a PNG, ICO, JPEG, GIF or WebP picture");
}

}  // namespace

// A row as it was when `find` read it. `close_gap` depends on that, since after a move or a
// removal the table no longer tells the old place.
struct Bookmarks::Entry {
  std::int64_t id;
  std::optional<std::int64_t> parent;  ///< a root has none
  std::int64_t position;
  bool is_folder;
};

/// Returns the entries for which `condition` is true, with `value` as its parameter.
JsonArray Bookmarks::entries_where(std::string_view condition, std::optional<std::int64_t> value, const Icons& icons) {
  JsonArray entries;
  // The condition becomes part of the SQL itself, so callers pass fixed text and leave what varies
  // to the parameter.
  for (const storage::Row& row : db_.query(
           fmt::format("SELECT id, role, title, url FROM bookmark WHERE {} ORDER BY position", condition), value)) {
    const auto id = row.get<std::int64_t>("id");
    auto title = row.get<std::string>("title");
    // A null address is what marks a folder, here as in `find`.
    if (auto url = row.get<std::optional<std::string>>("url")) {
      std::optional<std::string> site = site_of(*url);
      const auto icon = icons.find(site.value_or(""));
      entries.emplace_back(JsonObject{{"id", id},
                                      {"title", std::move(title)},
                                      {"url", *std::move(url)},
                                      {"site", std::move(site)},
                                      {"icon", icon == icons.end() ? Json() : Json(icon->second)}});
    } else {
      // Each folder takes a query of its own, and the recursion goes as deep as the folders are
      // nested. The icons are handed down so that they are read only once.
      entries.emplace_back(JsonObject{{"id", id},
                                      {"role", row.get<std::optional<std::string>>("role")},
                                      {"title", std::move(title)},
                                      {"children", entries_where("parent IS ?", id, icons)}});
    }
  }
  return entries;
}

Bookmarks::Icons Bookmarks::icons() {
  Icons icons;
  for (const storage::Row& row : db_.query("SELECT site, fetched FROM bookmark_icon")) {
    icons.emplace(row.get<std::string>(0), row.get<std::string>(1));
  }
  return icons;
}

// The condition has `IS` because the parent of a root is null, and in SQL `parent = NULL` is true
// for no row.
JsonObject Bookmarks::tree() { return {{"roots", entries_where("parent IS ?", std::nullopt, icons())}}; }

JsonObject Bookmarks::entry_json(std::int64_t id) {
  // Callers have just inserted or found the entry, so there is a first result to take.
  return entries_where("id = ?", id, icons()).at(0).as<JsonObject>();
}

Bookmarks::Entry Bookmarks::find(const Json& id) {
  if (const auto* const number = id.get_if<std::int64_t>()) {  // SQLite has no larger numbers
    for (const storage::Row& row :
         db_.query("SELECT parent, position, url IS NULL AS is_folder FROM bookmark WHERE id = ?", *number)) {
      return {*number, row.get<std::optional<std::int64_t>>("parent"), row.get<std::int64_t>("position"),
              row.get<bool>("is_folder")};
    }
  }
  throw UnknownBookmark("no bookmark " + to_text(id));
}

// `action` completes the refusal, as in "a root is not moved". An id that doesn't exist fails
// before that, in `find`.
Bookmarks::Entry Bookmarks::find_changeable(std::string_view action, std::int64_t id) {
  Entry entry = find(id);
  if (!entry.parent) {
    throw FixedRoot(fmt::format("a root is not {}", action));
  }
  return entry;
}

std::int64_t Bookmarks::folder(const Json& id) {
  // Tells a malformed or missing id, which is a BadBookmark, from a whole number that no bookmark
  // has, for which `find` throws UnknownBookmark.
  check_whole(id, "parent");
  const Entry entry = find(id);
  if (!entry.is_folder) {
    throw BadBookmark(fmt::format("bookmark {} is a link, not a folder", entry.id));
  }
  return entry.id;
}

std::int64_t Bookmarks::size_of(std::int64_t folder) {
  return db_.value<std::int64_t>("SELECT COUNT(*) FROM bookmark WHERE parent = ?", folder);
}

// Climbs from `folder` to its root and looks for `entry` on the way. With A holding B and B
// holding C, the climb from C collects C, B and A, so C is inside A. The start is included, so a
// folder counts as inside itself. The null above a root joins with no row, which ends the climb.
bool Bookmarks::is_inside(std::int64_t folder, std::int64_t entry) {
  return db_.value<bool>(R"(
      WITH RECURSIVE above(id) AS (SELECT ? UNION SELECT parent FROM bookmark JOIN above USING (id))
      SELECT EXISTS (SELECT 1 FROM above WHERE id = ?))",
                         folder, entry);
}

// A gap at 1 turns the positions 0, 1, 2 into 0, 2, 3. At the end of the folder nothing shifts.
void Bookmarks::open_gap(std::int64_t folder, std::int64_t position) {
  db_.execute("UPDATE bookmark SET position = position + 1 WHERE parent = ? AND position >= ?", folder, position);
}

// Without the entry at 1, the positions 2 and 3 become 1 and 2. The entry's own row may still be
// there, as in `move`: its position isn't greater than itself, so it stays.
void Bookmarks::close_gap(const Entry& removed) {
  db_.execute("UPDATE bookmark SET position = position - 1 WHERE parent = ? AND position > ?", removed.parent,
              removed.position);
}

JsonObject Bookmarks::add(const JsonObject& link) {
  const std::int64_t parent = folder(link["parent"]);
  const std::string url = checked_address(link["url"]);
  const std::string title = link.contains("title") ? checked_title(link["title"]) : "";
  const std::int64_t size = size_of(parent);
  const std::int64_t position = link["position"].is_null() ? size : checked_position(link["position"], size);
  // The shift and the insertion belong together: the shift alone would leave a hole in the
  // folder's positions.
  const std::int64_t id = db_.transaction([&] {
    open_gap(parent, position);
    db_.execute("INSERT INTO bookmark (parent, title, url, position, added) VALUES (?, ?, ?, ?, ?)", parent, title, url,
                position, iso_now<std::chrono::microseconds>());
    return db_.last_row_id();
  });
  publish_change();
  return entry_json(id);
}

JsonObject Bookmarks::edit(std::int64_t id, const JsonObject& changes) {
  const Entry entry = find_changeable("edited", id);
  const Json& title = changes["title"];
  const Json& url = changes["url"];
  // With an address, the folder would count as a link, and `entries_where` would no longer show
  // its children.
  if (entry.is_folder && !url.is_null()) {
    throw BadBookmark("a folder has no address");
  }
  const auto new_title = title.is_null() ? std::nullopt : std::optional(checked_title(title));
  const auto new_url = url.is_null() ? std::nullopt : std::optional(checked_address(url));
  // A null parameter keeps the old value through COALESCE. An empty title isn't null, so it does
  // replace the old one.
  db_.execute("UPDATE bookmark SET title = COALESCE(?, title), url = COALESCE(?, url) WHERE id = ?", new_title, new_url,
              id);
  publish_change();
  return entry_json(id);
}

JsonObject Bookmarks::move(std::int64_t id, const JsonObject& target) {
  const Entry entry = find_changeable("moved", id);
  const std::int64_t parent = target["parent"].is_null() ? *entry.parent : folder(target["parent"]);
  // Otherwise the folder would hang below itself, cut off from the roots, and `tree` would never
  // reach it or its contents.
  if (is_inside(parent, id)) {
    throw FolderLoop("a folder cannot go into itself");
  }
  // An entry that stays in its folder isn't counted among the others: in a folder of 4, the last
  // position it can get is 3.
  const std::int64_t others = size_of(parent) - (parent == *entry.parent ? 1 : 0);
  // Unlike in `add`, a position is required: null is no whole number and is refused.
  const std::int64_t position = checked_position(target["position"], others);
  db_.transaction([&] {
    // Closing comes first, since the new position is counted without the entry. To move A to 2 in
    // A, B, C, closing puts B at 0 and C at 1, opening at 2 shifts nothing, and A gets 2: B, C, A.
    // The entry's own row may be shifted on the way, but the last statement overwrites its
    // position.
    close_gap(entry);
    open_gap(parent, position);
    db_.execute("UPDATE bookmark SET parent = ?, position = ? WHERE id = ?", parent, position, id);
  });
  publish_change();
  return entry_json(id);
}

JsonObject Bookmarks::remove(std::int64_t id) {
  const Entry entry = find_changeable("removed", id);
  // Has to be read before the deletion, while the entry and its contents are still there.
  JsonObject removed = entry_json(id);
  db_.transaction([&] {
    db_.execute("DELETE FROM bookmark WHERE id = ?", id);  // with all that it contains
    close_gap(entry);
  });
  publish_change();
  return {{"removed", std::move(removed)}, {"parent", entry.parent}, {"position", entry.position}};
}

JsonObject Bookmarks::keep_icon(const Json& address, std::string picture) {
  const auto* const url = address.get_if<std::string>();
  // An address that isn't text leaves the site empty and is refused below; a text that is no web
  // address already throws here.
  const std::string site = url == nullptr ? "" : checked_site(*url);
  if (site.empty() || text::length(site) > MAX_URL) {  // no bookmark's address is that long
    throw BadBookmark("an icon's site must be a web address");
  }
  if (picture.size() > MAX_ICON) {
    throw IconTooBig(fmt::format("an icon is at most {} bytes", MAX_ICON));
  }
  const std::string_view type = type_of(picture);
  // No two icons have the same time, otherwise browsers would go on showing the first.
  using std::chrono::milliseconds;
  // If the clock shows the same millisecond as for the last icon, or was set back, the time is one
  // past the last: two icons at .005 get .005 and .006. `entries_where` hands this time out as a
  // link's `icon`.
  last_icon_ =
      std::max(std::chrono::floor<milliseconds>(std::chrono::system_clock::now()), last_icon_ + milliseconds(1));
  db_.execute("INSERT OR REPLACE INTO bookmark_icon (site, type, data, fetched) VALUES (?, ?, ?, ?)", site, type,
              storage::Blob{std::move(picture)}, iso_to_the_millisecond(last_icon_));
  publish_change();
  return {{"site", site}, {"type", type}};
}

Icon Bookmarks::icon(std::string_view address) {
  // Any address of the site leads to the same key, so the icon is found from each of its pages.
  // What is no web address throws BadBookmark rather than UnknownBookmark.
  for (const storage::Row& row :
       db_.query("SELECT type, data FROM bookmark_icon WHERE site = ?", checked_site(address))) {
    return {row.get<std::string>("type"), row.get<storage::Blob>("data").bytes};
  }
  throw UnknownBookmark(fmt::format("no icon for {}", address));
}

}  // namespace qv_core::bookmarks
