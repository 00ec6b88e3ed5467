// Settings, projects and the trash as a person meets them: over HTTP, and through restarts of the core.

#include <fmt/core.h>
#include <gmock/gmock.h>

#include "qv_core/storage/core_db.hpp"
#include "qv_sdk/support/files.hpp"
#include "qv_sdk/text/json_reader.hpp"
#include "qv_sdk/text/json_writer.hpp"
#include "qv_sdk/text/split.hpp"
#include "tests/end_to_end/running_core.hpp"
#include "tests/plugin_files.hpp"

namespace {

namespace fs = std::filesystem;
using namespace qv_sdk::text;
using testing::HasSubstr;
using testing::Not;

class ProjectsApi : public testing::Test {
 protected:
  ProjectsApi() {
    write_plugin(home, "install/plugins/site", R"("name": "n", "i18n": {"en": {"n": "Site"}, "de": {"n": "Seite"}},
      "requires": [{"kind": "setting", "id": "key"}],
      "global_settings": [{"id": "g", "label": "l", "fields": [
        {"id": "key", "type": "secret", "label": "l", "level": "basic", "apply": "live"}]}],
      "settings_schema": [{"id": "s", "label": "l", "fields": [
        {"id": "password", "type": "secret", "label": "l"},
        {"id": "height", "type": "choice", "label": "l", "default": 720, "options": [{"value": 720}, {"value": 1080}]}]}])");
  }

  void start(const std::vector<std::string>& flags = {}) { core.emplace(home.path(), flags); }

  /// Returns a response as "200 {...}", and adds it to `responses`.
  std::string summary_of(const std::string& request, const std::string& body = "") {
    const std::string response = core->client().ask(request, "", body).summary();
    responses += response + '\n';
    return response;
  }
  Json ask(const std::string& request, const std::string& body = "") {
    const std::string response = summary_of(request, body);
    EXPECT_TRUE(response.starts_with('2')) << request << ' ' << response;
    return read_json(std::string_view(response).substr(4));
  }

  std::string count_settings(std::string_view owner) {
    return repr(array_of(std::vector{qv_core::storage::open_core_db(home.path() / "install")
                                         .value<std::int64_t>("SELECT COUNT(*) FROM setting WHERE owner = ?", owner)}));
  }

