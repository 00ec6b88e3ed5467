// What a person learns from plug-ins before there is a project.

#include "qv_core/questions/questions.hpp"

#include <fmt/ranges.h>
#include <gmock/gmock.h>

#include <filesystem>

#include "qv_core/settings/core_sections.hpp"
#include "qv_core/storage/core_db.hpp"
#include "qv_sdk/support/files.hpp"
#include "qv_sdk/text/json_writer.hpp"
#include "tests/end_to_end/core_fixture.hpp"
#include "tests/end_to_end/installed_plugins.hpp"
#include "tests/end_to_end/worker_fixture.hpp"

namespace {

namespace fs = std::filesystem;
using namespace qv_sdk::text;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;
using namespace std::string_literals;

class QuestionsApi : public CoreFixture {
 protected:
  static std::vector<std::string> each(const Json& list, const std::function<std::string(const Json&)>& shown) {
    std::vector<std::string> texts;
    for (const Json& value : or_empty<JsonArray>(list)) {
      texts.push_back(shown(value));
    }
    return texts;
  }

  /// The candidates for an address, each without the form of its plug-in.
  std::vector<std::string> detect(const std::string& source, const std::string& locale = "en") {
    detected = ask("POST /api/detect?locale=" + locale, R"({"source": ")" + source + "\"}");
    return each(detected["candidates"], [](const Json& candidate) {
      auto shown = candidate.as<JsonObject>();
      shown.set("plugin", candidate["plugin"]["id"]);
      return repr(shown);
    });
  }

  Json ask_and_note(const std::string& request, const std::string& body = "") {
    const Json response = ask(request, body);
    responses += repr(response);
    return response;
  }

  Json detected;
  std::string responses;  ///< of `ask_and_note`, to search for what they mustn't contain
};

TEST_F(QuestionsApi, DetectPluginsForAddress) {
  install_plugin(home, "a", R"(
 def probe(self, ctx, urls):
  return [Probe(url, Verdict.MINE, error_key="half", params={"n": 2}, available_values={"size": ["s", "xl"], "x": [1]})
          for url in urls])",
                 R"("addresses": ["*.site.example"],
          "i18n": {"en": {"half": "only {n}"}, "de": {"half": "nur {n}"}}, "settings_schema": [{"id": "s", "label":
          "s", "fields": [{"id": "size", "type": "choice", "label": "s", "options": [{"value": "s"}, {"value": "m"}]}]}],
          "global_settings": [{"id": "s", "label": "s", "fields": [{"id": "key", "type": "secret", "label": "s",
          "level": "basic", "apply": "live"}]}])");
  install_plugin(home, "b", "\n def probe(self, ctx, urls): os._exit(1)", R"("addresses": ["*.site.example"])");
  install_plugin(home, "c", "\n pass", R"("addresses": ["*.site.example"], "protocol": 99)");
  install_plugin(home, "d", "\n pass", R"("addresses": ["*.elsewhere.example"])");
  core.emplace(home.path());

  const std::string probed_address =
      "{'plugin': 'a', 'url': 'https://www.site.example', 'verdict': 'mine', 'error_key': 'half', 'params': {'n': 2}, "
      "'available_values': {'size': ['s']}, ";
  const std::string failed =
      "{'plugin': 'b', 'verdict': 'unreachable', 'error_key': 'probe.failed', 'params': {'detail': 'worker exited "
      "without answering the probe'}, 'text': ";
  const std::string unusable = "{'plugin': 'c', 'verdict': 'unavailable'}";
  EXPECT_THAT(detect(" www.site.example\\n", "de"),
              ElementsAre(probed_address + "'text': 'nur 2'}",
                          failed + "'Das Plugin konnte diese Adresse nicht prüfen'}", unusable));
  EXPECT_EQ(detected["source"], Json("https://www.site.example"));
  EXPECT_THAT(detect("www.site.example"), ElementsAre(probed_address + "'cached': True, 'text': 'only 2'}",
                                                      failed + "'The plugin could not check this address'}", unusable));
  EXPECT_EQ(worker_pids(home, "a").size(), 1);
  EXPECT_EQ(worker_pids(home, "b").size(), 2);
  EXPECT_EQ(worker_pids(home, "c").size() + worker_pids(home, "d").size(), 0);

  // The plug-in may say something else once it has a login, or is another one.
  for (const char* change : {R"(PATCH /api/settings/plugin:a)", "POST /api/plugins/refresh"}) {
    ask(change, R"({"values": {"key": "S3CRET"}})");
    EXPECT_THAT(detect("www.site.example").front(), HasSubstr("'text': 'only 2'"));
  }
  EXPECT_EQ(worker_pids(home, "a").size(), 3);

  EXPECT_THAT(detect("https://user:S3CRET@www.site.example").at(1), HasSubstr("probe.failed"));
  EXPECT_THAT(core->log(), Not(HasSubstr("S3CRET")));
  EXPECT_THAT(detect("nobody.example"), ElementsAre());
  EXPECT_THAT(detect("  "), ElementsAre());
  EXPECT_EQ(repr(detected), "{'detail': 'source is required'}");
}

