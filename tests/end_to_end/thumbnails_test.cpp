// Thumbnails and covers: over HTTP, in the real program, with files from a site on loopback.

#include <fmt/core.h>
#include <gmock/gmock.h>

#include <csignal>
#include <fstream>
#include <future>
#include <map>

#include "qv_core/platform/environment.hpp"
#include "qv_core/storage/project_db.hpp"
#include "qv_sdk/support/files.hpp"
#include "qv_sdk/text/split.hpp"
#include "tests/build_paths.hpp"
#include "tests/end_to_end/core_fixture.hpp"
#include "tests/loopback_site.hpp"
#include "tests/plugin_files.hpp"

namespace {

namespace fs = std::filesystem;
namespace storage = qv_core::storage;
using namespace qv_sdk::text;
using testing::StartsWith;

const fs::path PICTURES = fs::path(TESTS_DIR) / "pictures";

/// The site serves the files of `PICTURES`, and the plug-in fetches those that "names" lists.
class Thumbnails : public CoreFixture {
 protected:
  Thumbnails() {
    write_site_plugin(site.address("/"), R"("addresses": ["*.site.example"])",
                      fmt::format(R"(
 def probe(self, ctx, urls):
  return [Probe(url, Verdict.NOT_MINE, preview_url="{}moved") for url in urls]
)",
                                  site.address("/")));
  }

  /// Starts the core with the programs for videos, which `./qv test` installs.
  void start_core(std::vector<std::string> environment = {}) {
    environment.push_back("PATH=" + qv_core::platform::environment_value("PATH"));
    core.emplace(home.path(), std::vector<std::string>(), environment);
  }

  static void respond(LoopbackSite::Visit& visit) {
    std::string name = visit.request().target.substr(1);
    name.erase(0, name.find('-') + 1);  // "2-photo.jpg" is the same picture once more
    name == "moved" ? visit.respond("302 Found", "Location: /photo.gif\r\n")
                    : visit.respond("200 OK", "", qv_sdk::read_file(PICTURES / name));
  }

  /// Starts a run and returns its project. The first pictures are drawn while the run lasts. On a busy machine they are
  /// finished before it is, so a test that is to meet a drawing looks for it before it waits for the run's end.
  std::string fetch(const std::string& names) {
    offer_files(names);
    std::string id = create_project("P", "all");
    start(id);
    return id;
  }

  std::string fetch_all(const std::string& names) {
    std::string id = fetch(names);
    EXPECT_EQ(wait_for_end(id), "completed None");
    return id;
  }

  /// Returns the names of so many pictures that take long to draw, a line each.
  static std::string large_pictures(int count) {
    std::string names;
    for (int n = 0; n < count; ++n) {
      names += fmt::format("{}-large.png\n", n);
    }
    return names;
  }

  HttpResponse thumb_without_wait(const std::string& id, const std::string& item, const std::string& headers = "") {
    return core->client().ask(fmt::format("GET /api/projects/{}/thumb?item={}", id, item), headers);
  }

  /// Asks for a thumbnail until there is one, as a page does: a busy machine takes its time.
  HttpResponse thumb(const std::string& id, const std::string& item, const std::string& headers = "") {
    HttpResponse response;
    wait_until([&] { return (response = thumb_without_wait(id, item, headers)).status != 202; });
    return response;
  }

  HttpResponse cover(const std::string& id) { return core->client().ask("GET /api/projects/" + id + "/cover"); }

  void choose_cover(const std::string& id, const std::string& key) {
    ask("POST /api/projects/" + id + "/cover", fmt::format(R"({{"key": "{}"}})", key));
  }

  void discard(const std::string& id, const std::string& key) {
    ask("POST /api/projects/" + id + "/items/discard", fmt::format(R"({{"keys": ["{}"]}})", key));
    EXPECT_EQ(status, 200);
  }

  /// Returns whether these bytes are anywhere in the files that have the project's thumbnails.
  bool has_in_database(const std::string& id, const std::string& bytes) const {
    const fs::path thumbs = home.path() / "install/projects" / id / "thumbs.db";
    std::ifstream log(thumbs.string() + "-wal", std::ios::binary);  // the core may remove it at any moment
    return contains(std::string(std::istreambuf_iterator<char>(log), {}) + qv_sdk::read_file(thumbs), bytes);
  }

  /// Returns a process of the core that draws pictures, or 0. With a name, it is the one that has that picture open.
  pid_t drawing_process(const std::string& picture = "") const {
    const std::vector<pid_t> processes = core->children()["--draw-pictures"];
    const auto found =
        std::ranges::find_if(processes, [&](pid_t pid) { return picture.empty() || has_open(pid, picture); });
    return found == processes.end() ? 0 : *found;
  }

