// All that a person does with a site, from its address to the restored project. Then the core stops while it is busy
// with everything at once.

#include <gmock/gmock.h>

#include <csignal>
#include <map>
#include <thread>

#include "qv_sdk/support/files.hpp"
#include "qv_sdk/text/split.hpp"
#include "tests/build_paths.hpp"
#include "tests/end_to_end/bridge.hpp"
#include "tests/end_to_end/core_fixture.hpp"
#include "tests/loopback_site.hpp"

namespace {

namespace fs = std::filesystem;
using namespace qv_sdk::text;
using testing::HasSubstr;

// The plugin's worker. With a count of 2, the source ".../summer" yields "summer-0.png" and
// "summer-1.png", fetched from the address in the file "site" beside the script. A probe or tool
// call for an "endless" album returns only once the context is stopping, which keeps a worker busy
// for as long as a test needs.
constexpr const char* ALBUMS = R"(
import time
from pathlib import Path
from qv_sdk import *
from qv_sdk.tools import Hints, Tools, ToolDeclaration, ToolResult
from qv_sdk.transfer import Pump, Wanted

SITE = Path(__file__).with_name("site").read_text()

class Albums(Plugin):
    def probe(self, ctx, urls):
        while "endless" in urls[0] and not ctx.stopping:
            time.sleep(0.01)
        return [Probe(url, Verdict.MINE) for url in urls]

    def ask_about(self, ctx, url, answers=None, *, wizard=False):
        count = SettingField("count", "number", label="count", default=1)
        return AskAbout(url, [SettingSection("album", "album", fields=[count])],
                        i18n={"en": {"album": "Album", "count": "Pictures"}})

    def discover(self, ctx):
        with Pump(ctx) as pump:
            for source in ctx.sources:
                for number in range(int(ctx.section_settings["album"]["count"])):
                    name = f"{source.rsplit('/')[-1]}-{number}.png"
                    pump.submit(Wanted(key=name, url=SITE + name, relative_path=name))

    def tools(self, ctx):
        schema = {"type": "object", "additionalProperties": False,
                  "properties": {"album": {"type": "string", "description": "Its name."}}}
        return Tools([ToolDeclaration("look_up", "Looks up an album.", schema, Hints(read_only=True))])

    def call_tool(self, ctx, name, arguments):
        while arguments["album"] == "endless" and not ctx.stopping:
            time.sleep(0.01)
        return ToolResult({"found": arguments["album"]})

serve(Albums())
)";

class Workflow : public CoreFixture {
 protected:
  // Members are built before this body runs, so the site already has its address. The plugin is
  // complete before a test starts its core.
  Workflow() {
    write_plugin(home, "install/plugins/albums",
                 R"("addresses": ["*.albums.example"], "per_address_settings": true, "offers_tools": true)");
    home.write("install/plugins/albums/worker.py", ALBUMS);
    home.write("install/plugins/albums/site", site.address());
  }