TEST_F(QuestionsApi, DetectWithPluginThatDoesNotStart) {
  install_plugin(home, "a", "\n raise OSError('no answer from https://me:S3CRET@www.site.example')",
                 R"("addresses": ["*.site.example"])");
  core.emplace(home.path());
  EXPECT_THAT(detect("www.site.example"),
              ElementsAre(HasSubstr("'error_key': 'probe.failed', 'params': {'detail': 'worker exited before saying "
                                    "anything: OSError: no answer from https://www.site.example'}, 'text': 'The "
                                    "plugin could not check this address'")));
}

/// Completes a run only with the password that its form has asked for. The text itself stands nowhere in the script.
constexpr const char* WITH_LOGIN = R"(
 def ask_about(self, ctx, url, answers=None, *, wizard=False):
  pick = answers.get("login", {}).get("name")
  fields = [SettingField("name", "secret" if pick == "hidden" else "string", label="name"),
            SettingField("word", "secret", default=answers.get("login", {}).get("word"), label="word")]
  if wizard: fields.append(SettingField("album", "string", default=pick, label="album"))
  return AskAbout(url, [SettingSection("login", "login", fields=fields)], Menu("login", "name", [Offer("1", "name")]),
                  {"en": {"login": "Login", "name": "Name", "word": "Password"}})
 def discover(self, ctx):
  answers = ctx.section_settings["login"]
  ctx.finish(Result.COMPLETED if answers == {"name": "me", "word": "TERC3S"[::-1]} else Result.FAILED))";

TEST_F(QuestionsApi, FormWithLastAnswersButNoPassword) {
  install_plugin(home, "login", WITH_LOGIN,
                 R"("per_address_settings": true, "settings_schema": [{"id": "s", "label": "s", "fields": [
             {"id": "size", "type": "string", "label": "s"}]}])");
  core.emplace(home.path());
  const auto form = [&](const std::string& more = "") {
    const Json form =
        ask_and_note("POST /api/ask-about", R"({"plugin_id": " login ", "source": "a.site.example")" + more + "}");
    const auto field = [](const Json& each) {
      return to_text(each["label"]) + (is_true(each["filled"]) ? " filled" : "") + ' ' + repr(each["default"]);
    };
    const auto shown = each(form["sections"].as<JsonArray>().at(0)["fields"], field);
    return fmt::format("{} {} {} {}", fmt::join(shown, ", "), repr(form["menu"]), repr(form["remembered"]),
                       repr(form["remembered_settings"]));
  };
  const auto run = [&](const std::string& name, const std::string& answers) {
    const Json created =
        ask_and_note("POST /api/projects", fmt::format(R"({{"name": "{}", "sources": ["a.site.example"],
        "plugin_id": "login", "settings": {{"size": "xl"}}, "section_settings": {{"login": {}}}}})",
                                                       name, answers));
    start(to_text(created["id"]));
    return wait_for_end(to_text(created["id"]));
  };
  const std::string menu =
      " {'section': 'login', 'field': 'name', 'options': [{'id': '1', 'label': 'Name', 'help': None}]} ";

  EXPECT_EQ(form(), "Name None, Password None" + menu + "{} None");
  EXPECT_EQ(run("first", R"({"name": "me", "word": "S3CRET"})"), "completed None");
  EXPECT_EQ(form(R"(, "wizard": 1, "answers": {"login": {"name": "you", "word": "S3CRET"}})"),
            "Name None, Password filled None, album 'you'" + menu + "{'login': {'name': 'me'}} {'size': 'xl'}");
  EXPECT_EQ(run("second", R"({"name": "me"})"), "completed None");
  detect("a.site.example");
  responses += repr(detected);
  EXPECT_EQ(detected["existing_projects"].as<JsonArray>().size(), 2);
  EXPECT_EQ(repr(detected["domain_memory"]["section_settings"]), "{'login': {'name': 'me'}}");
  EXPECT_EQ(repr(detected["candidates"].as<JsonArray>().at(0)["remembered_settings"]), "{'size': 'xl'}");

  // What was a secret once stays one.
  for (const char* pick : {"hidden", "shown"}) {
    EXPECT_THAT(form(fmt::format(R"(, "answers": {{"login": {{"name": "{}"}}}})", pick)),
                testing::AllOf(testing::StartsWith(pick == "hidden"s ? "Name filled None" : "Name None"),
                               HasSubstr("{'login': {}}")));
  }
  EXPECT_THAT(responses, Not(HasSubstr("S3CRET")));

  core->stop();
  for (const fs::path& file : fs::recursive_directory_iterator(core->install_dir)) {
    EXPECT_THAT(fs::is_regular_file(file) ? qv_sdk::read_file(file) : "", Not(HasSubstr("S3CRET"))) << file;
  }
}

