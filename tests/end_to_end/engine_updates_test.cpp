// How a plug-in's engine stays fresh without anybody doing anything, in the real program and beside an index on this
// machine.

#include <gmock/gmock.h>

#include <csignal>
#include <mutex>

#include "qv_core/support/folders.hpp"
#include "qv_core/support/sha256.hpp"
#include "qv_sdk/platform/process.hpp"
#include "qv_sdk/support/files.hpp"
#include "qv_sdk/text/json_writer.hpp"
#include "tests/end_to_end/runs_in_a_core.hpp"
#include "tests/end_to_end/wheels.hpp"
#include "tests/loopback_site.hpp"

namespace {

namespace fs = std::filesystem;
using namespace qv_sdk::text;
using qv_sdk::read_file;
using testing::AllOf;
using testing::HasSubstr;

/// The engine says which version it is, and fails when it is told to.
std::string engine(const std::string& version) {
  return "VERSION = '" + version + "'\ndef fail():\n    raise ValueError(VERSION)\n";
}

/// A plug-in "site" that ships "lib" 1.0, and an index that may offer more.
class EngineUpdates : public RunsInACore {
 protected:
  EngineUpdates() {
    write_plugin(home, "install/plugins/site", R"("engine_updates": [{"package": "Lib", "channel": "stable"}])");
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
    home.write("install/plugins/site/libs.txt", "lib==1.0\n");
    write_zip(home.path() / "install/plugins/site/libs/libs.zip", wheel("lib", "1.0", {{"lib.py", engine("1.0")}}));
  }

  void offer(const std::string& version, const std::string& source, bool yanked = false) {
    const fs::path file = home.path() / ("lib-" + version + "-py3-none-any.whl");
    write_zip(file, wheel("lib", version, {{"lib.py", source}}));
    qv_core::Sha256 sha256;
    sha256.add(read_file(file));
    const std::lock_guard lock(offers_change_);
    offers_[file.filename()] = JsonObject{{"filename", file.filename().string()},
                                          {"url", "/files/" + file.filename().string()},
                                          {"hashes", JsonObject{{"sha256", sha256.digest()}}},
                                          {"size", fs::file_size(file)},
                                          {"upload-time", "2026-01-01T00:00:00Z"},
                                          {"yanked", yanked}};
  }

  void answer(LoopbackSite::Visit& visit) {
    const std::string& target = visit.request().target;
    if (target != "/simple/lib/") {
      visit.answer("200 OK", "", read_file(home.path() / fs::path(target).filename()));
      return;
    }
    const std::lock_guard lock(offers_change_);
    const JsonArray files = array_of(offers_, [](const auto& entry) { return Json(entry.second); });
    visit.answer("200 OK", "", write_json(JsonObject{{"files", files}}, COMPACT));
  }

  /// Starts the core, a day after its last look at the index.
  void start_core() {
    if (fs::exists(store / "state.json")) {
      JsonObject state = read_json(read_file(store / "state.json")).as<JsonObject>();
      state.set("checked_at", "2026-01-01T00:00:00Z");
      home.write(store / "state.json", write_json(state, COMPACT));
    }
    core.emplace(home.path(), std::vector<std::string>(), std::vector{"QV_PYPI_URL=" + index.address("/simple/")});
  }

  /// Starts it and lets it look after the engine. Answers with the names in its store.
  std::string after_a_look() {
    start_core();
    wait_until([&] {
      return fs::exists(store / "state.json") &&
             read_json(read_file(store / "state.json"))["checked_at"] != Json("2026-01-01T00:00:00Z") &&
             read_json(read_file(store / "state.json"))["checked_at"] != Json();
    });
    return in_store();
  }

  /// What lies there once all is gone that is on its way out.
  std::string in_store() const {
    std::string names;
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
  std::string version_in_use(const std::string& does = "tell") {
    const std::string id = project(fmt::format("run {}", ++runs_), does);
    start(id);
    end_of(id);
    return read_file(file(fmt::format("run {}", runs_), "version"));
  }

  std::string notices() {
    const Json answer = ask("GET /api/plugins/site/notices");
    std::string packages;
    for (const Json& package : answer["packages"].as<JsonArray>()) {
      packages += to_text(package["name"]) + " " + to_text(package["version"]) + "\n";
    }
    return packages;
  }

  auto downloads() const {
    return std::ranges::count_if(index.requests(), [](const auto& each) { return each.target != "/simple/lib/"; });
  }

  const fs::path store = home.path() / "install/engines/site";
  LoopbackSite index{[this](LoopbackSite::Visit& visit) { answer(visit); }};

 private:
  std::mutex offers_change_;
  std::map<std::string, JsonObject> offers_;
  int runs_ = 0;
};

TEST_F(EngineUpdates, AreInUseAtTheNextRunUntilTheyAreWithdrawn) {
  offer("1.1", engine("1.1"));
  offer("1.2rc1", engine("1.2rc1"));
  EXPECT_EQ(after_a_look(), "copy state.json ");
  EXPECT_EQ(version_in_use("fail"), "1.1");
  EXPECT_THAT(core->log(), HasSubstr("in fail\n"));
  EXPECT_THAT(core->log(), HasSubstr("raise ValueError(VERSION)"));
  EXPECT_EQ(notices(), "lib 1.1\n");

  core.reset();
  offer("1.1", engine("1.1"), true);
  EXPECT_EQ(after_a_look(), "state.json ");
  EXPECT_EQ(version_in_use(), "1.0");
  EXPECT_EQ(notices(), "lib 1.0\n");
}

TEST_F(EngineUpdates, AreFetchedOnceWhenTheyWillNotDo) {
  offer("1.1", "import nothing_like_it");
  for (int day = 0; day < 2; ++day) {
    EXPECT_EQ(after_a_look(), "state.json ");
    EXPECT_EQ(version_in_use(), "1.0");
    core.reset();
  }
  EXPECT_EQ(downloads(), 1);

  home.write("install/plugins/site/libs.txt", "lib==1.0.0\n");
  after_a_look();
  EXPECT_EQ(downloads(), 2);
}

TEST_F(EngineUpdates, GoWhenThePluginShipsThemItself) {
  offer("1.1", engine("1.1"));
  EXPECT_EQ(after_a_look(), "copy state.json ");
  home.write("install/plugins/site/libs.txt", "lib==1.1\n");
  ask("POST /api/plugins/refresh");
  EXPECT_EQ(in_store(), "state.json ");
  EXPECT_EQ(version_in_use(), "1.0");  // whatever the plug-in really ships
}

TEST_F(EngineUpdates, LeaveNothingBehindWhenTheCoreIsKilledMeanwhile) {
  offer("1.1", "import os, time\nopen(os.environ['HOME'] + '/packing', 'w').write(str(os.getpid()))\ntime.sleep(600)");
  start_core();
  const fs::path packing = home.path() / "packing";
  wait_until([&] { return fs::exists(packing) && !read_file(packing).empty(); });
  EXPECT_THAT(in_store(), AllOf(HasSubstr("copy "), HasSubstr(".download-"), HasSubstr(".request-")));
  const pid_t child = std::stoi(read_file(packing));
  kill(core->process.id(), SIGKILL);
  core->process.wait();
  wait_until([&] { return kill(child, 0) != 0; });

  offer("1.1", engine("1.1"), true);
  EXPECT_EQ(after_a_look(), "state.json ");
}

}  // namespace
