#include <fmt/core.h>
#include <gmock/gmock.h>
#include <sys/inotify.h>
#include <unistd.h>

#include "qv_core/storage/core_db.hpp"
#include "qv_sdk/support/files.hpp"
#include "qv_sdk/text/json_reader.hpp"
#include "tests/end_to_end/running_core.hpp"
#include "tests/plugin_files.hpp"

namespace {

namespace fs = std::filesystem;
using namespace qv_sdk::text;
using testing::HasSubstr;

class Plugins : public testing::Test {
 protected:
  fs::path install(const std::string& id, const std::string& more = "") const {
    return write_plugin(home, "install/plugins/" + id, more);
  }

  Json ask(std::string_view request) {
    const HttpResponse response = core->client().ask(request);
    EXPECT_EQ(response.status, 200) << response.body;
    return read_json(response.body);
  }

  /// Returns a line for each plug-in in a response.
  static std::string status_of_plugins(const Json& response) {
    std::string lines;
    for (const Json& plugin : response["plugins"].as<JsonArray>()) {
      lines += repr(JsonArray{plugin["id"], plugin["compatible"], plugin["usable"], plugin["unmet"]}) + '\n';
    }
    return lines;
  }

  void start(const std::string& program = PROGRAM) {
    core.emplace(home.path(), std::vector<std::string>(), std::vector{"PATH=" + home_path + "/tools"}, program);
  }
  void TearDown() override { EXPECT_EQ(core->stop().code, 0); }

  const TemporaryFolder home;
  const std::string home_path = home.path();
  std::optional<RunningCore> core;
};

TEST_F(Plugins, RequirementsAndRefresh) {
  install("good", R"("requires": [{"kind": "python_module", "module": "worker"}])");
  install("lacking", R"("requires": [{"kind": "executable", "name": "muxer", "label": "why"}])");
  install("newer", R"("protocol": 2)");
  install("video-downloader");
  const fs::path old = install("yt-dlp");
  const fs::path broken = home.write("install/plugins/broken/plugin.json", "{").parent_path();
  const fs::path script = home.write("install/plugins/good/worker.py", "");
  const qv_sdk::platform::Descriptor opened(inotify_init1(IN_NONBLOCK | IN_CLOEXEC));
  ASSERT_GE(inotify_add_watch(opened.number(), script.c_str(), IN_OPEN), 0);
  start();

  constexpr std::string_view STANDING =
      "['good', True, True, []]\n['lacking', True, {}]\n['newer', False, False, []]\n"
      "['video-downloader', True, True, []]\n";
  constexpr std::string_view LACKING =
      "False, [{'kind': 'executable', 'detail': 'muxer not found on PATH', 'label': 'why'}]";
  const Json listing = ask("GET /api/plugins");
  EXPECT_EQ(status_of_plugins(listing), fmt::format(STANDING, LACKING));
  EXPECT_EQ(repr(listing["broken"]),
            fmt::format("[{{'directory': '{0}', 'error': '{0}/plugin.json: not valid JSON — Expecting property name "
                        "enclosed in double quotes: line 1 column 2 (char 1)'}}]",
                        broken.string()));
  EXPECT_TRUE(fs::is_directory(core->install_dir / "plugin-data/newer"));
  EXPECT_THAT(core->log(), HasSubstr("skipping " + old.string() + ": that plugin is video-downloader now"));
  EXPECT_THAT(core->log(), HasSubstr("plugin at " + broken.string() + " did not load: "));

  fs::permissions(home.write("tools/muxer", ""), fs::perms::owner_all);
  EXPECT_EQ(status_of_plugins(ask("GET /api/plugins")), fmt::format(STANDING, LACKING));
  const Json refreshed = ask("POST /api/plugins/refresh");
  EXPECT_EQ(status_of_plugins(refreshed), fmt::format(STANDING, "True, []"));
  EXPECT_EQ(status_of_plugins(ask("GET /api/plugins")), status_of_plugins(refreshed));
  EXPECT_THAT(repr(refreshed), testing::Not(testing::ContainsRegex("home_dir|broken")));

  char event[256];
  EXPECT_EQ(read(opened.number(), event, sizeof event), -1) << "the plug-in's script was opened";
}

TEST_F(Plugins, RequirementsShippedWithCore) {
  fs::copy(SHIPPED_FOLDER, home.path() / "shipped", fs::copy_options::recursive);
  fs::permissions(home.write("shipped/bin/muxer", ""), fs::perms::owner_all);
  run_program({PLAIN_PYTHON, "-m", "zipfile", "-c", home.path() / "shipped/libs.zip", home.write("packed.py", "")});
  install("site", R"("requires": [{"kind": "executable", "name": "muxer"},
                                  {"kind": "python_module", "module": "packed"}])");
  start(home.path() / "shipped/qv-core");
  EXPECT_EQ(status_of_plugins(ask("GET /api/plugins")), "['site', True, True, []]\n");
}

