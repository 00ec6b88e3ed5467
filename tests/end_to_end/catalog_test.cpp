// How recipes come to a plug-in and leave it again, in the real program and beside a catalogue on this machine.

#include <gmock/gmock.h>

#include <csignal>
#include <future>
#include <mutex>
#include <thread>

#include "qv_core/support/sha256.hpp"
#include "qv_sdk/support/files.hpp"
#include "qv_sdk/text/json_writer.hpp"
#include "tests/build_paths.hpp"
#include "tests/catalog_signing.hpp"
#include "tests/end_to_end/core_fixture.hpp"
#include "tests/end_to_end/installed_plugins.hpp"
#include "tests/loopback_site.hpp"

namespace {

namespace fs = std::filesystem;
using namespace qv_sdk::text;
using qv_core::sha256_of;
using qv_sdk::read_file;
using testing::HasSubstr;

/// A plug-in "site" that reads recipes, and a service that publishes them. A recipe is any text without "bad" in it.
class Catalog : public CoreFixture {
 protected:
  Catalog() {
    install_plugin(home, "site", R"(
 def discover(self, ctx):
  from qv_sdk.transfer import Pump, Wanted
  what, _, file = ctx.sources[0].partition("/need/")
  if file:
   with Pump(ctx) as pump:
    pump.submit(Wanted("a", what + "/files/" + file, "a"))
    ctx.call("catalog.install", {"entry": "1"})
 def ask_about(self, ctx, url, answers=None, *, wizard=False):
  ctx.call("catalog.install", {"entry": "1"})
  return AskAbout(url)
 def tools(self, ctx):
  return Tools([tool("catalog_check", ["core"], folder="string", id="string"),
                tool("catalog_recipe", ["core"], url="string", state_dir="string"), tool("need", ["ui"], entry="string")])
 def call_tool(self, ctx, name, arguments):
  if name == "need": ctx.call("catalog.install", arguments)
  if name == "catalog_recipe": return ToolResult({"entry": "1", "version": 1, "level": "ours", "fix": "none"})
  if name == "catalog_check":
   text = Path(arguments["folder"], arguments["id"] + ".json").read_text()
   if "bad" in text: raise ToolError("BAD_RECIPE", text)
   if "own" in text: Path(arguments["folder"], "notes").touch()
  return ToolResult({"recipes": sorted(each.parent.name for each in ctx.catalog_dir.glob("*/entry.json"))}))");
  }

  struct Recipe {
    std::string entry;
    int version;
    std::string text;
    std::string min_program_version = "1.0.0";
  };

  /// Publishes an index, signed with `key`.
  void publish(int number, const std::vector<Recipe>& recipes, const std::string& key = read_file(CATALOG_KEY)) {
    const std::lock_guard lock(mutex_);
    JsonArray entries;
    for (const Recipe& recipe : recipes) {
      files_[sha256_of(recipe.text)] = recipe.text;
      entries.emplace_back(JsonObject{{"plugin", "site"},
                                      {"entry", recipe.entry},
                                      {"version", recipe.version},
                                      {"level", "ours"},
                                      {"requires", recipe.min_program_version},
                                      {"id", "recipe"},
                                      {"files", JsonObject{{"recipe.json", sha256_of(recipe.text)}}}});
    }
    const JsonObject index{{"format", 1}, {"number", number}, {"published", "today"}, {"entries", std::move(entries)}};
    envelope_ = catalog_signing::signed_envelope(key, write_json(index, COMPACT));
  }

  std::string envelope() {
    const std::lock_guard lock(mutex_);
    return envelope_;
  }

  /// Serves another file in the place of one that was published.
  void tamper(const std::string& published, const std::string& served) {
    const std::lock_guard lock(mutex_);
    files_[sha256_of(published)] = served;
  }

  /// Changes one byte of what was signed.
  void tamper_with_index() {
    const std::lock_guard lock(mutex_);
    char& digit = envelope_[envelope_.find("payload") + 50];
    digit = digit == 'A' ? 'B' : 'A';
  }

