// The bookmarks and their icons, as the interface gets them.

#include "qv_core/bookmarks.hpp"

#include "qv_core/storage/core_db.hpp"
#include "qv_sdk/support/base64.hpp"
#include "tests/end_to_end/core_fixture.hpp"

namespace {

using namespace qv_sdk::text;

class BookmarksApi : public CoreFixture {
 protected:
  /// The titles of the folder's first three entries.
  std::string first_titles() {
    std::string titles;
    const auto entries = ask("GET /api/bookmarks")["roots"].as<JsonArray>().at(0)["children"].as<JsonArray>();
    for (const Json& entry : std::span(entries).first(3)) {
      titles += to_text(entry["title"]) + ", ";
    }
    return titles;
  }

  std::string response_to(const std::string& request, const std::string& body = "") {
    return core->client().ask(request, "", body).summary();
  }

  std::string post_icon(std::size_t size) {
    std::string picture = "\x89PNG\r\n\x1a\n";
    picture.resize(size);
    return response_to("POST /api/bookmarks/icon",
                       R"({"site": "https://x.example:443/a", "data": ")" + qv_sdk::base64(picture) + "\"}");
  }
};

TEST_F(BookmarksApi, AddMoveAndDelete) {
  core.emplace(home.path());
  Events events(*core, "en");
  EXPECT_EQ(first_titles(), "Google Images, YouTube, YouTube Music, ");
  EXPECT_EQ(
      response_to("POST /api/bookmarks", R"({"parent": 1, "url": "https://x.example/a", "title": "X", "position": 1})"),
      R"(201 {"id":16,"title":"X","url":"https://x.example/a","site":"https://x.example","icon":null})");
  events.until("event: bookmarks.changed\ndata: {}\n");
  EXPECT_EQ(first_titles(), "Google Images, X, YouTube, ");
  ask("POST /api/bookmarks/16/move", R"({"position": 2})");
  EXPECT_EQ(first_titles(), "Google Images, YouTube, X, ");
  ask("PATCH /api/bookmarks/2", R"({"title": "Pictures"})");

  const Json deleted = ask("DELETE /api/bookmarks/3");
  EXPECT_EQ(first_titles(), "Pictures, X, YouTube Music, ");
  core.emplace(home.path());
  ask("POST /api/bookmarks", fmt::format(R"({{"parent": {}, "position": {}, "url": "{}", "title": "{}"}})",
                                         to_text(deleted["parent"]), to_text(deleted["position"]),
                                         to_text(deleted["removed"]["url"]), to_text(deleted["removed"]["title"])));
  EXPECT_EQ(first_titles(), "Pictures, YouTube, X, ");
}

TEST_F(BookmarksApi, InvalidRequests) {
  core.emplace(home.path());
  qv_core::storage::open_core_db(home.path() / "install").execute(R"(
      INSERT INTO bookmark (id, parent, title, position, added) VALUES (90, 1, 'F', 14, ''), (91, 90, 'G', 0, ''))");
  const std::pair<std::string, std::string> requests[] = {
      {response_to("POST /api/bookmarks/90/move", R"({"parent": 91, "position": 0})"),
       R"(409 {"detail":"a folder cannot go into itself"})"},
      {response_to("POST /api/bookmarks/90/move", R"({"parent": 91})"), R"(422 {"detail":"position is required"})"},
      {response_to("POST /api/bookmarks", R"({"parent": 1})"), R"(422 {"detail":"parent and url are required"})"},
      {response_to("PATCH /api/bookmarks/90", R"({"url": ""})"), R"(422 {"detail":"a folder has no address"})"},
      {response_to("DELETE /api/bookmarks/1"), R"(400 {"detail":"a root is not removed"})"},
      {response_to("DELETE /api/bookmarks/92"), R"(404 {"detail":"no bookmark 92"})"},
      {response_to("GET /api/bookmarks/icon?site=http://a"), R"(404 {"detail":"no icon for http://a"})"},
      {response_to("POST /api/bookmarks/icon", R"({"site": "http://a", "data": "iVBO\nRw0="})"),
       R"(422 {"detail":"data must be base64 text"})"},
  };
  for (const auto& [response, expected] : requests) {
    EXPECT_EQ(response, expected);
  }
}

TEST_F(BookmarksApi, IconsOfSites) {
  using qv_core::bookmarks::MAX_ICON;
  core.emplace(home.path());
  EXPECT_EQ(post_icon(MAX_ICON), R"(200 {"site":"https://x.example","type":"image/png"})");
  EXPECT_EQ(post_icon(MAX_ICON + 1), R"(413 {"detail":"an icon is at most 262144 bytes"})");

  const HttpResponse icon = core->client().ask("GET /api/bookmarks/icon?site=https://x.example/&v=2");
  EXPECT_EQ(icon.body.size(), MAX_ICON);
  EXPECT_EQ(icon.header("Content-Type"), "image/png");
  EXPECT_EQ(icon.header("Cache-Control"), "private, max-age=604800");
  EXPECT_EQ(icon.header("X-Content-Type-Options"), "nosniff");
  EXPECT_EQ(icon.header("Content-Security-Policy"), "sandbox; default-src 'none'");
}

}  // namespace
