#include "qv_core/bookmarks.hpp"

#include <fmt/core.h>
#include <gtest/gtest.h>

#include "qv_core/storage/core_db.hpp"
#include "qv_sdk/text/json_reader.hpp"
#include "qv_sdk/text/quote.hpp"
#include "tests/qv_core/storage/storage.hpp"
#include "tests/temporary_folder.hpp"

namespace qv_core::bookmarks {
namespace {

using namespace qv_sdk::text;
using namespace std::string_literals;

constexpr std::int64_t ROOT = 1;
const std::string PNG = "\x89PNG\r\n\x1a\n";

/// The root holds the links A, B, C and D, with the ids 2 to 5, and the folder 6. That holds E, as 7, and the folder 8.
class BookmarksTest : public testing::Test {
 protected:
  BookmarksTest() { fill(); }

  void fill() {
    db.execute("DELETE FROM bookmark WHERE parent IS NOT NULL");
    for (const auto& [id, parent, position, title] : {std::tuple(2, 1, 0, "A"),
                                                      {3, 1, 1, "B"},
                                                      {4, 1, 2, "C"},
                                                      {5, 1, 3, "D"},
                                                      {6, 1, 4, "F"},
                                                      {7, 6, 0, "E"},
                                                      {8, 6, 1, "G"}}) {
      db.execute("INSERT INTO bookmark (id, parent, position, title, url, added) VALUES (?, ?, ?, ?, ?, '')", id,
                 parent, position, title,
                 id == 6 || id == 8 ? std::nullopt : std::optional("https://" + std::string(title) + ".example/"));
    }
  }

  /// Returns the titles as one line, with the content of folders in brackets: "A B C D F(E G())"
  static std::string titles(const Json& entries) {
    std::string line;
    for (const Json& entry : entries.as<JsonArray>()) {
      line += line.empty() ? "" : " ";
      line += to_text(entry["title"]);
      line += entry["children"].is_null() ? "" : "(" + titles(entry["children"]) + ")";
    }
    return line;
  }

  /// Returns the titles of all bookmarks. Fails if the positions in a folder have a gap.
  std::string all() {
    EXPECT_EQ(table(db,
                    "SELECT parent FROM bookmark WHERE parent IS NOT NULL GROUP BY parent "
                    "HAVING COUNT(DISTINCT position) < COUNT(*) OR MIN(position) != 0 OR MAX(position) >= COUNT(*)"),
              "");
    return titles(bookmarks.tree()["roots"].as<JsonArray>().at(0)["children"]);
  }

  /// Stores an icon, and returns a member of the result, or the message of the refusal.
  std::string store_icon(const Json& address, const std::string& picture, std::string_view member) {
    try {
      return to_text(bookmarks.keep_icon(address, picture)[member]);
    } catch (const BookmarkError& error) {
      return error.what();
    }
  }

  static JsonObject read(const std::string& json) { return read_json(json).as<JsonObject>(); }
  int published() {
    int count = 0;
    while (const auto event = interface.next()) {
      EXPECT_EQ(event->name, BOOKMARKS_CHANGED);
      EXPECT_TRUE(event->payload.empty());
      ++count;
    }
    return count;
  }