  void respond(LoopbackSite::Visit& visit) {
    const std::string& target = visit.request().target;
    while (target.starts_with(stalled_target)) {
      visit.wait(std::chrono::milliseconds(1));
    }
    if (visit.request().method == "POST") {
      const std::lock_guard lock(mutex_);
      submitted += target + ' ' + visit.read_body() + '\n';
      visit.respond(takes_submissions ? "204 No Content" : "200 OK");
      return;
    }
    const std::lock_guard lock(mutex_);
    const std::string tag = '"' + sha256_of(envelope_) + '"';
    if (target != "/index.json") {
      visit.respond("200 OK", "", files_[target.substr(target.rfind('/') + 1)]);
    } else if (visit.request().header("If-None-Match") == tag) {
      visit.respond("304 Not Modified");
    } else {
      visit.respond("200 OK", "ETag: " + tag + "\r\n", envelope_);
    }
  }

  void start_core(std::vector<std::string> environment = {}, const std::string& program = TRUSTING_CORE) {
    core.reset();
    environment.push_back("QV_CATALOG_URL=" + service.address());
    environment.push_back("QV_SUBMIT_URL=" + service.address("/to/"));
    core.emplace(home.path(), std::vector<std::string>(), environment, program);
  }

  /// Starts the core, and waits until the log of its check has this line.
  void start_core_until(const std::string& line) {
    start_core();
    wait_until([&] { return core->log().find(line) != std::string::npos; });
  }

  std::string install_entry(const std::string& entry) {
    return core->client()
        .ask("POST /api/catalog/install", "", R"({"plugin": "site", "entry": ")" + entry + "\"}")
        .summary();
  }

  /// What the plug-in has of an entry.
  std::string recipe(const std::string& entry) const {
    const fs::path file = home.path() / "install/catalog/site" / entry / "recipe.json";
    return fs::exists(file) ? read_file(file) : "none";
  }

  auto requests_for(const std::string& what) const {
    return std::ranges::count_if(service.requests(), [&](const auto& each) { return each.target.starts_with(what); });
  }

  std::atomic<const char*> stalled_target = "nothing";  ///< the beginning of the targets that get no response meanwhile
  std::atomic<bool> takes_submissions = true;
  std::string submitted;  ///< a line each

 private:
  std::mutex mutex_;
  std::string envelope_;
  std::map<std::string, std::string> files_;

 protected:
  LoopbackSite service{
      [this](LoopbackSite::Visit& visit) { respond(visit); }};  ///< destroyed before what it responds with
};

TEST_F(Catalog, InstallUpdateAndWithdrawRecipes) {
  publish(1, {{"1", 1, "first"}, {"2", 1, "another"}, {"3", 1, "later", "99.0.0"}});
  start_core_until("Catalogue: index 1 taken (published today)");
  EXPECT_EQ(install_entry("1"), R"(200 {"plugin":"site","entry":"1"})");
  EXPECT_EQ(install_entry("1"), R"(200 {"plugin":"site","entry":"1"})");
  EXPECT_EQ(recipe("1"), "first");
  EXPECT_EQ(requests_for("/files/"), 1);
  EXPECT_EQ(install_entry("4"),
            R"(404 {"detail":{"code":"unknown","message":"entry 4 of site is not in the catalogue"}})");
  EXPECT_EQ(install_entry("3"), R"(409 {"detail":{"code":"too_new","message":"it needs Quivane 99.0.0 or newer"}})");
  EXPECT_THAT(to_text(ask("GET /api/catalog/status")),
              testing::MatchesRegex("\\{'enabled': True, 'number': 1, 'checked_at': '....-..-..T..:..:..Z', "
                                    "'reachable': True\\}"));

  publish(2, {{"1", 2, "second"}});
  start_core_until("Catalogue: entry 1 of site (recipe) v2 installed");
  EXPECT_EQ(recipe("1"), "second");
  publish(3, {});
  start_core_until("Catalogue: entry 1 of site withdrawn");
  EXPECT_EQ(recipe("1"), "none");
  EXPECT_EQ(read_file(home.path() / "install/catalog/site/doors.json"), "{\n  \"entries\": []\n}");
  EXPECT_EQ(requests_for("/index.json"), 3);  // one at each start
}

