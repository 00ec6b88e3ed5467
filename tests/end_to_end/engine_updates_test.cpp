// How a plug-in's engine stays fresh without anybody doing anything, in the real program and beside an index on this
// machine.

#include <gmock/gmock.h>

#include <csignal>
#include <mutex>

#include "qv_core/support/folders.hpp"
#include "qv_core/support/sha256.hpp"
#include "qv_sdk/support/files.hpp"
#include "qv_sdk/text/json_writer.hpp"
#include "tests/end_to_end/core_fixture.hpp"
#include "tests/end_to_end/wheels.hpp"
#include "tests/loopback_site.hpp"

namespace {

namespace fs = std::filesystem;
using namespace qv_sdk::text;
using qv_sdk::read_file;
using testing::AllOf;
using testing::HasSubstr;

/// Returns the source of an engine that has its version, and a function that fails.
std::string engine(const std::string& version) {
  return "VERSION = '" + version + "'\ndef fail():\n    raise ValueError(VERSION)\n";
}

// Serves two ends: as the upload time of the offers, and as a mark in the state file. While
// "checked_at" still has this value, the core hasn't finished a check since the test set it back.
constexpr const char* LONG_AGO = "2026-01-01T00:00:00Z";

/// A plug-in "site" that ships "lib" 1.0, and an index that may offer more.
class EngineUpdates : public CoreFixture {
 protected:
  EngineUpdates() {
    // The manifest says "Lib" and the list of libraries "lib", so updates depend on names being
    // compared without regard to case.
    write_plugin(home, "install/plugins/site", R"("engine_updates": [{"package": "Lib", "channel": "stable"}])");
    // The version is written before the engine may fail, so that a test can read which one was
    // used even from a failed run.
    home.write("install/plugins/site/worker.py", R"(
from pathlib import Path
from qv_sdk import *
from qv_sdk.engine import mount
mount(Path(__file__).with_name("libs"))
import lib

class Site(Plugin):
 def discover(self, ctx):
  Path(ctx.destination_root, "version").write_text(lib.VERSION)
  if ctx.sources[0].endswith("fail"): lib.fail()
serve(Site())
)");
    // This list is what the core goes by for the shipped version, while the worker gets what is in
    // the zip file. A test can change one without the other.
    home.write("install/plugins/site/libs.txt", "lib==1.0\n");
    write_zip(home.path() / "install/plugins/site/libs/libs.zip", wheel("lib", "1.0", {{"lib.py", engine("1.0")}}));
  }

  /// `more` wins over what the index says of each wheel.
  void offer(const std::string& version, const std::string& source, JsonObject more = {},
             const std::string& module = "lib.py") {
    offer_wheel("lib", version, wheel("lib", version, {{module, source}}), std::move(more));
  }

  void offer_wheel(const std::string& package, const std::string& version, const Members& members,
                   JsonObject more = {}) {
    const fs::path file = home.path() / (package + "-" + version + "-py3-none-any.whl");
    write_zip(file, members);
    // Size and hash are taken from the file as written, so an offer is consistent unless `more`
    // replaces one of them. That is how the tests make a broken index entry.
    JsonObject offer{{"filename", file.filename().string()},
                     {"url", "/files/" + file.filename().string()},
                     {"hashes", JsonObject{{"sha256", qv_core::sha256_of(read_file(file))}}},
                     {"size", fs::file_size(file)},
                     {"upload-time", LONG_AGO}};
    offer.update(std::move(more));
    // The index may be answering a request at the same moment. The wheel is complete on disk
    // before its entry can be seen.
    const std::lock_guard lock(mutex_);
    // The file name is the key, so offering a version again replaces its entry, for instance with
    // one that is yanked.
    offers_[file.filename()] = std::move(offer);
  }

  void respond(LoopbackSite::Visit& visit) {
    const std::string& target = visit.request().target;
    if (target.starts_with("/files/")) {
      // Just the last part of the target is used, which matches the flat way in which the wheels
      // lie in the home folder.
      respond(visit, read_file(home.path() / fs::path(target).filename()));
      return;
    }
    const std::lock_guard lock(mutex_);
    const JsonArray files = array_of(offers_, [](const auto& entry) { return Json(entry.second); });
    respond(visit, write_json(JsonObject{{"files", files}}, COMPACT));  // those of other packages are left out
  }