/// The plug-in gets the password that the project has, and no response contains it.
TEST_F(QuestionsApi, FormWithLoginOfProject) {
  install_plugin(home, "albums", R"(
 def ask_about(self, ctx, url, answers=None, *, wizard=False):
  login = answers.get("login", {})
  fields = [SettingField("user", "string", default=login.get("word"), label="u"), SettingField("word", "secret", label="w")]
  if login.get("word") == "TERC3S"[::-1]:
   fields.append(SettingField("album", "choice", label="a", options=[{"value": "album of " + login.get("user", "nobody")}]))
  return AskAbout(url, [SettingSection("login", "l", fields=fields)]))",
                 R"("per_address_settings": true)");
  core.emplace(home.path());
  const auto create = [&](const std::string& answers) {
    const Json made =
        ask("POST /api/projects",
            R"({"name": "a", "sources": ["a"], "plugin_id": "albums", "section_settings": )" + answers + "}");
    EXPECT_EQ(repr(made["section_settings"]), repr(read_json(answers))) << "the sender may see what it has sent";
    return to_text(made["id"]);
  };
  /// Whether the password is filled, and the albums.
  const auto form = [&](const std::string& more) {
    const Json form = ask_and_note("POST /api/ask-about", R"({"plugin_id": "albums", "source": "a")" + more + "}");
    const JsonArray fields = form["sections"].as<JsonArray>().at(0)["fields"].as<JsonArray>();
    return repr(fields.at(1)["filled"]) + (fields.size() > 2 ? ' ' + repr(fields[2]["options"]) : "");
  };
  const auto of = [](const std::string& id) { return R"(, "project_id": ")" + id + '"'; };

  // As a script does, before anybody has seen the form. The core asks for it by itself then.
  const std::string mine = create(R"({"login": {"user": "me", "word": "S3CRET"}})");
  const std::string open = create(R"({"login": {"user": "you"}})");
  const auto answers_of = [&](const std::string& id) {
    return repr(ask_and_note("GET /api/projects/" + id)["section_settings"]);
  };
  wait_until(
      [&] { return answers_of(mine) + answers_of(open) == "{'login': {'user': 'me'}}{'login': {'user': 'you'}}"; });

  EXPECT_EQ(form(of(mine)), "True [{'value': 'album of nobody'}]");
  EXPECT_EQ(form(of(open)), "None");
  EXPECT_EQ(form(of(mine) + R"(, "answers": {"login": {"user": "us"}})"), "True [{'value': 'album of us'}]");
  EXPECT_EQ(form(of(mine) + R"(, "answers": {"login": {"word": "typed anew"}})"), "True");
  EXPECT_EQ(form(R"(, "answers": {"login": {"user": "us"}})"), "True [{'value': 'album of us'}]");
  EXPECT_EQ(repr(ask_and_note("POST /api/ask-about", R"({"plugin_id": "albums", "source": "a", "project_id": "x"})")),
            "{'detail': 'no project x'}");
  EXPECT_EQ(status, 404);

  EXPECT_THAT(responses, Not(HasSubstr("S3CRET")));
  core->stop();
  EXPECT_THAT(qv_sdk::read_file(core->install_dir / "core.db"), Not(HasSubstr("S3CRET")));
}