  static bool has_open(pid_t pid, const std::string& name) {
    std::error_code gone;
    fs::directory_iterator open(fmt::format("/proc/{}/fd", pid), gone);
    while (open != fs::directory_iterator() && fs::read_symlink(*open, gone).filename() != name) {
      open.increment(gone);  // unlike a range-based loop, doesn't throw if the process ends meanwhile
    }
    return open != fs::directory_iterator();
  }

  const LoopbackSite site{respond};
};

TEST_F(Thumbnails, FormatsAndDimensions) {
  start_core();
  Events events(*core, "en");
  struct Case {
    std::string name;
    int status;
    std::string metadata;  ///< category, width, height and seconds
  };
  const std::vector<Case> cases = {
      {"photo.jpg", 200, "picture 600 400 None"},  {"photo.png", 200, "picture 600 400 None"},
      {"photo.gif", 200, "picture 600 400 None"},  {"photo.webp", 200, "picture 600 400 None"},
      {"photo.bmp", 200, "picture 600 400 None"},  {"photo.tif", 200, "picture 600 400 None"},
      {"photo.ico", 200, "picture 48 48 None"},    {"photo.avif", 200, "picture 600 400 None"},
      {"turned.jpg", 200, "picture 400 600 None"}, {"clear.png", 200, "picture 600 400 None"},
      {"inked.jpg", 200, "picture 600 400 None"},  {"cut.png", 422, "picture None None None"},
      {"huge.png", 422, "picture None None None"}, {"drawing.png", 422, "picture None None None"},
      {"film.mp4", 200, "video 320 180 4"},        {"sound.mp4", 422, "audio None None 3"},
      {"list.mp4", 422, "video None None None"},
  };
  std::string names;
  for (const Case& each : cases) {
    names += each.name + '\n';
  }
  const std::string id = fetch_all(names);
  events.until("event: items.measured\ndata: {\"project_id\": \"" + id);
  std::map<std::string, std::string> metadata;
  for (const Case& each : cases) {
    EXPECT_EQ(thumb(id, each.name).status, each.status) << each.name;
  }
  for (const JsonObject& item : objects_in(ask("GET /api/projects/" + id + "/items")["items"])) {
    metadata[to_text(item["key"])] = fmt::format("{} {} {} {}", to_text(item["category"]), to_text(item["width"]),
                                                 to_text(item["height"]), to_text(item["duration"]));
  }
  for (const Case& each : cases) {
    EXPECT_EQ(metadata[each.name], each.metadata) << each.name;
  }

  // The thumbnail is cached now, so it stays when the file goes.
  fs::remove(file("P", "photo.jpg"));
  const HttpResponse cached = thumb(id, "photo.jpg");
  EXPECT_EQ(cached.header("content-type") + ' ' + cached.header("cache-control"), "image/webp private, max-age=300");
  EXPECT_THAT(cached.body, StartsWith("RIFF"));
  EXPECT_EQ(thumb(id, "photo.jpg", "If-None-Match: " + cached.header("etag") + "\r\n").summary(), "304 ");
}

TEST_F(Thumbnails, EventsForMeasuredFiles) {
  start_core();
  Events events(*core, "en");
  const std::string id = fetch_all("photo.jpg\nphoto.png\nphoto.gif");
  const auto has_measures = [](const JsonObject& item) { return !item["width"].is_null(); };
  do {
    events.until("event: items.measured");
  } while (!std::ranges::all_of(objects_in(ask("GET /api/projects/" + id + "/items")["items"]), has_measures));
}

TEST_F(Thumbnails, CoverIsReplacedOnlyByPerson) {
  start_core();
  const auto has_cover = [&](const std::string& id) { return is_true(ask("GET /api/projects/" + id)["has_cover"]); };
  const std::string id = fetch_all("cut.png\nphoto.jpg\n");
  wait_until([&] { return has_cover(id); });
  const std::string first = cover(id).body;
  EXPECT_THAT(first, StartsWith("RIFF"));

  const auto choose = [&](const std::string& key) {
    return to_text(ask("POST /api/projects/" + id + "/cover", fmt::format(R"({{"key": "{}"}})", key))["detail"]);
  };
  EXPECT_EQ(choose("cut.png"), "this file has no picture in it");
  EXPECT_EQ(choose("unknown"), "no file for this item");
  offer_files("clear.png\nphoto.gif\n");
  start(id);
  wait_for_end(id);
  EXPECT_EQ(thumb(id, "photo.gif").status, 200);
  EXPECT_EQ(cover(id).body, first);
  Events events(*core, "en");
  EXPECT_EQ(choose("clear.png"), "None");
  events.until("\"what\": \"updated\"");
  EXPECT_NE(cover(id).body, first);

  // The plug-in's `probe` has given the address of the author's own picture.
  ask("POST /api/detect", R"({"source": "www.site.example/art"})");
  const Json other = ask("POST /api/projects", R"({"name": "Q", "sources": ["www.site.example/art"],
      "plugin_id": "site"})");
  wait_until([&] { return has_cover(to_text(other["id"])); });
}