  /// Long enough to be worth going on with after half of it.
  static std::string picture_of(const std::string& name) {
    // The zeros follow the image's own data, so the file is larger but can still be drawn.
    return qv_sdk::read_file(fs::path(TESTS_DIR) / "pictures" / name) + std::string(200'000, 0);
  }

  /// "summer-0.png" comes at once, and "summer-1.png" stands still after its first half until it is asked for again. An
  /// endless album begins with a picture that takes long to draw.
  static void respond(LoopbackSite::Visit& visit) {
    const LoopbackSite::Request request = visit.request();
    const bool is_endless = contains(request.target, "endless");
    const std::string picture = picture_of(is_endless ? "slow.png" : "photo.png");
    // Ranges come first, because the second request for "summer-1.png" also matches the next
    // branch and would stand still again. For a picture of 250,000 bytes, "bytes=125000-" is
    // answered with "bytes 125000-249999/250000" and the second half; stoul stops at the dash.
    if (const std::string range = request.header("range"); !range.empty()) {
      const std::size_t begin = std::stoul(range.substr(range.find('=') + 1));
      const std::string headers =
          fmt::format("Content-Range: bytes {}-{}/{}\r\n", begin, picture.size() - 1, picture.size());
      visit.respond("206 Partial Content", headers + "ETag: \"1\"\r\n", picture.substr(begin));
    } else if (contains(request.target, "-1.png")) {
      // The full length is announced but only half is sent, so the client knows that the file is
      // incomplete. The ETag is the same in every branch, which marks both parts as belonging to
      // one file.
      visit.send(fmt::format("HTTP/1.1 200 OK\r\nETag: \"1\"\r\nContent-Length: {}\r\n\r\n", picture.size()));
      visit.send(std::string_view(picture).substr(0, picture.size() / 2));
      visit.wait(std::chrono::hours(1));
    } else {
      visit.respond("200 OK", "ETag: \"1\"\r\n", picture);
    }
  }

  /// Creates a project from the form of an address, and starts it.
  std::string download(const std::string& album) {
    const std::string source = "https://www.albums.example/" + album;
    const Json form = ask("POST /api/ask-about", fmt::format(R"({{"plugin_id": "albums", "source": "{}"}})", source));
    // The worker's label is "count"; "Pictures" is its English text from the plugin's i18n table.
    EXPECT_EQ(to_text(form["sections"].as<JsonArray>().at(0)["fields"].as<JsonArray>().at(0)["label"]), "Pictures");
    // The count of 2 replaces the form's default of 1. Without it there would be no "-1.png", the
    // picture that stands still.
    const Json made = ask("POST /api/projects", fmt::format(R"({{"name": "{}", "sources": ["{}"], "plugin_id": "albums",
                                           "section_settings": {{"album": {{"count": 2}}}}}})",
                                                            album, source));
    start(to_text(made["id"]));
    return to_text(made["id"]);
  }

  // Counts the items that the core itself lists as done, not the files in the folder.
  std::size_t count_done(const std::string& id) {
    return ask("GET /api/projects/" + id + "/items?state=done")["items"].as<JsonArray>().size();
  }

  const LoopbackSite site{respond};
};