/// A script orders with a key that was no secret before the update. The core asks the plug-in by itself, without the
/// password, with which it would log in beside the run. A later order with an unknown text is still worth a question
/// with it.
TEST_F(QuestionsApi, UpdateMakesAnswerSecret) {
  constexpr const char* METHODS = R"(
 def ask_about(self, ctx, url, answers=None, *, wizard=False):
  beside = Path(__file__).with_name
  with beside("answers").open("a") as log: print(sorted(answers.get("login", {})), file=log)
  fields = [SettingField("key", beside("type").read_text(), label="l"), SettingField("word", "secret", label="l")]
  return AskAbout(url, [SettingSection("login", "l", fields=fields)]))";
  const auto order = [&](const std::string& answers) {
    ask("POST /api/projects",
        R"({"name": "a", "sources": ["a"], "plugin_id": "albums", "section_settings": {"login": )" + answers + "}}");
  };
  const auto shown = [&] { return repr(ask("GET /api/projects")); };
  struct Case {
    bool is_restarted;
    const char* global_settings;
    std::string asked;  ///< without secrets, since the update
  };
  const Case cases[] = {
      {true, "[]", "['key']\n"},
      {false, "[]", "['key']\n"},
      // The question could end the login of the order's run.
      {true,
       R"([{"id": "a", "label": "l", "fields": [
              {"id": "password", "type": "secret", "label": "l", "level": "basic", "apply": "live"}]}])",
       ""},
  };
  for (const auto& [is_restarted, global_settings, asked_without_secrets] : cases) {
    SCOPED_TRACE(global_settings);
    fs::remove_all(home.path() / "install");
    install_plugin(home, "albums", METHODS,
                   fmt::format(R"("per_address_settings": true, "global_settings": {})", global_settings));
    home.write("install/plugins/albums/type", "string");
    core.emplace(home.path());
    ask("POST /api/ask-about", R"({"plugin_id": "albums", "source": "a"})");
    order(R"({"key": "S3CRET", "word": "S3CRET"})");
    EXPECT_THAT(shown(), HasSubstr("{'login': {'key': 'S3CRET'}}"));

    home.write("install/plugins/albums/type", "secret");
    if (is_restarted) {
      core->stop();
      core.emplace(home.path());
    } else {
      ask("POST /api/plugins/refresh");
    }
    order(R"({"key": "S3CRET"})");
    wait_until([&] { return asked_without_secrets.empty() || !contains(shown(), "S3CRET"); });
    order(R"({"key": "S3CRET"})");
    order(R"({"key": "S3CRET", "title": "Cats"})");
    wait_until([&] { return !contains(shown(), "S3CRET"); });
    const std::string expected = "[]\n" + asked_without_secrets + "['key', 'title', 'word']\n";
    const auto asked = [&] { return qv_sdk::read_file(home.path() / "install/plugins/albums/answers"); };
    wait_until([&] { return asked().size() >= expected.size(); });
    EXPECT_EQ(asked(), expected);
    core->stop();
    EXPECT_THAT(qv_sdk::read_file(core->install_dir / "core.db"), Not(HasSubstr("S3CRET")));
  }
}