  const TemporaryFolder home;
  const std::string home_path = home.path();
  std::string responses;
  std::optional<RunningCore> core;
};

/// Those members of a project that a person has typed or chosen.
std::string entered_values(const Json& project) {
  JsonArray values;
  for (const char* name :
       {"name", "destination", "plugin_id", "sources", "tags", "description", "settings", "section_settings"}) {
    values.push_back(project[name]);
  }
  return repr(values);
}

std::string filled_secrets(const Json& sections) {
  std::string ids;
  for (const Json& section : sections.as<JsonArray>()) {
    for (const Json& field : section["fields"].as<JsonArray>()) {
      ids += is_true(field["filled"]) ? to_text(field["id"]) + ' ' : "";
    }
  }
  return ids;
}

TEST_F(ProjectsApi, SettingsAfterRestart) {
  start();
  const std::string patch = "PATCH /api/settings/core";
  EXPECT_EQ(summary_of(patch, R"({"values": {"max_runs": 3, "port": 70000}})"),
            R"(400 {"detail":"port: must be at most 65535, got 70000"})");
  EXPECT_EQ(summary_of(patch, "{}"), R"(400 {"detail":"values must be an object"})");
  EXPECT_EQ(summary_of("POST /api/settings/core/reset", "{}"), R"(400 {"detail":"core has no setting named ''"})");
  EXPECT_EQ(count_settings("core"), "[0]");
  const Json shown = ask("GET /api/settings")["owners"].as<JsonArray>().at(0)["values"];
  EXPECT_EQ(repr(ask(patch, write_json(JsonObject{{"values", shown}}, COMPACT))["changed"]), "[]");
  EXPECT_EQ(repr(ask(patch, R"({"values": {"max_runs": 3, "port": 8765}})")["changed"]), "['max_runs']");
  EXPECT_EQ(repr(ask("PATCH /api/settings/plugin:site", R"({"values": {"key": "S3CRET"}})")),
            "{'changed': ['key'], 'values': {}}");
  EXPECT_TRUE(is_true(ask("GET /api/plugins")["plugins"].as<JsonArray>().at(0)["usable"]));

  core->stop();
  start({"--portable-root", "."});
  EXPECT_EQ(repr(ask("GET /api/defaults")["max_runs"]), "3");
  EXPECT_TRUE(is_true(ask("GET /api/plugins")["plugins"].as<JsonArray>().at(0)["usable"]));
  const JsonArray owners = ask("GET /api/settings?locale=de")["owners"].as<JsonArray>();
  const std::string downloads =
      fmt::format("{{'downloads_dir': {{'value': '{}/downloads', 'reason': 'portable'}}}}", home_path);
  ASSERT_EQ(owners.size(), 3);
  EXPECT_EQ(repr(owners[0]["in_force"]), fmt::format("{{'port': {}}}", core->port));
  EXPECT_EQ(repr(owners[0]["read_only"]), downloads);
  EXPECT_EQ(repr(owners[0]["sections"].as<JsonArray>().at(3)["fields"].as<JsonArray>().at(0)["label"]),
            "'settings.journal_limit.label'");
  EXPECT_EQ(repr(JsonArray{owners[1]["owner"], owners[1]["name"], owners[1]["values"], owners[1]["read_only"]}),
            "['handler:http', None, {'connect_timeout': 15.0, 'read_timeout': 60.0}, {}]");
  EXPECT_EQ(repr(JsonArray{owners[2]["name"], owners[2]["values"]}), "['Seite', {}]");
  EXPECT_EQ(filled_secrets(owners[2]["sections"]), "key ");

  EXPECT_EQ(repr(ask(patch, R"({"values": {"max_runs": 2}})")["changed"]), "['max_runs']");
  ask("POST /api/settings/plugin:site/reset", R"({"key": "key"})");
  EXPECT_EQ(count_settings("core") + count_settings("plugin:site"), "[0][0]");
  EXPECT_FALSE(is_true(ask("GET /api/plugins")["plugins"].as<JsonArray>().at(0)["usable"]));
}

TEST_F(ProjectsApi, RestoreFromTrashWithSecrets) {
  qv_core::storage::open_core_db(home.path() / "install")
      .execute(R"(INSERT INTO remembered_answer VALUES ('site', 'login', '{}', '["token"]'))");
  start();
  const Json created = ask("POST /api/projects?locale=de", R"({"name": " Pics ", "sources": ["www.site.example/a", " "],
      "plugin_id": "site", "tags": ["b", "a"], "settings": {"password": "S3CRET", "height": 1080},
      "section_settings": {"login": {"token": "S3CRET", "user": "me"}, "odd": 5}})");
  EXPECT_EQ(entered_values(created),
            "['Pics', '" + home_path +
                "/Downloads/Quivane/Pics', 'site', ['https://www.site.example/a'], ['a', 'b'], None, "
                "{'height': 1080}, {'login': {'user': 'me'}}]");
  EXPECT_EQ(repr(JsonArray{created["plugin_name"], created["runnable"], created["sites"], created["seen"],
                           created["run"], created["files_count"], created["has_cover"]}),
            "['Seite', True, ['site'], False, None, None, False]");
  EXPECT_EQ(filled_secrets(created["settings_schema"]), "password ");

  const std::string path = "/api/projects/" + to_text(created["id"]);
  home.write("Downloads/Quivane/Pics/old.jpg", "");
  const Json changed =
      ask("PATCH " + path, R"({"name": "Photos", "description": "mine", "settings": {"height": 720}})");
  core->stop();
  start();
  const Json read = ask("GET " + path);
  EXPECT_EQ(entered_values(read), entered_values(changed));
  EXPECT_EQ(filled_secrets(read["settings_schema"]), "password ");
  EXPECT_EQ(repr(JsonArray{read["warnings"], read["downloaded_files"]}), "[['destination_not_empty'], 0]");