  void respond(LoopbackSite::Visit& visit, const std::string& body) const {
    if (!gzips_responses) {
      visit.respond("200 OK", "", body);
      return;
    }
    // The body is packed in place: written to a file, replaced there by its gzipped form, and read
    // back. This applies to wheels as well, whose size and hash in the index are those of the
    // unpacked file.
    const fs::path file = home.write("body", body);
    const ProcessResult packing = run_program({PLAIN_PYTHON, "-c",
                                               "import gzip, sys\npath = sys.argv[1]\nbody = open(path, 'rb').read()\n"
                                               "open(path, 'wb').write(gzip.compress(body))",
                                               file});
    ASSERT_EQ(packing.code, 0) << packing.err;
    visit.respond("200 OK", "Content-Encoding: gzip\r\n", read_file(file));
  }

  /// Starts the core, as if it had last checked the index long ago.
  void start_core() {
    // A first start has no state yet. On later ones, the old time makes the next check due, and
    // lets store_after_check() tell a new check from the last one.
    if (fs::exists(store / "state.json")) {
      JsonObject state = read_json(read_file(store / "state.json")).as<JsonObject>();
      state.set("checked_at", LONG_AGO);
      home.write(store / "state.json", write_json(state, COMPACT));
    }
    core.emplace(home.path(), std::vector<std::string>(), std::vector{"QV_PYPI_URL=" + index.address("/simple/")});
  }

  /// Returns what is in the engine's store once the core has checked for updates.
  std::string store_after_check() const {
    // The state file may not exist yet, or may still have the time that start_core() put there.
    // Both mean that the check isn't over.
    wait_until([&] {
      const Json checked_at =
          fs::exists(store / "state.json") ? read_json(read_file(store / "state.json"))["checked_at"] : Json();
      return !checked_at.is_null() && checked_at != Json(LONG_AGO);
    });
    return files_in_store();
  }

  /// Offers a version that takes its time, and starts the core. Returns the process that tries it out, once it has
  /// begun.
  pid_t start_packing() {
    // The engine runs while it is tried out, and holds the process there until a file "go"
    // appears. It writes its process ID under another name and renames the file, so the test can't
    // read a number that is half written.
    offer("1.1", R"(
import os, time
from pathlib import Path
home = Path(os.environ["HOME"])
home.joinpath("packing.part").write_text(str(os.getpid()))
home.joinpath("packing.part").rename(home / "packing")
while not home.joinpath("go").exists(): time.sleep(0.01)
)");
    // The marker of an earlier round would end the wait below before the new process has begun.
    fs::remove(home.path() / "packing");
    start_core();
    wait_until([&] { return fs::exists(home.path() / "packing"); });
    EXPECT_THAT(files_in_store(), AllOf(HasSubstr("copy "), HasSubstr(".download-"), HasSubstr(".request-")));
    return std::stoi(read_file(home.path() / "packing"));
  }

  /// Returns what is in the engine's store once nothing is being removed from it.
  std::string files_in_store() const {
    std::string names;
    // The names are gathered anew in each round. An entry with a name of eight characters counts
    // as a copy, since its exact name can't be foreseen; "state.json" has ten and stays as it is.
    // One copy and the state give "copy state.json ".
    wait_until([&] {
      names.clear();
      for (const fs::path& entry : qv_core::entries_of(store)) {
        names += entry.filename().string().size() == 8 ? "copy " : entry.filename().string() + " ";
      }
      return names.find(".trash-") == std::string::npos;
    });
    return names;
  }

  /// The version that a new run gets.
  std::string version_in_use(const std::string& source = "tell") {
    // The counter gives each call its own project and folder, so the file that is read at the end
    // can't be from an earlier run. How the run ends isn't checked, as "fail" makes it fail on
    // purpose.
    const std::string id = create_project(fmt::format("run {}", ++runs_), source);
    start(id);
    wait_for_end(id);
    return read_file(file(fmt::format("run {}", runs_), "version"));
  }

  std::string notices() {
    const Json response = ask("GET /api/plugins/site/notices");
    std::string packages;
    for (const Json& package : response["packages"].as<JsonArray>()) {
      packages += to_text(package["name"]) + " " + to_text(package["version"]) + "\n";
    }
    return packages;
  }

  // Counts since the fixture was made, across restarts of the core, because the index outlives
  // them. Tests compare totals or differences.
  auto downloads() const {
    return std::ranges::count_if(index.requests(), [](const auto& each) { return each.target.starts_with("/files/"); });
  }