TEST_F(Thumbnails, SlowPictureIsReadyLater) {
  start_core({"QV_TEST_CLOCK_SCALE=0.01"});
  const std::string id = fetch_all("slow.png\n");
  const HttpResponse later = thumb_without_wait(id, "slow.png");
  EXPECT_EQ(later.summary() + later.header("retry-after"), "202 2");
  EXPECT_EQ(thumb(id, "slow.png").status, 200);
  wait_until([&] { return drawing_process() == 0; });  // after a minute, of which this core's clock makes little
}

TEST_F(Thumbnails, RequestedPictureIsDrawnFirst) {
  start_core();
  const std::string id = fetch_all(large_pictures(20) + "photo.jpg\n");
  EXPECT_EQ(thumb(id, "photo.jpg").status, 200);
  int others = 0;
  for (const JsonObject& item : objects_in(ask("GET /api/projects/" + id + "/items")["items"])) {
    others += item["width"] == Json() && item["key"] != Json("photo.jpg") ? 1 : 0;
  }
  EXPECT_GT(others, 10);  // that are still to be drawn, although they landed first
}

/// Only the picture that crashes the process is given up.
TEST_F(Thumbnails, CrashOfDrawingProcess) {
  const auto thumb_after = [&](int signal) {
    start_core();
    const std::string name = fmt::format("{}-large.png", signal);
    const std::string id = fetch(name + '\n');
    pid_t process = 0;
    wait_until([&] { return (process = drawing_process(name)) != 0; });
    kill(process, signal);
    wait_until([&] { return contains(core->log(), "thumbnail worker died on " + name); });
    const std::string next = fetch_all("photo.jpg\n");  // and meanwhile the death is put on record
    EXPECT_EQ(thumb(next, "photo.jpg").status, 200);
    return thumb(id, name).status;
  };
  EXPECT_EQ(thumb_after(SIGSEGV), 422);  // the picture would do that again
  EXPECT_NE(thumb_after(SIGTERM), 422);  // it was somebody else's doing
}

/// The picture needs more memory than there is, and the page that shows it stays open.
TEST_F(Thumbnails, GivenUpAfterRepeatedKills) {
  start_core();
  const std::string name = "0-large.png";
  const std::string id = fetch(name + '\n');
  const auto kill_drawing_process = [&] {
    pid_t process = 0;
    wait_until([&] { return (process = drawing_process(name)) != 0; });
    kill(process, SIGKILL);
    wait_until([&] { return drawing_process(name) != process; });
  };
  kill_drawing_process();
  std::future<int> page = std::async(std::launch::async, [&] { return thumb(id, name).status; });
  kill_drawing_process();
  EXPECT_EQ(page.get(), 422);
  EXPECT_EQ(thumb_without_wait(id, name).status, 422);
  EXPECT_EQ(drawing_process(name), 0);
}

TEST_F(Thumbnails, ProjectDeletedWhileDrawing) {
  start_core();
  const std::string id = fetch("large.png\n");
  wait_until([&] { return drawing_process("large.png") != 0; });
  wait_for_end(id);
  ask("DELETE /api/projects/" + id);
  wait_until([&] { return drawing_process("large.png") == 0; });
  EXPECT_EQ(thumb(fetch_all("photo.jpg\n"), "photo.jpg").status, 200);
  EXPECT_THAT(core->log(), testing::Not(testing::HasSubstr("WARNING")));
}

TEST_F(Thumbnails, RemovedWithDiscardedFiles) {
  start_core();
  const std::string id = fetch_all("photo.jpg\n");
  wait_until([&] { return cover(id).status == 200; });
  const std::string first = cover(id).body;
  offer_files("clear.png\nturned.jpg\nphoto.gif\n");
  start(id);
  wait_for_end(id);
  const std::string trace = thumb(id, "photo.jpg").body.substr(100, 50);
  EXPECT_TRUE(has_in_database(id, trace));

  discard(id, "photo.jpg");
  EXPECT_FALSE(has_in_database(id, trace));
  wait_until([&] { return cover(id).status == 200; });  // there is none for a moment
  EXPECT_NE(cover(id).body, first);

  choose_cover(id, "turned.jpg");
  const std::string chosen = cover(id).body;
  discard(id, "clear.png");
  EXPECT_EQ(cover(id).body, chosen);

  choose_cover(id, "photo.gif");
  home.write("install/projects/" + id + "/cover.webp", chosen);  // as if the core had been killed on the way
  discard(id, "photo.gif");
  EXPECT_EQ(cover(id).body, chosen);
  discard(id, "turned.jpg");
  EXPECT_EQ(cover(id).status, 404);
}