  const TemporaryFolder home;
  storage::Database db = storage::open_core_db(home.path());
  Broadcaster events;
  Listener interface = events.join();
  Bookmarks bookmarks{db, events};
};

TEST_F(BookmarksTest, MoveToPosition) {
  const struct {
    std::int64_t id;
    std::string target;
    std::string after;
  } cases[] = {
      {2, R"({"position": 2})", "B C A D F(E G())"},
      {5, R"({"position": 0})", "D A B C F(E G())"},
      {3, R"({"position": 4})", "A C D F(E G()) B"},
      {3, R"({"position": 100000000000000000000, "parent": null})", "A C D F(E G()) B"},
      {4, R"({"position": 2})", "A B C D F(E G())"},
      {2, R"({"position": 1, "parent": 6})", "B C D F(E A G())"},
      {7, R"({"position": 9, "parent": 1})", "A B C D F(G()) E"},
      {8, R"({"position": 0, "parent": 1})", "G() A B C D F(E)"},
      {6, R"({"position": 0})", "F(E G()) A B C D"},
  };
  for (const auto& [id, target, after] : cases) {
    fill();
    const JsonObject moved = bookmarks.move(id, read(target));
    EXPECT_EQ(moved["id"], Json(id));
    EXPECT_EQ(all(), after) << id << target;
  }
  EXPECT_EQ(published(), std::size(cases));
}

TEST_F(BookmarksTest, RemoveAndRestore) {
  const JsonObject gone = bookmarks.remove(3);
  EXPECT_EQ(all(), "A C D F(E G())");
  bookmarks.add({{"title", gone["removed"]["title"]},
                 {"url", gone["removed"]["url"]},
                 {"parent", gone["parent"]},
                 {"position", gone["position"]}});
  EXPECT_EQ(all(), "A B C D F(E G())");

  EXPECT_EQ(titles(JsonArray{bookmarks.remove(6)["removed"]}), "F(E G())");
  EXPECT_EQ(all(), "A B C D");
  EXPECT_EQ(db.value<std::int64_t>("SELECT COUNT(*) FROM bookmark"), 5);
  EXPECT_EQ(published(), 3);
}

TEST_F(BookmarksTest, AddAndEditLinks) {
  const std::string url = " HTTPS://Me:secret@Site.Example:443/A?b#c";
  const JsonObject added = bookmarks.add({{"parent", 6}, {"url", url}, {"title", " " + std::string(301, 'x')}});
  EXPECT_EQ(repr(added), fmt::format("{{'id': 9, 'title': '{}', 'url': '{}', 'site': 'https://site.example', "
                                     "'icon': None}}",
                                     std::string(300, 'x'), url));
  bookmarks.edit(9, read(R"({"title": " \ud800 "})"));
  bookmarks.edit(9, {{"url", "http://b.example"}, {"title", nullptr}});
  EXPECT_EQ(repr(bookmarks.edit(9, {})),
            R"({'id': 9, 'title': '\ud800', 'url': 'http://b.example', 'site': 'http://b.example', 'icon': None})");
  EXPECT_EQ(repr(bookmarks.edit(8, {{"title", " "}})), "{'id': 8, 'role': None, 'title': '', 'children': []}");
  EXPECT_EQ(
      bookmarks.add({{"parent", 6}, {"url", "http://" + std::string(MAX_URL - 7, 'x')}, {"position", 0}})["title"],
      Json(""));
  EXPECT_EQ(published(), 6);

  db.execute("UPDATE bookmark SET url = 'about:blank' WHERE id = 2");  // not a web address, and so without an icon
  EXPECT_EQ(all().substr(0, 4), "A B ");
}

TEST_F(BookmarksTest, ErrorsChangeNothing) {
  const struct {
    std::string refusal;
    std::function<void(Bookmarks&)> action;
  } cases[] = {
      {"parent must be a whole number", [](auto& b) { b.add(read(R"({"parent": true, "url": 1, "title": 1})")); }},
      {"parent must be a whole number", [](auto& b) { b.add(read(R"({"parent": null, "url": 1})")); }},
      {"parent must be a whole number", [](auto& b) { b.move(2, read(R"({"parent": 6.0, "position": 0})")); }},
      {"no bookmark 99", [](auto& b) { b.add(read(R"({"parent": 99, "url": 1})")); }},
      {"no bookmark 100000000000000000000",
       [](auto& b) { b.add(read(R"({"parent": 100000000000000000000, "url": 1})")); }},
      {"bookmark 2 is a link, not a folder", [](auto& b) { b.add(read(R"({"parent": 2, "url": 1})")); }},
      {"a bookmark's address must be a web address of at most 4096 characters",
       [](auto& b) { b.add(read(R"({"parent": 1, "url": 1, "title": 1})")); }},
      {"a bookmark's address must be a web address of at most 4096 characters",
       [](auto& b) { b.edit(2, {{"url", "http://" + std::string(4090, 'x')}}); }},
      {"not a web address: 'javascript:a'",
       [](auto& b) { b.add(read(R"({"parent": 1, "url": "javascript:a", "title": 1})")); }},
      {"a bookmark's title must be text",
       [](auto& b) { b.add(read(R"({"parent": 1, "url": "http://a", "title": null, "position": "x"})")); }},
      {"position must be a whole number",
       [](auto& b) { b.add(read(R"({"parent": 1, "url": "http://a", "position": 2.0})")); }},
      {"position must be a whole number", [](auto& b) { b.move(2, read(R"({"position": null})")); }},
      {"a position is never negative", [](auto& b) { b.move(2, read(R"({"position": -1})")); }},
      {"a position is never negative", [](auto& b) { b.move(2, read(R"({"position": -100000000000000000000})")); }},
      {"a folder cannot go into itself", [](auto& b) { b.move(6, read(R"({"parent": 6, "position": -1})")); }},
      {"a folder cannot go into itself", [](auto& b) { b.move(6, read(R"({"parent": 8, "position": 0})")); }},
      {"a folder has no address", [](auto& b) { b.edit(6, read(R"({"url": "", "title": 1})")); }},
      {"a root is not edited", [](auto& b) { b.edit(ROOT, read(R"({"url": ""})")); }},
      {"a root is not moved", [](auto& b) { b.move(ROOT, read(R"({"position": -1})")); }},
      {"a root is not removed", [](auto& b) { b.remove(ROOT); }},
      {"no bookmark 99", [](auto& b) { b.remove(99); }},
  };
  for (const auto& [expected, action] : cases) {
    EXPECT_EQ(refusal<BookmarkError>([&] { action(bookmarks); }), expected);
  }
  EXPECT_EQ(all(), "A B C D F(E G())");
  EXPECT_EQ(published(), 0);
}

TEST_F(BookmarksTest, IconsBySite) {
  const std::pair<const char*, const char*> sites[] = {
      {"https://a.example:443/b?c#d", "https://a.example"},
      {"HTTPS://me:pass@A.Example:0443", "https://a.example"},
      {"http://a.example:443", "http://a.example:443"},
      {"http://a.example:80/", "http://a.example"},
      {"http://a.example:/", "http://a.example"},
      {"http://a.example.:0/", "http://a.example.:0"},
      {"https://[2001:DB8::1]:8080/", "https://[2001:db8::1]:8080"},
      {"http://[::1]", "http://[::1]"},
      {"http://a.example:65536/", nullptr},
      {"http://a.example:+80/", nullptr},
      {"\u3000http://a.example/", nullptr},
      {"http://[::1/", nullptr},
      {"http:///a", nullptr},
      {"http://:80/", nullptr},
      {"https:a.example", nullptr},
      {"a.example", nullptr},
      {"ftp://a.example/", nullptr},
      {"data:text/html,a", nullptr},
  };
  for (const auto& [address, site] : sites) {
    EXPECT_EQ(store_icon(address, PNG, "site"), site != nullptr ? site : "not a web address: " + quote(address));
  }

  const auto first_icon = [this] { return bookmarks.edit(2, {})["icon"]; };
  bookmarks.keep_icon("https://a.example/", PNG + "old");
  EXPECT_EQ(first_icon(),
            Json(db.value<std::string>("SELECT fetched FROM bookmark_icon WHERE site = 'https://a.example'")));
  const Json stamp = first_icon();
  bookmarks.keep_icon("https://a.example/", "GIF87a");
  EXPECT_NE(first_icon(), stamp);
  EXPECT_EQ(bookmarks.icon("https://A.example:443/other").bytes, "GIF87a");
  EXPECT_EQ(refusal<UnknownBookmark>([&] { bookmarks.icon("https://B.example/"); }), "no icon for https://B.example/");
}

TEST_F(BookmarksTest, IconTypesAndSizes) {
  const char* refused = "an icon must be a PNG, ICO, JPEG, GIF or WebP picture";
  const std::pair<std::string, const char*> pictures[] = {
      {PNG, "image/png"},
      {"\0\0\1\0"s, "image/x-icon"},
      {"\xff\xd8\xff", "image/jpeg"},
      {"GIF89a", "image/gif"},
      {"RIFF\0\0\0\0WEBP"s, "image/webp"},
      {"RIFF\0\0\0\0WEB"s, refused},
      {"RIFF", refused},
      {"\0\0\2\0"s, refused},
      {"<svg xmlns='http://www.w3.org/2000/svg'/>", refused},
      {"", refused},
  };
  for (const auto& [picture, type] : pictures) {
    EXPECT_EQ(store_icon("http://a", picture, "type"), type);
  }
  published();
  const std::string too_big(MAX_ICON + 1, 'x');
  EXPECT_EQ(store_icon(1, too_big, ""), "an icon's site must be a web address");
  EXPECT_EQ(store_icon("http://a", too_big, ""), "an icon is at most 262144 bytes");
  EXPECT_EQ(store_icon("http://" + too_big, PNG, ""), "an icon's site must be a web address");
  EXPECT_EQ(published(), 0);
}

}  // namespace
}  // namespace qv_core::bookmarks