  EXPECT_EQ(summary_of("DELETE " + path), R"(200 {"files_removed":0,"files_kept":0,"folder_removed":false})");
  EXPECT_EQ(summary_of("GET " + path), R"(404 {"detail":"no project )" + to_text(created["id"]) + "\"}");
  const Json trash = ask("GET /api/trash");
  const std::string record = "/api/trash/" + to_text(trash["trash"].as<JsonArray>().at(0)["id"]);
  const Json restored = ask("POST " + record + "/restore");
  EXPECT_EQ(entered_values(restored), entered_values(changed));
  EXPECT_EQ(filled_secrets(restored["settings_schema"]), "password ");
  EXPECT_NE(repr(restored["id"]), repr(created["id"]));
  EXPECT_TRUE(is_true(restored["seen"]));
  EXPECT_THAT(summary_of("POST " + record + "/restore"), HasSubstr(R"(404 {"detail":"no trash record )"));

  EXPECT_THAT(responses, Not(HasSubstr("S3CRET")));

  core->stop();
  for (const fs::path& file : fs::recursive_directory_iterator(home.path() / "install")) {
    EXPECT_TRUE(!fs::is_regular_file(file) || !contains(qv_sdk::read_file(file), "S3CRET")) << file;
  }
  fs::remove(home.path() / ".config/quivane/secrets.key");
  start();
  const Json without = ask("GET /api/projects")["projects"].as<JsonArray>().at(0);
  EXPECT_EQ(entered_values(without), entered_values(changed));
  const std::string again = "/api/projects/" + to_text(restored["id"]);
  EXPECT_EQ(filled_secrets(ask("GET " + again)["settings_schema"]), "");
  EXPECT_EQ(filled_secrets(ask("PATCH " + again, R"({"settings": {"password": "N3W"}})")["settings_schema"]),
            "password ");
}

TEST_F(ProjectsApi, InvalidRequests) {
  start();
  const std::string post = "POST /api/projects";
  const std::string id = to_text(ask(post, R"({"name": "a", "sources": ["a.example"], "tags": null})")["id"]);
  const std::string patch = "PATCH /api/projects/" + id;
  const std::tuple<std::string, std::string, std::string> cases[] = {
      {post, R"({"plugin_id": ""})", "no plugin '' is installed"},
      {post, R"({"plugin_id": 5})", "no plugin 5 is installed"},
      {post, R"({"sources": ["a"]})", "a project needs a name"},
      {post, R"({"name": "a", "sources": null})", "a project needs at least one source"},
      {post, R"({"name": "a", "sources": "a.example"})", "sources must be a list"},
      {post, R"({"name": "a", "sources": ["a"], "tags": "holidays"})", "tags must be a list"},
      {post, R"({"name": "a", "sources": ["a"], "destination": "/a\u0000b"})", "not a folder: '/a\\\\x00b'"},
      {post, R"({"name": "a", "sources": ["a"], "destination": "Photos"})",
       "a folder has to be a full path, got 'Photos'"},
      {post, R"({"name": "a", "sources": ["a"], "destination": "C:\\Users\\x"})",
       R"(a folder has to be a full path, got 'C:\\\\Users\\\\x')"},
      {patch, R"({"plugin_id": null, "settings": {}})", "project '" + id + "' has no plugin to configure"},
      {patch, R"({"name": "b", "plugin_id": "../../x"})", "no plugin '../../x' is installed"},
      {patch, R"({"name": "b", "tags": null})", "tags must be a list"},
      {patch, R"({"name": "b", "settings": []})", "settings must be an object"},
      {patch, R"({"settings": {}})", "project '" + id + "' has no plugin to configure"},
      {patch, R"({"section_settings": null})", "project '" + id + "' has no plugin to configure"},
      {patch, R"({"name": "b", "destination": "Photos"})", "a folder has to be a full path, got 'Photos'"},
      {patch, R"({"name": "b", "destination": "/elsewhere"})",
       "the folder of a project can't be changed, but a link from it to the place to which the files were moved keeps "
       "everything"},
  };
  for (const auto& [request, body, expected] : cases) {
    EXPECT_EQ(summary_of(request, body), R"(400 {"detail":")" + expected + "\"}") << body;
  }
  const Json project = ask("GET /api/projects/" + id);
  EXPECT_EQ(repr(JsonArray{project["name"], project["plugin_id"], project["warnings"]}), "['a', None, ['no_plugin']]");
  fs::create_directory_symlink(home.path() / "Downloads", home.path() / "link");
  for (const std::string& same : {std::string(), home_path + "/Downloads/Quivane/a",
                                  std::string("~/Downloads/Quivane/a/"), home_path + "/link/Quivane/a"}) {
    const Json kept = ask(patch, fmt::format(R"({{"destination": "{}"}})", same));
    EXPECT_EQ(kept["destination"], project["destination"]) << same;
  }

  EXPECT_EQ(repr(ask(patch, R"({"destination": null, "plugin_id": "site", "settings": {"height": 1080}})")["settings"]),
            "{'height': 1080}");
  fs::remove_all(home.path() / "install/plugins/site");
  ask("POST /api/plugins/refresh");
  const Json orphan = ask(patch, R"({"plugin_id": "site", "settings": {"height": 720}})");
  EXPECT_EQ(repr(JsonArray{orphan["plugin_id"], orphan["plugin_name"], orphan["settings"], orphan["settings_schema"]}),
            "['site', None, {'height': 720}, None]");
  write_plugin(home, "install/plugins/site", R"("settings_schema": [{"id": "s", "label": "l", "fields": [
      {"id": "height", "type": "integer", "label": "l"}]}])");
  ask("POST /api/plugins/refresh");
  EXPECT_EQ(repr(ask("GET /api/projects/" + id)["settings"]), "{'height': 720}");

  // The settings are for the plug-in that the project has, and each change stands by itself.
  const Json moved = ask(patch, R"({"plugin_id": "not-here-yet", "settings": {"height": 480}})");
  EXPECT_EQ(repr(JsonArray{moved["plugin_id"], moved["settings"]}), "['not-here-yet', {}]");
  EXPECT_EQ(repr(ask(patch, R"({"plugin_id": "site"})")["settings"]), "{'height': 480}");
  EXPECT_EQ(repr(ask(patch, R"({"plugin_id": null, "settings": {"height": 720}})")["plugin_id"]), "None");
  ask(patch, R"({"plugin_id": "site"})");
  EXPECT_EQ(summary_of(patch, R"({"name": "b", "sources": []})"),
            R"(400 {"detail":"a project needs at least one source"})");
  EXPECT_EQ(repr(ask("GET /api/projects/" + id)["name"]), "'b'");

  qv_core::storage::open_core_db(core->install_dir)
      .execute(R"(UPDATE project_settings SET settings = '{"n": NaN}' WHERE project_id = ?)", id);
  EXPECT_THAT(summary_of("GET /api/projects"), HasSubstr(R"("settings":{"n":null})")) << "which a browser reads";
}