TEST_F(Thumbnails, CoverWhenFirstFileHasNone) {
  core.emplace(home.path());  // without the programs for videos
  const std::string id = fetch_all("film.mp4\n");
  for (const std::string name : {"photo.jpg", "photo.gif"}) {
    offer_files(name + '\n');
    start(id);
    wait_for_end(id);
    wait_until([&] { return cover(id).status == 200; });
  }
  discard(id, "photo.jpg");
  wait_until([&] { return cover(id).status == 200; });
}

TEST_F(Thumbnails, FilesDiscardedWhileDrawing) {
  start_core();
  const std::string id = fetch(large_pictures(8) + "photo.jpg\nphoto.gif\n");
  wait_until([&] { return drawing_process("0-large.png") != 0; });
  wait_for_end(id);
  fs::remove(file("P", "photo.jpg"));
  ask("POST /api/projects/" + id + "/items/rename", R"({"key": "photo.gif", "name": "other.gif"})");
  discard(id, "0-large.png");

  const auto is_made = [&](const std::string& key) { return thumb(id, key).status == 200; };
  for (int n = 1; n < 8; ++n) {
    EXPECT_TRUE(is_made(fmt::format("{}-large.png", n)));
  }
  wait_until([&] { return drawing_process("0-large.png") == 0; });
  EXPECT_TRUE(is_made("photo.gif"));
  qv_core::storage::Database thumbs(home.path() / "install/projects" / id / "thumbs.db");
  EXPECT_EQ(thumbs.value<std::int64_t>("SELECT COUNT(*) FROM thumb WHERE key = '0-large.png'"), 0);
  EXPECT_THAT(core->log(), testing::Not(testing::HasSubstr("WARNING")));
}

TEST_F(Thumbnails, PicturesWithoutVideoTools) {
  core.emplace(home.path());
  EXPECT_EQ(ask("GET /api/capabilities")["video_thumbnails"], Json(false));
  const std::string id = fetch_all("film.mp4\nphoto.jpg\n");
  EXPECT_EQ(thumb(id, "photo.jpg").status, 200);
  EXPECT_EQ(thumb(id, "film.mp4").summary(), R"(404 {"detail":"no thumbnail for this kind of file"})");
}

/// The preparation of a run has failed, and it still draws a cover when the project runs again.
TEST_F(Thumbnails, DrawingOfFailedRunDuringNextRun) {
  std::atomic<bool> is_drawn = false;
  const LoopbackSite slow_site([&](LoopbackSite::Visit& visit) {
    wait_until([&] { return visit.request().target != "/later" || is_drawn; });
    visit.respond("200 OK", "", "x");
  });
  write_site_plugin(slow_site.address("/"));
  core.emplace(home.path(), std::vector<std::string>(), std::vector{"PATH=" + (home.path() / "tools").string()});
  const std::string id = fetch_all("clip.mp4\nother\n");
  {
    storage::Database db = storage::open_project_db(home.path() / "install/projects" / id);
    db.execute("UPDATE item SET state = 'active' WHERE key = 'other'");
    db.execute("CREATE TRIGGER full BEFORE UPDATE OF state ON item BEGIN SELECT RAISE(ABORT, 'the disk is full'); END");
  }
  for (const char* tool : {"ffmpeg", "ffprobe"}) {
    const fs::path script = home.write(std::string("tools/") + tool, R"(#!/bin/sh
cd "${0%/*}/.."
: > begun
while [ ! -e drawn ]; do /bin/sleep 0.01; done
echo '{}')");
    fs::permissions(script, fs::perms::owner_all);
  }
  start(id);
  EXPECT_THAT(wait_for_end(id), StartsWith("failed"));
  wait_until([&] { return fs::exists(home.path() / "begun"); });
  storage::open_project_db(home.path() / "install/projects" / id).execute("DROP TRIGGER full");
  offer_files("later\n");
  start(id);
  wait_until([&] { return slow_site.requests().size() == 3; });
  home.write("drawn", "");
  std::this_thread::sleep_for(std::chrono::milliseconds(300));
  is_drawn = true;
  EXPECT_EQ(wait_for_end(id), "completed None");
}

}  // namespace