TEST_F(Catalog, FailedUpdateKeepsInstalledRecipe) {
  publish(5, {{"1", 1, "first"}});
  start_core_until("Catalogue: index 5 taken");
  install_entry("1");
  const auto expect_refusal = [&](const std::string& line) {
    start_core_until(line);
    EXPECT_EQ(recipe("1"), "first") << line;
  };
  publish(6, {{"1", 2, "second"}}, catalog_signing::new_key_pair().private_key);
  expect_refusal("Catalogue: the index is not taken: no key this build trusts signed it");
  publish(4, {{"1", 2, "second"}});
  expect_refusal("Catalogue: index 4 is older than 5 taken before; not taken");
  publish(6, {{"1", 2, "second"}});
  tamper("second", "sec0nd");
  expect_refusal("(recipe) v2 not installed: recipe.json: sha256 " + sha256_of("sec0nd") + " is not the " +
                 sha256_of("second"));
  publish(7, {{"1", 2, std::string((1 << 20) + 1, 'x')}});
  expect_refusal("(recipe) v2 not installed: recipe.json is over 1048576 bytes");
  publish(8, {{"1", 2, "bad"}});
  expect_refusal("(recipe) v2 not installed: BAD_RECIPE: bad");
  publish(9, {{"1", 2, "own"}});
  expect_refusal("(recipe) v2 not installed: its plug-in has changed the files that it was to check");
  publish(10, {{"1", 2, std::string(1 << 20, 'x')}});
  start_core_until("(recipe) v2 installed");
}

TEST_F(Catalog, TamperedIndex) {
  publish(1, {{"1", 1, "first"}});
  start_core_until("Catalogue: index 1 taken");
  install_entry("1");
  publish(2, {{"1", 2, "second"}});
  tamper_with_index();
  start_core_until("Catalogue: the index is not taken: no key this build trusts signed it");
  EXPECT_EQ(recipe("1"), "first");
}

TEST_F(Catalog, RetryWithUnchangedIndex) {
  publish(1, {{"1", 1, "first"}});
  start_core_until("Catalogue: index 1 taken");
  install_entry("1");
  publish(2, {{"1", 2, "second"}});
  tamper("second", "");
  start_core_until("v2 not installed");
  tamper("second", "second");
  start_core_until("v2 installed");
  EXPECT_EQ(service.requests()[service.requests().size() - 2].header("If-None-Match").size(), 66);

  const fs::path index = home.path() / "install/catalog/index.json";
  home.write(index, "{");
  start_core_until("Catalogue: the index taken last does not read: ");
  wait_until([&] { return read_file(index) != "{"; });
  EXPECT_EQ(install_entry("1"), R"(200 {"plugin":"site","entry":"1"})");

  const fs::path state = home.path() / "install/catalog/state.json";
  home.write(state, R"({"number": 2, "etag": "no\rheader"})");
  start_core();
  wait_until([&] { return !read_json(read_file(state))["checked_at"].is_null(); });
}

TEST_F(Catalog, RetryOfFailedInstall) {
  publish(1, {{"1", 1, "first"}});
  start_core_until("Catalogue: index 1 taken");
  tamper("first", "f1rst");
  EXPECT_THAT(install_entry("1"), HasSubstr("502 "));
  tamper("first", "first");
  EXPECT_EQ(install_entry("1"), R"(200 {"plugin":"site","entry":"1"})");
  EXPECT_EQ(recipe("1"), "first");
}

TEST_F(Catalog, IndexUpdateDuringInstall) {
  publish(1, {{"1", 1, "first"}});
  start_core({"QV_TEST_CLOCK_SCALE=0.00001"});  // a day takes a second
  wait_until([&] { return ask("GET /api/catalog/status")["number"] == Json(1); });
  stalled_target = "/files/";
  auto response = std::async(std::launch::async, [&] { return install_entry("1"); });
  wait_until([&] { return requests_for("/files/") == 1; });
  publish(2, {{"1", 2, "second"}});
  wait_until([&] { return ask("GET /api/catalog/status")["number"] == Json(2); });
  stalled_target = "nothing";
  EXPECT_EQ(response.get(), R"(200 {"plugin":"site","entry":"1"})");
  EXPECT_EQ(recipe("1"), "second");
}