  const fs::path store = home.path() / "install/engines/site";
  std::atomic<bool> gzips_responses = false;

 private:
  std::mutex mutex_;
  std::map<std::string, JsonObject> offers_;
  int runs_ = 0;

 protected:
  LoopbackSite index{
      [this](LoopbackSite::Visit& visit) { respond(visit); }};  ///< destroyed before what it responds with
};

TEST_F(EngineUpdates, InstallAndYankedRelease) {
  offer("1.1", engine("1.1"));
  // A release candidate isn't for the stable channel, so 1.1 is taken although 1.2rc1 is higher.
  offer("1.2rc1", engine("1.2rc1"));
  start_core();
  EXPECT_EQ(store_after_check(), "copy state.json ");
  EXPECT_EQ(version_in_use("fail"), "1.1");
  EXPECT_THAT(core->log(), HasSubstr("in fail\n"));
  EXPECT_THAT(core->log(), HasSubstr("raise ValueError(VERSION)"));
  EXPECT_EQ(notices(), "lib 1.1\n");

  core.reset();
  // The withdrawn release is already installed. Its copy has to go, and the plug-in falls back to
  // the 1.0 that it ships.
  offer("1.1", engine("1.1"), {{"yanked", true}});
  start_core();
  EXPECT_EQ(store_after_check(), "state.json ");
  EXPECT_EQ(version_in_use(), "1.0");
  EXPECT_EQ(notices(), "lib 1.0\n");
}

TEST_F(EngineUpdates, RejectedReleaseIsFetchedOnce) {
  // Each call is one start of the core with one check, after which the shipped version must still
  // be in use. It returns the total of downloads so far.
  const auto downloads_after_check = [&] {
    start_core();
    EXPECT_EQ(store_after_check(), "state.json ");
    EXPECT_EQ(version_in_use(), "1.0");
    core.reset();
    return downloads();
  };
  offer("1.1", "import nothing_like_it");
  EXPECT_EQ(downloads_after_check(), 1);
  offer("1.2", "", {}, "no-module.txt");
  EXPECT_EQ(downloads_after_check(), 2);
  // Nothing has changed since the last check, so neither refused release is fetched again and the
  // total stays 2.
  EXPECT_EQ(downloads_after_check(), 2);
  // A change in what the plug-in ships gives refused releases another chance, even if 1.0.0 means
  // the same version. One wheel is fetched, not two, although 1.1 and 1.2 are both on offer.
  home.write("install/plugins/site/libs.txt", "lib==1.0.0\n");
  EXPECT_EQ(downloads_after_check(), 3);
}

TEST_F(EngineUpdates, RetryAfterTemporaryErrors) {
  // The sizes are one below and one above the real one; 1 << 20 is the 1048576 in the message. In
  // the last two cases the download is fine, but the process that tries the engine ends without a
  // verdict: with 0 and no copy, or by signal 9, which is reported as -9.
  const std::tuple<std::string, JsonObject, std::string> cases[] = {
      {engine("1.1"), {{"size", 5}}, "1.1 did not download: "},
      {engine("1.1"), {{"size", 1 << 20}}, " bytes arrived, the index said 1048576"},
      {engine("1.1"), {{"hashes", JsonObject{{"sha256", "ab"}}}}, " is not the ab the index gave"},
      {engine("1.1"), {{"url", "http://127.0.0.1:9/"}}, "1.1 did not download: "},
      {"import os; os._exit(0)", {}, "the check of 1.1 failed with 0: "},
      {"import os; os.kill(os.getpid(), 9)", {}, "the check of 1.1 failed with -9: "},
  };
  for (const auto& [source, entry, line] : cases) {
    offer("1.1", source, entry);
    start_core();
    EXPECT_EQ(store_after_check(), "state.json ");
    EXPECT_THAT(core->log(), HasSubstr(line));
    // A release that was refused for good would be on record here. An empty record is what lets
    // the next round try the same 1.1 again.
    EXPECT_EQ(read_json(read_file(store / "state.json"))["rejected"], Json(JsonObject()));
    core.reset();
  }
}

TEST_F(EngineUpdates, GzippedResponsesOfIndex) {
  offer("1.1", engine("1.1"));
  gzips_responses = true;
  start_core();
  EXPECT_EQ(store_after_check(), "copy state.json ");
  EXPECT_EQ(version_in_use(), "1.1");
}

TEST_F(EngineUpdates, UpdateOfNewPlugin) {
  const fs::path plugin = home.path() / "install/plugins/site";
  // The core starts without the plug-in, and meets it at the refresh. The check must follow from
  // that, not from the start.
  fs::rename(plugin, home.path() / "site");
  offer("1.1", engine("1.1"));
  start_core();
  fs::rename(home.path() / "site", plugin);
  ask("POST /api/plugins/refresh");
  EXPECT_EQ(store_after_check(), "copy state.json ");

  // For one refresh, the plug-in has no manifest. If the core took it for removed, it would throw
  // away the engine's copy.
  fs::rename(plugin / "plugin.json", home.path() / "plugin.json");  // as if it were just being replaced
  ask("POST /api/plugins/refresh");
  fs::rename(home.path() / "plugin.json", plugin / "plugin.json");
  ask("POST /api/plugins/refresh");
  EXPECT_EQ(files_in_store(), "copy state.json ");
  EXPECT_EQ(version_in_use(), "1.1");
}

/// Two engines, of which each release works with some releases of the other.
TEST_F(EngineUpdates, DependenciesBetweenPackages) {
  write_plugin(home, "install/plugins/site", R"("engine_updates": [{"package": "help", "channel": "stable"},
                                                                   {"package": "lib", "channel": "stable"}])");
  home.write("install/plugins/site/libs.txt", "lib[fast]==1.0\nhelp==1.0\n");
  // The version that a run reports names both packages, such as "1.0 with 1.0", so one string
  // tells which pair was loaded together.
  const auto help = [](const std::string& version) {
    return wheel("help", version, {{"help.py", "VERSION = '" + version + "'"}});
  };
  const auto lib = [](const std::string& version, const std::string& required) {
    return wheel("lib", version, {{"lib.py", "import help\nVERSION = '" + version + " with ' + help.VERSION"}},
                 "Requires-Dist: help" + required + "\n");
  };
  // The requirement holds just for the extra "fast", which the plug-in's list asks for. That ties
  // lib 1.0 to help 1.0.
  write_zip(home.path() / "install/plugins/site/libs/libs.zip", lib("1.0", "==1.0; extra == 'fast'"));
  write_zip(home.path() / "install/plugins/site/libs/more.zip", help("1.0"));
  const auto version_after_check = [&] {
    start_core();
    store_after_check();
    const std::string versions = version_in_use();
    core.reset();
    return versions;
  };