TEST_F(ProjectsApi, PortableInstallationAndTrashLimit) {
  start({"--portable-root", "."});
  ask("PATCH /api/settings/core", R"({"values": {"trash_limit": 3}})");
  for (const char* name : {"1", "2", "3", "4", "5"}) {
    ask("POST /api/projects", fmt::format(R"({{"name": "{}", "sources": ["a.example"]}})", name));
  }
  const JsonArray projects = ask("GET /api/projects")["projects"].as<JsonArray>();
  EXPECT_EQ(repr(array_of(projects, [](const Json& each) { return each["name"]; })), "['1', '2', '3', '4', '5']");
  for (std::size_t i = 0; i < 4; ++i) {
    ask("DELETE /api/projects/" + to_text(projects.at(i)["id"]));
  }
  core->stop();

  const TemporaryFolder other;
  fs::copy(home.path() / "install", other.path() / "install", fs::copy_options::recursive);
  core.emplace(other.path(), std::vector<std::string>{"--portable-root", "."});
  EXPECT_EQ(repr(ask("GET /api/projects")["projects"].as<JsonArray>().at(0)["destination"]),
            "'" + other.path().string() + "/downloads/" + to_text(projects.at(4)["name"]) + "'");
  const Json trash = ask("GET /api/trash");
  EXPECT_EQ(trash["trash"].as<JsonArray>().size(), 3);
  EXPECT_EQ(repr(trash["limit"]), "3");
  EXPECT_THAT(repr(trash["trash"].as<JsonArray>().at(0)["destination"]), HasSubstr(other.path().string()));
  EXPECT_EQ(summary_of("DELETE /api/trash"), "204 ");
  EXPECT_EQ(repr(ask("GET /api/trash")["trash"]), "[]");
}

}  // namespace