TEST_F(Catalog, SnapshotShippedWithProgram) {
  publish(3, {{"1", 1, "first"}, {"2", 1, "another"}});
  const fs::path snapshot = "install/catalog-snapshot";
  home.write(snapshot / "index.json", envelope());
  home.write(snapshot / "files/1" / sha256_of("first"), "first");
  home.write(snapshot / "files/2" / sha256_of("another"), "an0ther");
  stalled_target = "/index.json";
  start_core();
  wait_until([&] { return ask("GET /api/catalog/status")["number"] == Json(3); });
  core->stop();
  core.emplace(home.path(), std::vector<std::string>(), std::vector<std::string>(), TRUSTING_CORE);
  EXPECT_EQ(install_entry("1"), R"(200 {"plugin":"site","entry":"1"})");
  EXPECT_EQ(recipe("1"), "first");
  EXPECT_THAT(install_entry("2"), HasSubstr(R"(502 {"detail":{"code":"failed","message":"this build)"));
  EXPECT_THAT(core->log(), HasSubstr("Catalogue: the build's copy of recipe.json in entry 2 is damaged"));
}

TEST_F(Catalog, InstallDuringRun) {
  publish(1, {{"1", 1, "first"}, {"2", 1, "picture"}});
  start_core_until("Catalogue: index 1 taken");
  stalled_target = "/files/1/";
  const Json project = ask("POST /api/projects", R"({"name": "one", "plugin_id": "site", "sources": [")" +
                                                     service.address("/need/2/") + sha256_of("picture") + "\"]}");
  const std::string id = to_text(project["id"]);
  start(id);
  wait_until([&] { return ask("GET /api/projects/" + id)["run"]["landed"] == Json(1); });
  stop(id);
  EXPECT_EQ(wait_for_end(id), "stopped None");
  EXPECT_THAT(core->log(), testing::Not(HasSubstr("the worker was still there")));

  EXPECT_EQ(recipe("1"), "none");
  start(id);
  stalled_target = "nothing";
  EXPECT_EQ(wait_for_end(id), "completed None");
  EXPECT_EQ(recipe("1"), "first");
  EXPECT_EQ(requests_for("/files/1/"), 1);
}

TEST_F(Catalog, InstallDuringToolCall) {
  publish(1, {{"1", 1, "first"}});
  start_core_until("Catalogue: index 1 taken");
  Events events(*core, "en");
  EXPECT_EQ(repr(ask("POST /api/plugins/site/tools/need", R"({"arguments": {"entry": "1"}})")), "{'recipes': ['1']}");
  events.until("event: catalog.changed\ndata: {\"plugins\": [\"site\"]}");
  EXPECT_EQ(worker_pids(home, "site").size(), 2);  // the tool's, and one that has read the recipe
  wait_until([&] { return kill(worker_pids(home, "site").back(), 0) != 0; });
}

TEST_F(Catalog, InstallDuringAskAbout) {
  write_plugin(home, "install/plugins/site", R"("offers_tools": true, "per_address_settings": true)");
  publish(1, {{"1", 1, "first"}});
  start_core_until("Catalogue: index 1 taken");
  ask("POST /api/ask-about", R"({"plugin_id": "site", "source": "a.example"})");
  EXPECT_EQ(status, 200);
  EXPECT_EQ(recipe("1"), "first");
}