  offer_wheel("help", "2.0", help("2.0"));
  // help 2.0 would break lib 1.0, which needs help 1.0, and lib 2.0 needs help 2.0. Taken one at a
  // time, both are refused, and the second check doesn't download them again: two downloads in
  // total.
  offer_wheel("lib", "2.0", lib("2.0", "==2.0"));
  EXPECT_EQ(version_after_check(), "1.0 with 1.0");  // neither can go first
  EXPECT_EQ(version_after_check(), "1.0 with 1.0");
  EXPECT_EQ(downloads(), 2);

  // lib 1.5 accepts help 1.0 and anything newer, and so opens the way. The first check takes it
  // beside help 1.0. The next can then take help 2.0, and after it lib 2.0.
  offer_wheel("lib", "1.5", lib("1.5", ">=1.0"));
  EXPECT_EQ(version_after_check(), "1.5 with 1.0");
  EXPECT_EQ(version_after_check(), "2.0 with 2.0");

  // Without help 2.0, the shipped 1.0 is in use again. lib 2.0 can't work with that, so lib has to
  // go back to 1.5.
  offer_wheel("help", "2.0", help("2.0"), {{"yanked", true}});
  EXPECT_EQ(version_after_check(), "1.5 with 1.0");
}

/// The script imports what it needs at its top, and a newer version doesn't have that any more.
TEST_F(EngineUpdates, ReleaseThatBreaksThePlugin) {
  const auto release = [&](const std::string& version) {
    write_plugin(home, "install/plugins/site",
                 R"("version": ")" + version + R"(", "engine_updates": [{"package": "lib", "channel": "stable"},
                                                                        {"package": "help", "channel": "stable"}])");
  };
  release("1");
  home.write("install/plugins/site/libs.txt", "lib==1.0\nhelp==1.0\n");
  home.write("install/plugins/site/worker.py", R"(
from pathlib import Path
from qv_sdk import *
from qv_sdk.engine import mount
mount(Path(__file__).with_name("libs"))
import help
from lib import VERSION, fail

class Site(Plugin):
 def discover(self, ctx):
  Path(ctx.destination_root, "version").write_text(VERSION + " with " + help.VERSION)
serve(Site())
)");
  const auto help = [](const std::string& version) {
    return wheel("help", version, {{"help.py", "VERSION = '" + version + "'"}});
  };
  write_zip(home.path() / "install/plugins/site/libs/more.zip", help("1.0"));

  // This release can be imported by itself, so it passes the try-out. That `fail` is gone comes
  // out when the plug-in's own script starts.
  offer("2.0", "VERSION = '2.0'");
  offer_wheel("help", "2.0", help("2.0"));
  start_core();
  EXPECT_EQ(store_after_check(), "copy copy state.json ");
  // The run isn't lost: it goes on with the versions that the plug-in ships, for both packages.
  EXPECT_EQ(version_in_use(), "1.0 with 1.0");
  EXPECT_THAT(core->log(), HasSubstr("lib of site: 2.0 is not taken (import): worker exited before saying anything: "
                                     "ImportError: cannot import name 'fail'"));
  EXPECT_EQ(store_after_check(),
            "copy state.json ");  // what was only tried out beside the refused copy is fetched again
  EXPECT_EQ(version_in_use(), "1.0 with 2.0");
  const auto before = downloads();
  // A new version of the plug-in might work with the refused lib 2.0, so that is fetched once
  // more. The copy of help stays, hence one download and not two.
  release("2");
  core.reset();
  start_core();
  store_after_check();
  EXPECT_EQ(downloads(), before + 1);
  EXPECT_EQ(version_in_use(), "1.0 with 2.0");

  // These scripts fail with the engine's copy and without it. The second kills itself when it gets
  // a copy, and otherwise ends without a word. The fault is thus the plug-in's, and the copy must
  // stay in the store.
  const std::pair<std::string, std::string> errors_without_engine[] = {
      {"raise OSError('always')", "worker exited before saying anything: OSError: always"},
      {"import os\nif 'QV_ENGINE_PATHS' in os.environ: os.kill(os.getpid(), 9)",
       "worker exited before saying anything"},
  };
  for (const auto& [script, detail] : errors_without_engine) {
    home.write("install/plugins/site/worker.py", script);
    const std::string id = create_project(detail, "tell");
    start(id);
    EXPECT_EQ(wait_for_end(id), "failed run.core_error");
    EXPECT_THAT(repr(ask("GET /api/projects/" + id)), HasSubstr("'detail': '" + detail + "'"));
    EXPECT_EQ(files_in_store(), "copy state.json ");
  }
}

