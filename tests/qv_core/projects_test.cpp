#include "qv_core/projects.hpp"

#include <fmt/ranges.h>
#include <gmock/gmock.h>

#include <regex>

#include "qv_core/disk_threads.hpp"
#include "qv_core/form_secrets.hpp"
#include "qv_core/sources.hpp"
#include "qv_core/storage/core_db.hpp"
#include "qv_core/trash.hpp"
#include "qv_sdk/loop/event_loop.hpp"
#include "qv_sdk/text/json_reader.hpp"
#include "tests/qv_core/storage/storage.hpp"
#include "tests/qv_sdk/logged.hpp"
#include "tests/temporary_folder.hpp"

namespace qv_core {
namespace {

namespace fs = std::filesystem;
using qv_sdk::text::JsonObject;
using testing::ElementsAre;
using testing::HasSubstr;

JsonObject object(const std::string& text) { return qv_sdk::text::read_json(text).as<JsonObject>(); }

TEST(Sources, AddSchemeToHost) {
  const std::pair<std::string, bool> cases[] = {
      {"site.example/A?b=c#d", true},
      {"a-b_c.пример", true},
      {"site.XN--p1ai:8080/", true},
      {"site.example#x", true},
      {"notes.txt", true},
      {"site.example:", false},
      {"site.example:x", false},
      {"192.168.0.1/a", false},
      {"localhost", false},
      {"site.e", false},
      {"site.example.", false},
      {"site..example", false},
      {"me@site.example", false},
      {"magnet:?xt=a.b", false},
      {"http://site.example", false},
      {"/a.example", false},
      {"C:\\a.example", false},
      {"site.example x", false},
      {"site.٣٣", false},
      {"", false},
  };
  for (const auto& [typed, is_host] : cases) {
    EXPECT_EQ(with_scheme(typed), (is_host ? "https://" : "") + typed);
  }
}

TEST(Sources, RemoveLoginFromAddress) {
  const std::string cases[][2] = {
      {"https://anna:secret@site.example/a@b", "https://site.example/a@b"},
      {"HTTP:/anna@site.example", "HTTP:/site.example"},
      {"http:\\\\a@b@site.example?q=@", "http:\\\\site.example?q=@"},
      {"anna:secret@site.example", "site.example"},
      {"site.example/?u=http://a@b", "site.example/?u=http://a@b"},
      {"magnet:?tr=a@b", "magnet:?tr=a@b"},
      {"http:", "http:"},
      {"", ""},
  };
  for (const auto& [address, shown] : cases) {
    EXPECT_EQ(without_login(address), shown);
  }
}

TEST(Sources, HideLoginsInLine) {
  const std::string cases[][2] = {
      {"https://anna:secret@site.example/a@b", "https://site.example/a@b"},
      {"ftp://anna@a.example, 'HTTP:/b:c@b.example' and me@c.example",
       "ftp://a.example, 'HTTP:/b.example' and me@c.example"},
      {R"({"u":"http://site.example","of":"me@site.example"})",
       R"({"u":"http://site.example","of":"me@site.example"})"},
      {"http://site.example/?of=https://a:b@c.example", "http://site.example/?of=https://c.example"},
      // Unless they are encoded, "/" and "#" end the host for every parser of addresses.
      {"https://anna:se/cr#t@site.example/a@b", "https://site.example/a@b"},
      {"https://anna:my secret@site.example", "https://site.example"},
      {"(http://[::1]:8080) and http://site.example:80: refused, ask a@b",
       "(http://[::1]:8080) and http://site.example:80: refused, ask a@b"},
      {"photo@2x.png:a@b at 10:00", "photo@2x.png:a@b at 10:00"},
  };
  for (const auto& [line, shown] : cases) {
    EXPECT_EQ(hide_logins(line), shown);
  }
}

class Projects : public testing::Test {
 protected:
  Project create(NewProject project) {
    project.name = project.name.empty() ? "Name" : project.name;
    project.sources = {"site.example"};
    return projects.create_again(
        project, "/files", settings.sealed(project.plugin_id.value_or(""), project.settings, project.section_settings));
  }

  /// Returns the values as text: the open ones, a bar, and the secrets.
  static std::string shown(const settings::Values& values) { return repr(values.open) + '|' + repr(values.secret); }

  static qv_sdk::AskAbout form(const std::string& id, const std::string& fields) {
    const std::string section = R"({"id": ")" + id + R"(", "label": "l", "fields": [)" + fields + "]}";
    return {.url = "https://site.example",
            .sections = qv_sdk::parse_sections(qv_sdk::text::read_json("[" + section + "]"))};
  }
  void declare(const std::string& plugin_id, const std::string& fields) {
    declared[plugin_id] = fields_of(form("s", fields).sections);
  }
  std::optional<std::vector<qv_sdk::SettingField>> schema(std::string_view plugin_id) {
    const auto found = declared.find(plugin_id);
    return found == declared.end() ? std::nullopt : std::optional(found->second);
  }

  const Schemas schemas = [this](std::string_view plugin_id) { return schema(plugin_id); };

  const TemporaryFolder home;
  const fs::path install = home.path() / "install";
  LogCapture logged;
  loop::EventLoop loop;
  DiskThreads disks{loop.executor()};
  storage::Database core_db = storage::open_core_db(install);
  qv_sdk::Sealer sealer{home.path() / "secrets.key"};
  std::map<std::string, std::vector<qv_sdk::SettingField>, std::less<>> declared;
  std::vector<std::string> changes;
  std::function<void()> at_flush = [] {};
  std::set<std::string, std::less<>> plugins_without_questions;
  RememberedAnswers remembered{core_db, sealer, [this](auto id) { return plugins_without_questions.contains(id); }};
  const ProjectSettings settings{core_db, sealer, remembered, schemas};
  ProjectRepository projects{core_db,
                             settings,
                             CorePaths::resolve(install, {.portable_root = home.path() / "stick"}),
                             loop.pool(),
                             disks,
                             {.downloads = [this] { return home.path() / "stick/downloads"; },
                              .subfolders = [] { return true; },
                              .on_changed = [this](auto, auto what) { changes.emplace_back(what); },
                              .until_durable = [this]() -> awaitable<void> {
                                at_flush();
                                co_return;
                              }}};
  settings::SettingsStore global_settings{core_db, sealer, {}};
  FormSecrets form_secrets{core_db, sealer, global_settings, remembered, schemas, projects};
  std::optional<std::int64_t> limit = 2;
  TrashRepository trash{core_db, projects, [this] { return limit; }};
};

TEST_F(Projects, SettingsAfterPluginChange) {
  declare("a", R"({"id": "size", "type": "choice", "label": "l", "default": "m", "options": [{"value": "m"}]},
                  {"id": "count", "type": "integer", "label": "l", "default": 2})");
  const std::string id = create({.plugin_id = "a", .settings = object(R"({"size": "xl", "count": 80, "gone": 1})")}).id;
  EXPECT_EQ(shown(projects.get(id).settings), "{'size': 'm', 'count': 80, 'gone': 1}|{}");

  EXPECT_EQ(shown(projects.set_plugin(id, "b").settings), "{}|{}");
  projects.set_settings(id, object(R"({"other": true})"), {});
  declare("a", R"({"id": "size", "type": "choice", "label": "l", "options": [{"value": "xl"}]})");
  EXPECT_EQ(shown(projects.set_plugin(id, "a").settings), "{'size': 'xl', 'count': 80, 'gone': 1}|{}");
  EXPECT_EQ(shown(projects.set_plugin(id, {}).settings), "{}|{}");
  EXPECT_EQ(refusal<ProjectError>([&] { projects.set_settings(id, {}, {}); }),
            "project '" + id + "' has no plugin to configure");
}

TEST_F(Projects, SettingsSentBackUnchanged) {
  declare("a", R"({"id": "size", "type": "choice", "label": "l", "default": "m", "options": [{"value": "m"}]},
                  {"id": "kind", "type": "choice", "label": "l", "options": [{"value": "m"}]},
                  {"id": "count", "type": "integer", "label": "l", "default": 2},
                  {"id": "speed", "type": "integer", "label": "l"})");
  const std::string id =
      create({.plugin_id = "a", .settings = object(R"({"size": "xl", "kind": "xl", "speed": 5, "gone": 1})")}).id;
  const auto after = [&](const JsonObject& sent) {
    projects.set_settings(id, sent, {});
    return table(core_db, "SELECT settings FROM project_settings");
  };
  const JsonObject shown = projects.get(id).settings.open;
  EXPECT_EQ(repr(shown), "{'size': 'm', 'count': 2, 'speed': 5, 'gone': 1}");
  EXPECT_EQ(after(shown), R"('{"size": "xl", "kind": "xl", "speed": 5, "gone": 1}')"
                          "\n");
  EXPECT_EQ(after(object(R"({"size": "m", "count": 3})")), R"('{"count": 3, "size": "xl", "kind": "xl"}')"
                                                           "\n");
}

TEST_F(Projects, SecretAnswersAreLearnedFromForm) {
  const std::string answers = R"({"password": "S3CRET", "user": "me", "unasked": "S3CRET"})";
  const std::string id = create({.plugin_id = "a", .section_settings = object(R"({"login": )" + answers + "}")}).id;
  const auto login = [&] { return shown(projects.get(id).section_settings.at("login")); };
  const auto stored = [&] {
    return table(core_db,
                 "SELECT settings FROM project_section_settings UNION ALL SELECT settings FROM remembered_answer "
                 "UNION ALL SELECT section_settings FROM deleted_project "
                 "UNION ALL SELECT section_settings FROM domain_choice");
  };
  const auto count = [&](const std::string& text) {
    const std::regex wanted(text);
    const std::string rows = stored();
    return std::distance(std::sregex_iterator(rows.begin(), rows.end(), wanted), std::sregex_iterator());
  };
  EXPECT_EQ(login(), "{}|{'password': 'S3CRET', 'user': 'me', 'unasked': 'S3CRET'}");
  EXPECT_EQ(count("S3CRET|me"), 0);

  changes.clear();
  const auto asked = form("login", R"({"id": "password", "type": "secret", "label": "l"},
                                      {"id": "user", "type": "string", "label": "l"})");
  form_secrets.learn("a", asked);
  const std::string known = "{'user': 'me'}|{'password': 'S3CRET', 'unasked': 'S3CRET'}";
  EXPECT_EQ(login(), known);
  EXPECT_EQ(count("S3CRET"), 0);
  EXPECT_EQ(count(R"("user": "me")"), 1) << "which outlasts the key";
  form_secrets.learn("a", asked);
  EXPECT_THAT(changes, ElementsAre("updated"));
  EXPECT_THAT(repr(settings.sealed("a", {}, object(R"({"login": {"token": "S3CRET", "user": "me"}})")).sections),
              testing::AllOf(HasSubstr("'user': 'me'"), testing::Not(HasSubstr("S3CRET"))))
      << "another address may have another form";

  // An older version has stored secrets as plain text.
  const std::string left = R"({"password": "S3CRET", "user": "me"})";
  remembered.remember("a", object(R"({"login": {}, "site": {"x": 1}})"));
  trash.remember(projects.get(id), false);
  core_db.execute("INSERT INTO domain_choice (host, plugin_id) VALUES ('site.example', 'a')");
  core_db.execute("UPDATE project_section_settings SET settings = ?", left);
  core_db.execute("UPDATE remembered_answer SET settings = ? WHERE section_id = 'login'", left);
  for (const char* table : {"deleted_project", "domain_choice"}) {
    core_db.execute(fmt::format("UPDATE {} SET section_settings = ?", table), R"({"login": )" + left + "}");
  }
  loop.run(form_secrets.apply_all());
  EXPECT_EQ(login(), "{'user': 'me'}|{'password': 'S3CRET'}");
  EXPECT_EQ(count("S3CRET"), 0);
  EXPECT_EQ(count(R"("user": "me")"), 4);
}

TEST_F(Projects, SecretsStayUntilReplaced) {
  declare("a", R"({"id": "password", "type": "secret", "label": "l"})");
  remembered.learn("a", form("login", R"({"id": "token", "type": "secret", "label": "l"},
                                         {"id": "user", "type": "string", "label": "l"})"));
  const std::string id = create({.plugin_id = "a",
                                 .settings = object(R"({"password": "S3CRET", "b": 1})"),
                                 .section_settings = object(R"({"login": {"token": "S3CRET", "user": "me"}})")})
                             .id;
  const auto all = [&](const Project& project) {
    return shown(project.settings) + ' ' + shown(project.section_settings.at("login"));
  };
  const auto stored = [&] {
    return table(core_db,
                 "SELECT settings FROM project_settings UNION ALL SELECT settings FROM project_section_settings");
  };
  const std::string whole = "{'b': 1}|{'password': 'S3CRET'} {'user': 'me'}|{'token': 'S3CRET'}";
  EXPECT_EQ(all(projects.get(id)), whole);
  EXPECT_THAT(stored(), testing::Not(HasSubstr("S3CRET")));

  // An older version has stored secrets as plain text. Afterwards, the plug-in that says which values are secret is
  // gone.
  core_db.execute(R"(UPDATE project_settings SET settings = '{"password": "S3CRET", "b": 1}')");
  core_db.execute(R"(UPDATE project_section_settings SET settings = '{"token": "S3CRET", "user": "me"}')");
  EXPECT_EQ(all(projects.get(id)), whole);
  const std::string kept = "{}|{'password': 'S3CRET'} {}|{'token': 'S3CRET'}";
  EXPECT_EQ(all(projects.set_settings(id, JsonObject(), object(R"({"login": {}})"))), kept);
  EXPECT_THAT(stored(), testing::Not(HasSubstr("S3CRET")));
  declared.clear();
  trash.remember(projects.get(id), false);
  EXPECT_THAT(table(core_db, "SELECT settings FROM deleted_project"), testing::Not(HasSubstr("S3CRET")));
  EXPECT_EQ(all(projects.set_settings(id, JsonObject(), {})), kept);
  EXPECT_EQ(all(projects.set_settings(id, object(R"({"password": "N3W"})"), object(R"({"login": {"token": ""}})"))),
            "{}|{'password': 'N3W'} {}|{'token': ''}");
  EXPECT_THAT(stored(), testing::Not(HasSubstr("N3W")));

  // A value is shown when its form no longer calls it secret.
  declare("a", R"({"id": "password", "type": "string", "label": "l"})");
  EXPECT_EQ(shown(projects.get(id).settings), "{'password': 'N3W'}|{}");
  declared.clear();

  trash.remember(projects.get(id), false);
  EXPECT_THAT(table(core_db, "SELECT settings FROM deleted_project"), testing::Not(HasSubstr("N3W")));
  core_db.execute(R"(UPDATE deleted_project SET settings = '{"password": "OLD"}' WHERE rowid = 1)");
  EXPECT_EQ(shown(trash.restore(trash.list().at(0).id).settings), "{}|{'password': 'N3W'}");
  EXPECT_EQ(shown(trash.restore(trash.list().at(0).id).settings), "{'password': 'OLD'}|{}")
      << "it was stored while its form called it open";
}

TEST_F(Projects, SecretsWhileFormIsUnknown) {
  const std::string mixed = R"({"x": 1, "y": ["a"], "z": false, "t": "S3CRET"})";
  const std::string hidden = "{'x': 1, 'y': ['a'], 'z': False}|{'t': 'S3CRET'}";
  const std::string open = "{'x': 1, 'y': ['a'], 'z': False, 't': 'S3CRET'}|{}";
  const std::string id =
      create({.plugin_id = "a", .settings = object(mixed), .section_settings = object(R"({"s": )" + mixed + "}")}).id;
  const auto answers = [&] { return shown(projects.get(id).section_settings.at("s")); };
  EXPECT_EQ(shown(projects.get(id).settings), hidden);
  EXPECT_EQ(answers(), hidden);
  EXPECT_EQ(shown(projects.set_settings(id, {}, object(R"({"s": {"t": 5}})")).section_settings.at("s")), "{'t': 5}|{}");
  projects.set_settings(id, {}, object(R"({"s": )" + mixed + "}"));
  plugins_without_questions.insert("a");
  EXPECT_EQ(answers(), hidden) << "an update may have dropped the questions";
  remembered.remember("a", object(R"({"s": )" + mixed + "}"));
  EXPECT_EQ(answers(), open) << "what is sent to a plug-in without questions is no secret";

  declare("a", R"({"id": "x", "type": "integer", "label": "l"}, {"id": "t", "type": "string", "label": "l"})");
  loop.run(form_secrets.apply_all());
  declared.clear();
  EXPECT_EQ(shown(projects.get(id).settings), open) << "also once the plug-in is gone";
  declare("a", R"({"id": "x", "type": "integer", "label": "l"})");

  const std::string fake = R"({"qv:sealed": "00"})";
  EXPECT_EQ(shown(projects.set_settings(id, object(R"({"x": 2, "y": )" + fake + "}"), {}).settings),
            "{'x': 2}|{'y': {'qv:sealed': '00'}}");

  core_db.execute(R"(INSERT INTO remembered_answer VALUES ('b', 's', '{}', '["k'))");
  remembered.remember("b", object(R"({"s": {"m": "S3CRET"}})"));
  EXPECT_EQ(shown(remembered.all_for("b").at("s")), "{}|{}") << "the list of secrets is damaged";
  EXPECT_THAT(table(core_db, "SELECT settings FROM remembered_answer WHERE plugin_id = 'b'"),
              testing::Not(HasSubstr("S3CRET")));
}

TEST_F(Projects, PickFromMenuIsNoSecret) {
  const auto pick = [](const std::string& kind) { return object(R"({"wanted": {"kind": ")" + kind + R"("}})"); };
  const std::string id = create({.plugin_id = "a", .section_settings = pick("films")}).id;
  remembered.remember("a", pick("films"));
  EXPECT_EQ(shown(remembered.all_for("a").at("wanted")), "{}|{}")
      << "or the plug-in would go on from this pick at other addresses";
  form_secrets.learn("a", {.url = "https://site.example", .menu = qv_sdk::Menu("wanted", "kind")});
  EXPECT_EQ(shown(remembered.all_for("a").at("wanted")), "{'kind': 'films'}|{}");
  EXPECT_EQ(shown(projects.get(id).section_settings.at("wanted")), "{'kind': 'films'}|{}");

  // After a restart, before any form was asked for. An older version has only left the open answers.
  const JsonObject order = object(R"({"wanted": {"kind": "music", "title": "Cats", "skip": {"rules": []}}})");
  for (const bool is_older : {false, true}) {
    form_secrets.learn("a", form("wanted", R"({"id": "title", "type": "string", "label": "l"},
        {"id": "skip", "type": "rules", "label": "l", "subjects": [{"id": "url", "ops": ["eq"]}]})"));
    if (is_older) {
      core_db.execute("UPDATE remembered_answer SET secrets = '[]'");
    }
    RememberedAnswers restarted(core_db, sealer, [](auto) { return false; });
    restarted.remember("a", order);
    DomainMemory sites(core_db, restarted, schemas);
    sites.remember("site.example", "a", {}, order);
    EXPECT_EQ(repr((*sites.for_host("site.example"))["section_settings"]), repr(order));
  }
}

TEST_F(Projects, UpdateMakesSettingsSecret) {
  const std::string fields = R"([{"id": "s", "label": "l", "fields": [
      {"id": "key", "type": "secret", "label": "l", "level": "basic", "apply": "live"}]}])";
  global_settings.registry().declare(
      "plugin:a", qv_sdk::parse_sections(qv_sdk::text::read_json(fields), "test", qv_sdk::Basket::GLOBAL));
  declare("b", R"({"id": "key", "type": "secret", "label": "l"}, {"id": "size", "type": "integer", "label": "l"})");
  core_db.execute(R"(INSERT INTO setting VALUES ('plugin:a', 'key', '"S3CRET"'), ('plugin:a', 'gone', '"x"'))");
  core_db.execute(R"(INSERT INTO remembered_setting VALUES ('b', '{"key": "S3CRET", "size": 5}'))");
  loop.run(form_secrets.apply_all());
  EXPECT_EQ(repr(global_settings.all_for("plugin:a").secret), "{'key': 'S3CRET'}");
  EXPECT_THAT(table(core_db, "SELECT value FROM setting ORDER BY key"),
              testing::AllOf(HasSubstr(R"("x")"), testing::Not(HasSubstr("S3CRET"))));
  EXPECT_EQ(table(core_db, "SELECT settings FROM remembered_setting"), R"('{"size": 5}')"
                                                                       "\n");
}

TEST_F(Projects, ListWithDamagedRow) {
  const std::string id = create({.plugin_id = "a", .settings = object(R"({"b": 1})")}).id;
  create({.name = "Second"});
  for (const char* odd :
       {"{", "[]", "{\"a\": NaN, \"b\": \"\\ud800\", \"c\": 1e999, \"d\": 123456789012345678901234567890}"}) {
    core_db.execute("UPDATE project_settings SET settings = ?", odd);
    core_db.execute("UPDATE project SET schedule = ? WHERE id = ?", odd, id);
    EXPECT_EQ(projects.list().size(), 2) << odd;
  }
  EXPECT_THAT(logged.take(), HasSubstr("settings of " + id + " can't be read: Expecting property name"));
  core_db.execute("UPDATE project SET name = x'00', files_size = 1e20, seen = 'x', schedule = x'00' WHERE id = ?", id);
  core_db.execute("UPDATE project_source SET value = x'00' WHERE project_id = ?", id);
  EXPECT_EQ(projects.list().size(), 2);
  EXPECT_EQ(projects.get(id).files_size, std::nullopt);
}

TEST_F(Projects, IdsInOrderOfCreation) {
  std::vector<std::pair<std::string, std::string>> made;
  for (int each = 0; each < 50; ++each) {
    const Project project = create({});
    made.emplace_back(project.created_at, project.id);
    EXPECT_THAT(project.id, testing::MatchesRegex("[0-9a-f]{12}4[0-9a-f]{3}"));
  }
  EXPECT_TRUE(std::ranges::is_sorted(made));
}

TEST_F(Projects, ChangesArePublishedOnce) {
  const std::string id = create({}).id;
  EXPECT_TRUE(projects.describe_if_unset(id, " a draft "));
  EXPECT_FALSE(projects.describe_if_unset(id, "another"));
  EXPECT_EQ(projects.set_description(id, "").description, "");
  EXPECT_FALSE(projects.describe_if_unset(id, "a draft"));
  EXPECT_TRUE(projects.mark_seen(id).seen);
  projects.mark_seen(id);
  projects.note_files(id, 3, 500);
  EXPECT_EQ(projects.get(id).files_size, 500);
  EXPECT_THAT(changes, ElementsAre("created", "updated", "updated", "updated", "updated"));

  changes.clear();
  EXPECT_EQ(refusal<ProjectError>([&] { projects.rename(id, " "); }), "a project needs a name");
  EXPECT_EQ(refusal<ProjectError>([&] { projects.set_sources(id, {" "}); }), "a project needs at least one source");
  EXPECT_EQ(refusal<ProjectError>([&] { projects.set_tags(id, {"a", std::string(65, 'x')}); }),
            "a tag may be at most 64 characters: 'xxxxxxxxxxxxxxxxxxxx'…");
  EXPECT_EQ(refusal<UnknownProject>([&] { projects.rename("none", "a"); }), "no project 'none'");
  const auto half_wrong = [&] {
    projects.rename(id, "other");
    projects.set_sources(id, {});
  };
  EXPECT_EQ(refusal<ProjectError>([&] { projects.transaction(half_wrong); }), "a project needs at least one source");
  EXPECT_EQ(projects.get(id).name, "Name");
  EXPECT_EQ(projects.set_tags(id, {"b", " a", "a ", "", "B"}).tags, (std::vector<std::string>{"B", "a", "b"}));
  EXPECT_THAT(changes, ElementsAre("updated"));
}

TEST_F(Projects, DestinationsOfNewProjects) {
  const auto work = [&]() -> awaitable<void> {
    const auto stored_destination = [&](std::string name,
                                        std::optional<fs::path> destination) -> awaitable<std::string> {
      const Project made = co_await projects.create({.name = name, .sources = {"a.example"}}, destination);
      const auto stored = core_db.value<std::string>("SELECT destination FROM project WHERE id = ?", made.id);
      EXPECT_EQ(projects.load_destination(stored), made.destination);
      EXPECT_FALSE(fs::exists(made.destination));
      co_return std::regex_replace(stored, std::regex(made.id), "ID");
    };
    const std::string root = home.path();
    EXPECT_EQ(co_await stored_destination("Pics: 1/2", {}), "downloads/Pics 1 2");
    EXPECT_EQ(co_await stored_destination("???", {}), "downloads/ID");
    EXPECT_EQ(co_await stored_destination("a", root + "/stick/x/../y"), "y");
    EXPECT_EQ(co_await stored_destination("a", " " + root + "/elsewhere "), root + "/elsewhere");
  };
  loop.run(work());
  EXPECT_EQ(projects.with_source(" https://a.example ").size(), 4);
  EXPECT_TRUE(projects.with_source("a.example").empty());
}

TEST_F(Projects, DeletionRemovesOnlyOwnFolder) {
  const std::string id = create({}).id;
  const fs::path outside = home.write("outside/file", "").parent_path();
  home.write("install/projects/" + id + "/plugins/a/state", "");
  fs::create_directory_symlink(outside, install / "projects" / id / "link");
  fs::create_directory_symlink(outside, install / "projects/elsewhere");
  bool is_kept_until_flush = false;
  at_flush = [&] { is_kept_until_flush |= fs::exists(install / "projects" / id); };
  const auto work = [&]() -> awaitable<void> {
    for (const std::string& each : {id, std::string("elsewhere"), std::string(), std::string("../..")}) {
      co_await projects.remove(each);
    }
  };
  loop.run(work());
  EXPECT_TRUE(is_kept_until_flush);
  EXPECT_FALSE(fs::exists(install / "projects" / id));
  EXPECT_TRUE(fs::exists(outside / "file"));
  EXPECT_TRUE(fs::exists(install / "core.db"));
  EXPECT_THAT(logged.take(), HasSubstr("refusing to delete " + outside.string() + ": outside the projects directory"));
}

TEST_F(Projects, DeletionFinishedAfterKill) {
  const std::string kept = create({}).id;
  const std::string gone = create({}).id;
  const auto work = [&]() -> awaitable<void> {
    for (const std::string& id : {kept, gone}) {
      home.write("install/projects/" + id + "/project.db", "");
      at_flush = [] { throw std::runtime_error("killed"); };
      try {
        co_await projects.remove(id);
        ADD_FAILURE();
      } catch (const std::runtime_error&) {
        at_flush = [] {};
      }
    }
    core_db.execute("INSERT INTO project (id, name, destination, created_at) VALUES (?, 'N', 'd', 't')", kept);
    co_await projects.finish_deletions();
  };
  loop.run(work());
  EXPECT_TRUE(fs::exists(install / "projects" / kept / "project.db"));
  EXPECT_FALSE(fs::exists(install / "projects" / kept / "deleted"));
  EXPECT_FALSE(fs::exists(install / "projects" / gone));
}

TEST_F(Projects, TrashLimit) {
  const auto names = [&] {
    return fmt::format("{}", fmt::join(trash.list() | std::views::transform([](const DeletedProject& record) {
                                         return record.project.name;
                                       }),
                                       " "));
  };
  const auto drop = [&](const std::string& name) { trash.remember(create({.name = name}), false); };
  for (const char* name : {"a", "b", "c"}) {
    drop(name);
  }
  EXPECT_EQ(names(), "c b");
  core_db.execute("UPDATE deleted_project SET deleted_at = '2999-01-01T00:00:00+00:00'");  // the clock was set back
  drop("d");
  EXPECT_EQ(names(), "c d");

  limit.reset();
  drop("e");
  EXPECT_EQ(names(), "c e d");
  EXPECT_THAT(logged.take(), HasSubstr("the trash's limit can't be read"));
  core_db.execute("UPDATE deleted_project SET sources = '[' WHERE name = 'c'");
  EXPECT_EQ(names(), "e d");

  limit = 0;
  changes.clear();
  drop("f");
  EXPECT_EQ(table(core_db, "SELECT * FROM deleted_project"), "");
  EXPECT_THAT(changes, ElementsAre("created"));
}

TEST_F(Projects, RememberedAnswersAndSettings) {
  // Answers are merged key by key, and a form gets none of the secrets.
  const auto learn = [&](const std::string& fields) { remembered.learn("a", form("s", fields)); };
  const std::string secret = R"({"id": "k", "type": "secret", "label": "l"})";
  remembered.remember("a", object(R"({"s": {"x": 1, "k": "S3CRET"}, "t": {}})"));
  EXPECT_EQ(repr(remembered.fill_in("a", object(R"({"s": {}})"))), "{}") << "no form has withheld any";
  learn(secret + R"(, {"id": "x", "type": "integer", "label": "l"})");
  learn(R"({"id": "m", "type": "secret", "label": "l"}, {"id": "k", "type": "string", "label": "l"})");
  remembered.remember("a", object(R"({"s": {"y": ""}})"));
  EXPECT_EQ(shown(remembered.all_for("a").at("s")), "{'x': 1}|{'k': 'S3CRET'}");
  EXPECT_EQ(table(core_db, "SELECT section_id, secrets, settings LIKE '%S3CRET%' FROM remembered_answer"),
            "'s' '[\"k\", \"m\", [\"k\", \"x\"]]' 0\n");
  EXPECT_EQ(repr(remembered.fill_in("a", object(R"({"s": {}, "t": {}, "v": {"z": 1}})"))),
            "{'s': {'k': 'S3CRET'}, 'v': {'z': 1}}");
  EXPECT_EQ(repr(remembered.fill_in("a", object(R"({"s": {"k": "new"}})"))), "{'s': {'k': 'new'}}");
  EXPECT_EQ(repr(remembered.fill_in("a", {})), "{}");

  // A choice that equals the default isn't remembered.
  declare("a", R"({"id": "p", "type": "integer", "label": "l", "default": 5},
                  {"id": "q", "type": "integer", "label": "l"}, {"id": "password", "type": "secret", "label": "l"},
                  {"id": "r", "type": "integer", "label": "l", "remember": false})");
  RememberedSettings choices(core_db);
  choices.remember("a", declared.at("a"), object(R"({"p": 6, "q": 7, "r": 8, "password": "S3CRET", "x": 9})"));
  choices.remember("a", declared.at("a"), object(R"({"p": 5.0})"));
  EXPECT_EQ(repr(choices.offered("a", declared.at("a"))), "{'q': 7}");
  EXPECT_EQ(repr(choices.offered("a", {})), "{}");

  // The memory of a site stores no secret, and returns none that an older version has stored.
  const DomainMemory sites(core_db, remembered, schemas);
  DomainMemory(sites).remember(site_host("https://me@WWW.Site.example:8080/a"), "a",
                               object(R"({"p": 5, "password": "S3CRET"})"),
                               object(R"({"s": {"k": "S3CRET", "x": 1}})"));
  const std::string site_choices = "{'plugin_id': 'a', 'settings': {'p': 5}, 'section_settings': {'s': {'x': 1}}}";
  EXPECT_EQ(repr(*sites.for_host("site.example")), site_choices);
  EXPECT_THAT(table(core_db, "SELECT settings, section_settings FROM domain_choice"),
              testing::Not(HasSubstr("S3CRET")));
  core_db.execute(R"(UPDATE domain_choice SET settings = '{"p": 5, "password": "S3CRET"}')");
  EXPECT_EQ(repr(*sites.for_host("site.example")), site_choices);
  EXPECT_EQ(sites.for_host(site_host("magnet:?xt=a")), std::nullopt);
}

}  // namespace
}  // namespace qv_core