/// A person orders from three albums, another kind of thing from each. Then the core is restarted, they edit the first
/// project, repeat the order of the second site, and get an update of the plug-in.
TEST_F(QuestionsApi, EachProjectKeepsItsChoices) {
  constexpr const char* METHODS = R"(
 def ask_about(self, ctx, url, answers=None, *, wizard=False):
  if "kind" not in answers.get("wanted", {}):
   return AskAbout(url, menu=Menu("wanted", "kind", [Offer(kind) for kind in ("films", "music", "texts")]))
  fields = [SettingField("title", "string", default="all", label="l"), SettingField("word", "secret", label="l")]
  return AskAbout(url, [SettingSection("login", "l", fields=fields)])
 def discover(self, ctx):
  login = ctx.section_settings["login"]
  assert login["word"] == "TERC3S"[::-1]
  with Path(__file__).with_name("runs").open("a") as runs:
   print(ctx.section_settings["wanted"]["kind"], login["title"], file=runs))";
  install_plugin(home, "albums", METHODS, R"("per_address_settings": true)");
  core.emplace(home.path());
  const auto order = [&](const std::string& site, const JsonObject& choices) {
    JsonObject project{{"name", site}, {"sources", JsonArray{site + "/album"}}, {"plugin_id", "albums"}};
    project.update(choices);
    return to_text(ask_and_note("POST /api/projects", write_json(project, COMPACT))["id"]);
  };
  std::vector<std::string> projects;
  const auto form_for = [&](const std::string& site, const JsonObject& answers) {
    return ask_and_note(
        "POST /api/ask-about",
        write_json(JsonObject{{"plugin_id", "albums"}, {"source", site + "/album"}, {"answers", answers}}, COMPACT));
  };

  for (const std::string kind : {"films", "music", "texts"}) {
    const std::string site = kind + ".example";
    EXPECT_EQ(form_for(site, {})["menu"]["options"].as<JsonArray>().size(), 3) << kind;
    const JsonObject picked{{"wanted", JsonObject{{"kind", kind}}}};
    const JsonArray fields = form_for(site, picked)["sections"].as<JsonArray>().at(0)["fields"].as<JsonArray>();
    EXPECT_EQ(fields.at(0)["default"], Json("all"));
    EXPECT_EQ(is_true(fields.at(1)["filled"]), kind != "films");
    JsonObject login{{"title", kind == "music" ? "Cats" : "all"}};
    if (kind == "films") {
      login.set("word", "S3CRET");
    }
    JsonObject answers = picked;
    answers.set("login", login);
    projects.push_back(order(site, {{"section_settings", answers}}));
  }

  core->stop();
  core.emplace(home.path());
  const std::string first = "/api/projects/" + projects.at(0);
  const Json answers = ask_and_note("GET " + first)["section_settings"];
  EXPECT_EQ(repr(answers), "{'login': {'title': 'all'}, 'wanted': {'kind': 'films'}}");
  ask_and_note("PATCH " + first, write_json(JsonObject{{"section_settings", answers}}, COMPACT));
  for (int times = 0; times < 2; ++times) {
    auto memory =
        ask_and_note("POST /api/detect", R"({"source": "music.example/album"})")["domain_memory"].as<JsonObject>();
    projects.push_back(order("music.example", memory));
  }

  install_plugin(home, "albums", METHODS, "");  // without questions
  ask_and_note("POST /api/plugins/refresh");
  core->stop();
  core.emplace(home.path());
  for (const std::string& id : projects) {
    start(id);
    EXPECT_EQ(wait_for_end(id), "completed None");
    ask_and_note("GET /api/projects/" + id);
  }
  EXPECT_EQ(qv_sdk::read_file(home.path() / "install/plugins/albums/runs"),
            "films all\nmusic Cats\ntexts all\nmusic Cats\nmusic Cats\n");
  EXPECT_THAT(responses, Not(HasSubstr("S3CRET")));
  core->stop();
  EXPECT_THAT(qv_sdk::read_file(core->install_dir / "core.db"), Not(HasSubstr("S3CRET")));
}

TEST_F(QuestionsApi, FormWithoutAnswerOfPlugin) {
  install_plugin(home, "plain", "\n pass");
  install_plugin(home, "broken", "\n def ask_about(self, ctx, url, answers=None, *, wizard=False): os._exit(1)",
                 R"("per_address_settings": true)");
  core.emplace(home.path());
  const std::string cases[][2] = {
      {R"({"plugin_id": "plain", "source": "a"})", R"(200 {"sections":[],"remembered":{}})"},
      {R"({"plugin_id": "broken", "source": "u:S3CRET@a"})", R"(200 {"sections":[],"remembered":{}})"},
      {R"({"plugin_id": "none", "source": "a"})", R"(404 {"detail":"no plugin 'none' is installed"})"},
      {R"({"plugin_id": "plain", "source": " "})", R"(400 {"detail":"plugin_id and source are required"})"},
      {R"({"source": "a"})", R"(400 {"detail":"plugin_id and source are required"})"},
  };
  for (const auto& [body, answer] : cases) {
    EXPECT_EQ(core->client().ask("POST /api/ask-about", "", body).summary(), answer);
  }
  EXPECT_EQ(worker_pids(home, "plain").size(), 0);
  EXPECT_THAT(core->log(),
              testing::AllOf(HasSubstr("plugin broken did not answer ask_about for "), Not(HasSubstr("S3CRET"))));
}