TEST_F(EngineUpdates, PluginShipsTheSameRelease) {
  offer("1.1", engine("1.1"));
  start_core();
  EXPECT_EQ(store_after_check(), "copy state.json ");
  home.write("install/plugins/site/libs.txt", "lib==1.1\n");
  ask("POST /api/plugins/refresh");
  EXPECT_EQ(files_in_store(), "state.json ");
  EXPECT_EQ(version_in_use(), "1.0");  // whatever the plug-in really ships
}

TEST_F(EngineUpdates, PluginChangesDuringUpdate) {
  // The order matters: the plug-in changes while 1.1 is being tried out, and only then may the
  // try-out finish. Its result is older than the 2.0 that the plug-in now claims to ship, and must
  // not be kept.
  start_packing();
  home.write("install/plugins/site/libs.txt", "lib==2.0\n");
  ask("POST /api/plugins/refresh");
  home.write("go", "");
  EXPECT_EQ(store_after_check(), "state.json ");
}

TEST_F(EngineUpdates, CoreEndsDuringUpdate) {
  for (const int how : {SIGKILL, SIGTERM}) {
    const pid_t child = start_packing();
    kill(core->process.id(), how);
    core->process.wait();
    // Signal 0 just asks whether the process exists. The file "go" never comes, so the process
    // would wait forever if it didn't end along with the core.
    wait_until([&] { return kill(child, 0) != 0; });
  }
  // With the release withdrawn, there is nothing to pack. What the interrupted rounds have left in
  // the store must therefore be cleaned up by this start.
  offer("1.1", engine("1.1"), {{"yanked", true}});
  start_core();
  EXPECT_EQ(store_after_check(), "state.json ");
}

}  // namespace