TEST_F(Plugins, TranslatedList) {
  install("site", R"("name": "name", "description": "about", "settings_schema": [
    {"id": "s", "label": "page", "help": "none", "wizard": true, "fields": [
      {"id": "height", "type": "choice", "label": "blank", "help": "about", "default": 1, "measures": "video.height",
       "options": [{"value": 1, "label": "on_existing.both", "more": "name"}, {"value": "name", "label": "none"}],
       "wizard": {"label": "none", "help": "page", "means": 1}},
      {"id": "filter", "type": "rules", "label": "page", "deny_label": "name", "allow_label": "none",
       "visible_when": {"field": "height", "equals": 1}, "modes": ["only_listed"], "subjects": [
        {"id": "url", "ops": ["contains"], "parts": [{"id": "host", "label": "page"}], "options": [{"label": "name"}]}]}
    ]}],
    "i18n": {"en": {"name": "Site", "about": "About", "blank": ""}, "de": {"name": "Seite", "page": "Blatt"}})");
  start();

  const Json expected = read_json(R"({"plugins": [{
    "id": "site", "name": "Seite", "description": "About", "version": "1.0", "protocol": 1, "compatible": true,
    "usable": true, "addresses": ["*"],
    "settings_schema": [{"id": "s", "label": "Blatt", "help": null, "wizard": true, "fields": [
      {"id": "height", "type": "choice", "default": 1, "label": "height", "help": "About",
       "options": [{"value": 1, "label": "Beide behalten", "more": "name"}, {"value": "name", "label": "none"}],
       "computed": false, "subjects": [], "modes": [], "deny_label": null, "allow_label": null, "min": null,
       "max": null, "pattern": null, "required": false, "link": null, "level": null, "apply": null, "secret": false,
       "visible_when": null, "wizard": {"label": "height", "help": "Blatt", "means": 1}, "measures": "video.height",
       "unit": "pixels"},
      {"id": "filter", "type": "rules", "default": null, "label": "Blatt", "help": null, "options": [],
       "computed": false,
       "subjects": [{"id": "url", "label": "url", "value": "text",
                     "parts": [{"id": "host", "label": "Blatt", "named": false}],
                     "ops": [{"id": "contains", "label": "enthält"}], "options": [{"label": "Seite"}]}],
       "modes": ["only_listed"], "deny_label": "Seite", "allow_label": null, "min": null, "max": null, "pattern": null,
       "required": false, "link": null, "level": null, "apply": null, "secret": false,
       "visible_when": {"field": "height", "equals": 1}, "wizard": null, "measures": null, "unit": null}]}],
    "unmet": [], "home_dir": ")" + home_path +
                                  R"(/install/plugin-data/site"}], "broken": []})");
  EXPECT_EQ(repr(ask("GET /api/plugins?locale=de-AT")), repr(expected));
  EXPECT_THAT(repr(ask("POST /api/plugins/refresh?locale=de")), HasSubstr("'name': 'Seite'"));
}

TEST_F(Plugins, NoticesOfPackages) {
  const fs::path metadata = install("site") / "libs/engine-1.0.dist-info";
  home.write(metadata / "METADATA", "License: MIT\n");
  home.write(metadata / "LICENSE", "Permission is \"granted\"\xff");
  start();
  EXPECT_EQ(repr(ask("GET /api/plugins/site/notices")),
            "{'plugin_id': 'site', 'packages': [{'name': 'engine', 'version': '1.0', 'licence': 'MIT', "
            "'text': 'Permission is \"granted\"\ufffd'}]}");
  const HttpResponse refusal = core->client().ask("GET /api/plugins/other/notices");
  EXPECT_EQ(refusal.status, 404);
  EXPECT_EQ(refusal.body, R"({"detail":"no such plugin"})");
}

TEST_F(Plugins, RequirementsForSettings) {
  install("keyed", R"("requires": [{"kind": "setting", "id": "key"}, {"kind": "path", "path": "{setting:cache}"}],
    "global_settings": [{"id": "s", "label": "l", "fields": [
      {"id": "key", "type": "secret", "label": "l", "level": "basic", "apply": "live"},
      {"id": "cache", "type": "dir", "label": "l", "level": "basic", "apply": "live", "default": "~/install"}]}])");
  start();
  EXPECT_EQ(status_of_plugins(ask("GET /api/plugins")),
            R"(['keyed', True, False, [{'kind': 'setting', 'detail': "setting 'key' is not set", 'label': None}]])"
            "\n");

  qv_core::storage::open_core_db(core->install_dir)
      .execute(R"(INSERT INTO setting VALUES ('plugin:keyed', 'key', '"k"'))");
  EXPECT_EQ(status_of_plugins(ask("POST /api/plugins/refresh")), "['keyed', True, True, []]\n");
}

TEST_F(Plugins, MoveOldFoldersAtStart) {
  install("site");
  home.write("install/projects/b/plugins/yt-dlp/session", "signed in");
  home.write("install/recipes/first", "a recipe");
  home.write("install/plugin-data/site", "a file, where the data folder belongs");
  for (const char* odd : {"plugins/loop", "projects/a", "material"}) {
    fs::create_symlink(fs::path(odd).filename(), home.path() / "install" / odd);
  }
  start();

  EXPECT_EQ(status_of_plugins(ask("GET /api/plugins")), "['site', True, True, []]\n");
  EXPECT_EQ(qv_sdk::read_file(core->install_dir / "projects/b/plugins/video-downloader/session"), "signed in");
  EXPECT_EQ(qv_sdk::read_file(core->install_dir / "plugin-data/qv-crawler/recipes/first"), "a recipe");
  for (const char* odd : {"plugins/loop", "projects/a", "material", "plugin-data/site"}) {
    EXPECT_THAT(core->log(), testing::ContainsRegex(std::string("WARNING[^\n]*/install/") + odd));
  }
}

}  // namespace