TEST_F(QuestionsApi, Searches) {
  install_plugin(home, "a", R"(
 def searches(self, ctx):
  return Searches([SearchOffer("1", "https://1.example", "word", Phrase("/find/.+", "-"), "e"),
                   SearchOffer("2", "https://2.example", "none", Phrase(""), 5), SearchOffer("", "h"), SearchOffer("4", "")],
                  {"en": {"word": "Word"}, "de": {"word": "Wort"}}))",
                 R"("offers_searches": true, "name": "name", "i18n": {"en": {"name": "An A"}})");
  install_plugin(home, "b", "\n def searches(self, ctx): os._exit(1)", R"("offers_searches": true)");
  install_plugin(home, "c", "\n pass");
  install_plugin(home, "unusable", "\n pass", R"("offers_searches": true, "protocol": 99)");
  install_plugin(home, "d", "\n def searches(self, ctx): return Searches([SearchOffer('5', 'h')])",
                 R"("offers_searches": true)");
  core.emplace(home.path());
  EXPECT_THAT(each(ask("GET /api/searches?locale=de")["searches"], repr),
              ElementsAre("{'plugin_id': 'a', 'id': '1', 'home': 'https://1.example', 'label': 'Wort', 'phrase': "
                          "{'pattern': '/find/.+', 'space': '-'}, 'catalog_entry': 'e'}",
                          "{'plugin_id': 'a', 'id': '2', 'home': 'https://2.example', 'label': 'An A'}",
                          "{'plugin_id': 'd', 'id': '5', 'home': 'h', 'label': 'd'}"));
  EXPECT_EQ(worker_pids(home, "c").size() + worker_pids(home, "unusable").size(), 0);
}

TEST_F(QuestionsApi, DetectIsCancelledWithClientOrCore) {
  install_plugin(home, "slow", "\n def probe(self, ctx, urls):\n  while not ctx.stopping: time.sleep(0.01)");
  core.emplace(home.path());
  const auto is_running = [&](std::size_t nth) {
    const auto pids = worker_pids(home, "slow");
    return pids.size() > nth && fs::exists(fmt::format("/proc/{}", pids[nth]));
  };
  const auto start_detect = [&] {
    Client client = core->client();
    client.send_request("POST /api/detect", "", R"({"source": "www.site.example"})");
    return client;
  };
  {
    const Client leaving = start_detect();
    wait_until([&] { return is_running(0); });
  }
  wait_until([&] { return !is_running(0); });
  const Client staying = start_detect();
  wait_until([&] { return is_running(1); });
  EXPECT_EQ(core->stop().code, 0);
  EXPECT_FALSE(is_running(1));
}

}  // namespace

namespace qv_core::questions {
namespace {

class QuestionWorkers : public WorkerFixture {
 protected:
  /// Also writes what the plug-in finds in its class.
  plugins::InstalledPlugin plugin(const std::string& methods, const std::string& manifest = "") {
    install_plugin(home, "asked", methods, manifest);
    registry.emplace(paths.plugins_dir, pool(), [](const auto&) { return JsonObject(); });
    questions.emplace(Questions::Services{paths, pool(), *registry, settings, events, qv_sdk::system_clock(), *this});
    return registry->find("asked").value();
  }