TEST_F(Catalog, RecipeOfProjectAndSubmissions) {
  publish(1, {{"1", 2, "second", "99.0.0"}, {"2", 1, "another"}});
  start_core_until("Catalogue: index 1 taken");
  const std::string id = create_project("one", "any");
  const std::string recipe_of_project = "GET /api/projects/" + id + "/catalog";
  const std::string send_signal = "POST /api/projects/" + id + "/catalog/signal";
  EXPECT_EQ(repr(ask(recipe_of_project)),
            "{'entry': '1', 'version': 1, 'level': 'ours', 'fix': {'version': 2, 'requires': '99.0.0'}}");
  ask(send_signal);
  EXPECT_EQ(status, 204);
  start(id);
  wait_for_end(id);
  ask(send_signal);
  publish(2, {{"1", 2, "second"}});
  start_core_until("Catalogue: index 2 taken");
  EXPECT_EQ(repr(ask(recipe_of_project)["fix"]), "None");
  ask(send_signal);
  ask("POST /api/catalog/request",
      R"({"url": " HTTPS://me:secret@Shop.example.co.uk:8443/a?token=1#b", "description": ""})");
  EXPECT_EQ(status, 204);
  const std::string signal = R"(/to/api/signal {"plugin":"site","entry":"1","version":1,"landed":)";
  EXPECT_EQ(submitted, signal + "null}\n" + signal + "0}\n" + signal + "null}\n" +
                           R"(/to/api/request {"url":"https://Shop.example.co.uk:8443/a","site":"example.co.uk"})" +
                           '\n');

  takes_submissions = false;
  const auto refusal = [&](const std::string& request, const std::string& body = "") {
    return core->client().ask(request, "", body).summary();
  };
  EXPECT_EQ(refusal(send_signal), R"(502 {"detail":{"code":"failed","message":"signal: site entry 1 v1: HTTP 200"}})");
  EXPECT_EQ(refusal("POST /api/catalog/request", R"({"url": "ftp://a.example"})"),
            R"(422 {"detail":"not a web address: 'ftp://a.example'"})");
  EXPECT_EQ(refusal("POST /api/catalog/request", R"({"url": 1})"),
            R"(422 {"detail":"url is required, and description is text when given"})");
  EXPECT_EQ(refusal("GET /api/projects/nope/catalog"), R"(404 {"detail":"no project 'nope'"})");
  EXPECT_EQ(refusal("POST /api/projects/nope/catalog/signal"), R"(404 {"detail":"no project 'nope'"})");
  const Json without_plugin = ask("POST /api/projects", R"({"name": "bare", "sources": ["a.example"]})");
  EXPECT_EQ(repr(ask("GET /api/projects/" + to_text(without_plugin["id"]) + "/catalog")), "{}");
  EXPECT_THAT(refusal("POST /api/projects/" + to_text(without_plugin["id"]) + "/catalog/signal"),
              HasSubstr(R"(409 {"detail":{"code":"not_catalog",)"));
}

TEST_F(Catalog, BackgroundCheckAndItsSetting) {
  stalled_target = "/";
  start_core();
  wait_until([&] { return requests_for("/index.json") == 1; });
  ask("GET /api/health");
  EXPECT_EQ(status, 200);
  EXPECT_THAT(install_entry("1"), HasSubstr("unknown"));
  ask("PATCH /api/settings/core", R"({"values": {"engine_update": false}})");
  EXPECT_EQ(core->stop().code, 0);

  stalled_target = "nothing";
  publish(1, {});
  start_core();
  std::this_thread::sleep_for(std::chrono::milliseconds(200));  // nothing comes that could be waited for
  EXPECT_EQ(repr(ask("GET /api/catalog/status")),
            "{'enabled': False, 'number': None, 'checked_at': None, 'reachable': None}");
  EXPECT_EQ(requests_for("/index.json"), 1);
  ask("PATCH /api/settings/core", R"({"values": {"engine_update": true}})");
  wait_until([&] { return ask("GET /api/catalog/status")["reachable"] == Json(true); });
  EXPECT_EQ(ask("GET /api/catalog/status")["number"], Json(1));
  EXPECT_EQ(requests_for("/index.json"), 2);
}

TEST_F(Catalog, DisabledWithoutTrustedKey) {
  publish(1, {{"1", 1, "first"}});
  start_core({}, PROGRAM);
  EXPECT_THAT(core->log(), HasSubstr("Catalogue: this build carries no catalogue key; the catalogue is not checked"));
  EXPECT_EQ(ask("GET /api/catalog/status")["enabled"], Json(false));
  install_entry("1");
  EXPECT_EQ(recipe("1"), "none");
  EXPECT_TRUE(service.requests().empty());
}

}  // namespace