TEST_F(Workflow, FromAddressToRestoredProject) {
  core.emplace(home.path());
  // Opened before the project is made, so that the events of its run can't be missed.
  Events events(*core, "en");
  EXPECT_THAT(repr(ask("POST /api/detect", R"({"source": "www.albums.example/summer"})")["candidates"]),
              HasSubstr("'verdict': 'mine'"));

  const std::string id = download("summer");
  events.until("event: run.started");
  events.until("event: items.arrived");
  const fs::path half = file("summer", "summer-1.png.part");
  // Stopping before any byte was saved would leave nothing to resume, and the next request would
  // then have no range to ask for.
  wait_until([&] { return fs::exists(half) && fs::file_size(half) > 0; });
  stop(id);
  EXPECT_EQ(wait_for_end(id), "stopped None");
  EXPECT_EQ(count_done(id), 1);
  start(id);
  EXPECT_EQ(wait_for_end(id), "completed None");
  EXPECT_EQ(count_done(id), 2);
  EXPECT_EQ(site.requests().size(), 3);  // the first file isn't fetched again, and the second goes on

  HttpResponse thumb;
  // Status 202 means that the thumbnail isn't ready yet. The last response is kept for the check
  // of its type.
  wait_until([&] {
    thumb = core->client().ask("GET /api/projects/" + id + "/thumb?item=summer-1.png");
    return thumb.status != 202;
  });
  EXPECT_EQ(thumb.header("content-type"), "image/webp");
  ask("POST /api/projects/" + id + "/items/rename", R"({"key": "summer-1.png", "name": "beach.png"})");
  // Equal bytes show that the two halves were joined without a gap or an overlap, and that
  // renaming kept the content.
  EXPECT_EQ(qv_sdk::read_file(file("summer", "beach.png")), picture_of("photo.png"));

  // The bridge is a process of its own, which is told the installation folder of the running core.
  // The call passes through to the plugin's call_tool, which returns the album's name under
  // "found".
  Bridge app({PROGRAM, "--mcp", "--install-dir", core->install_dir});
  EXPECT_THAT(app.ask(call("look_up", R"({"album": "summer"})")), HasSubstr("found"));

  // With files=true the pictures go as well as the project, which the trash must still be able to
  // bring back.
  ask("DELETE /api/projects/" + id + "?files=true");
  EXPECT_FALSE(fs::exists(file("summer", "beach.png")));
  const Json deleted = ask("GET /api/trash")["trash"].as<JsonArray>().at(0);
  const Json restored = ask("POST /api/trash/" + to_text(deleted["id"]) + "/restore");
  EXPECT_EQ(repr(restored["sources"]), "['https://www.albums.example/summer']");

  // From here on, work piles up that doesn't end by itself: a download, a tool call and a probe.
  download("endless");
  app.send(call("look_up", R"({"album": "endless"})"));
  Client probing = core->client();
  // This request is answered only when the probe ends, so it waits in a thread and has a client of
  // its own.
  std::thread waiting([&] { probing.ask("POST /api/detect", "", R"({"source": "www.albums.example/endless"})"); });
  std::map<std::string, std::vector<pid_t>> busy;
  // The condition stores what it sees, so busy keeps the processes of the moment when all the work
  // was under way: three workers and one other role.
  wait_until([&] { return (busy = core->children()).size() == 2 && busy["--run-worker"].size() == 3; });
  EXPECT_EQ(core->stop().code, 0);
  // Joining before the stop would hang, as the probe runs until its context is stopping.
  waiting.join();
  EXPECT_THAT(core->log(), HasSubstr("the core has stopped"));
  EXPECT_THAT(core->log(), testing::Not(testing::ContainsRegex(" (ERROR|CRITICAL) ")));
  for (const auto& [role, processes] : busy) {
    for (const pid_t process : processes) {
      // Signal 0 isn't delivered; kill only reports whether the process still exists.
      wait_until([&] { return kill(process, 0) != 0; });  // one that was killed takes a moment to go
    }
  }
}

/// Everything is on a stick, which the next computer mounts elsewhere. In between, the core is started without its
/// option.
TEST_F(Workflow, PortableInstallationOnAnotherComputer) {
  const std::vector<std::string> portable = {"--portable-root", "."};
  // Serves for the first run too: starts the project and returns how the run ended.
  const auto run_again = [&](const std::string& id) {
    start(id);
    return wait_for_end(id);
  };
  write_site_plugin(site.address());
  offer_files("a.png\nb.png");
  core.emplace(home.path(), portable);
  const std::string id = create_project("Cats", "all");
  EXPECT_EQ(run_again(id), "completed None");
  core->stop();

  core.emplace(home.path());
  // Without the option the core can't tell where the project's folder is, and the run must fail
  // with this reason.
  EXPECT_EQ(run_again(id), "failed run.portable_root_missing");
  core->stop();

  // The third picture gives the run on the other computer something new to fetch.
  offer_files("a.png\nb.png\nc.png");
  const TemporaryFolder elsewhere;
  // The core has stopped, so nothing is in use while both folders move. A rename works only within
  // one file system.
  fs::rename(home.path() / "install", elsewhere.path() / "install");
  fs::rename(home.path() / "downloads", elsewhere.path() / "downloads");
  core.emplace(elsewhere.path(), portable);
  EXPECT_EQ(run_again(id), "completed None");
  // One request for each picture: "a.png" and "b.png" in the first run and "c.png" in the last.
  // The failed run fetched nothing, and the moved files were recognised.
  EXPECT_EQ(site.requests().size(), 3);
  for (const char* name : {"a.png", "b.png", "c.png"}) {
    // These names contain neither "endless" nor "-1.png", so respond sends the whole photo for
    // each.
    EXPECT_EQ(qv_sdk::read_file(elsewhere.path() / "downloads/Cats" / name), picture_of("photo.png"));
  }
}

}  // namespace