  const TemporaryFolder home;
  const CorePaths paths = CorePaths::resolve(home.path() / "install");
  storage::Database core_db = storage::open_core_db(home.path());
  qv_sdk::Sealer sealer{home.path() / "secrets.key"};
  settings::SettingsService settings{{core_db, sealer, settings::built_in_registry("/downloads")}};
  Broadcaster events;
  std::optional<plugins::PluginRegistry> registry;
  std::optional<Questions> questions;
};

TEST_F(QuestionWorkers, ProbeManyAddressesAtOnce) {
  run([&]() -> awaitable<void> {
    const plugins::InstalledPlugin installed = plugin(R"(
 def probe(self, ctx, urls): return [Probe(url, Verdict.MINE, size=len(urls)) for url in reversed(urls) if url != "u7"])");
    std::vector<std::string> urls;
    urls.reserve(500);
    for (int n = 0; n < 500; ++n) {
      urls.push_back(fmt::format("u{}", n));
    }
    const auto answers = co_await questions->probe(installed, urls);
    EXPECT_EQ(repr(answers.at(499)), "{'url': 'u499', 'verdict': 'mine', 'size': 500}");
    EXPECT_EQ(repr(answers.at(7)), "{'url': 'u7', 'verdict': 'unreachable'}");
    EXPECT_EQ(worker_pids(home, "asked").size(), 1);

    const auto again = co_await questions->probe(installed, {"new", "u1", "u7"});
    EXPECT_EQ(repr(array_of(again)),
              "[{'url': 'new', 'verdict': 'mine', 'size': 2}, {'url': 'u1', 'verdict': 'mine', 'size': 500, 'cached': "
              "True}, {'url': 'u7', 'verdict': 'unreachable'}]");
  });
}

TEST_F(QuestionWorkers, CacheAfterChangeOfPlugin) {
  run([&]() -> awaitable<void> {
    const plugins::InstalledPlugin installed = plugin(R"(
 def probe(self, ctx, urls):
  while not Path(__file__).with_name("go").exists(): time.sleep(0.01)
  return [Probe(url, Verdict.MINE) for url in urls])");
    Listener listener = events.join();
    const auto ask = [&]() -> awaitable<void> {
      EXPECT_EQ(repr((co_await questions->probe(installed, {"u"})).front()), "{'url': 'u', 'verdict': 'mine'}");
    };
    const loop::Task probing = start(ask());
    co_await until([&] { return worker_pids(home, "asked").size() == 1; });
    questions->catalog_changed({"other", "asked"});
    home.write("install/plugins/asked/go", "");
    co_await probing.wait();
    EXPECT_EQ(repr(listener.next()->payload), "{'plugins': ['asked', 'other']}");
    co_await ask();
  });
}

TEST_F(QuestionWorkers, RequestsThatWorkersMayMake) {
  run([&]() -> awaitable<void> {
    const plugins::InstalledPlugin installed = plugin(R"(
 def results(self, ctx):
  for method, params in [("settings.get", {"keys": ["max_runs"]}), ("settings.put", {"values": {}}),
                         ("catalog.install", {"entry": "e"}), ("items.query", {})]:
   try: yield str(ctx.call(method, params))
   except RpcError as refusal: yield str(refusal)
 def probe(self, ctx, urls): return [Probe(url, Verdict.MINE, params={"results": [*self.results(ctx)]}) for url in urls]
 def searches(self, ctx): return Searches([SearchOffer("\n".join(self.results(ctx)), "h")])
 def ask_about(self, ctx, url, answers=None, *, wizard=False):
  return AskAbout(url, menu=Menu("s", "f", [Offer("\n".join(self.results(ctx)))])))",
                                                      R"("per_address_settings": true, "offers_searches": true)");
    std::string installed_entries;
    questions->installs_through([&](std::string plugin_id, std::string entry) -> awaitable<void> {
      installed_entries += plugin_id + ' ' + entry;
      co_return;
    });
    const std::string no_write = "settings.put: settings.put has nowhere to write on this core";
    const std::string no_install = "catalog.install: catalog.install has nowhere to go on this core";
    const std::string unknown = "items.query: unknown rpc method 'items.query'";
    const std::string reading = fmt::format("{{'max_runs': 2}}\n{}\n{}\n{}", no_write, no_install, unknown);
    const Json probed = (co_await questions->probe(installed, {"u"})).front();
    EXPECT_EQ(fmt::format("{}", fmt::join(texts_in(probed["params"]["results"]), "\n")), reading);
    EXPECT_EQ((co_await questions->searches(installed)).offers.at(0)["id"], Json(reading));
    EXPECT_EQ(installed_entries, "");
    const qv_sdk::AskAbout form = co_await questions->ask_about(installed, "u", {}, false);
    EXPECT_EQ(form.menu->options.at(0).id,
              fmt::format("{{'max_runs': 2}}\n{}\n{{'entry': 'e'}}\n{}", no_write, unknown));
    EXPECT_EQ(installed_entries, "asked e");
  });
}

}  // namespace
}  // namespace qv_core::questions
