/*
 * Saves settings through a real core database in a temporary folder and looks at the returned
 * keys, the stored rows and who is told. A save checks the values, stores what changed and then
 * notifies the workers that have read those settings. Requests of workers take the same path, as
 * the fixture connects the method table to the saver. Each test gets a new database, but the steps
 * inside a test build on each other, so their order matters.
 */
#include "qv_core/settings/saver.hpp"

#include <gmock/gmock.h>

#include "qv_core/disk_threads.hpp"
#include "qv_core/messaging/methods.hpp"
#include "qv_core/settings/core_sections.hpp"
#include "qv_core/storage/core_db.hpp"
#include "qv_sdk/text/json_reader.hpp"
#include "tests/end_to_end/test_plugins.hpp"
#include "tests/end_to_end/worker_fixture.hpp"
#include "tests/qv_core/storage/storage.hpp"

namespace qv_core::settings {
namespace {

namespace fs = std::filesystem;
using messaging::CommonMethods;
using plugins::WorkerHarness;
using qv_sdk::messages::plugin_address;
using qv_sdk::text::Json;
using qv_sdk::text::JsonArray;
using qv_sdk::text::JsonObject;
using testing::ElementsAre;

// The members are built in the order they are declared: the database, the sealer and the settings
// service have to be there before the saver and the methods that refer to them.
class SettingsSaverTest : public WorkerFixture {
 protected:
  SettingsSaverTest() {
    methods.writes_through([&](std::string owner, JsonObject values) {
      return saver.apply_settings(std::move(owner), std::move(values));
    });
  }

  // Runs while the fixture is still being built, so it may use only members declared before
  // settings; it needs just home. The plugin's key has no default and its speed defaults to 1,
  // which lets tests tell an unset value from a default.
  SettingsRegistry registry() const {
    SettingsRegistry all = built_in_registry(home.path() / "downloads");
    all.declare(plugin_address("plugin-1"),
                qv_sdk::parse_sections(qv_sdk::text::read_json(R"([{"id": "s", "label": "l", "fields": [
        {"id": "key", "type": "secret", "label": "l", "level": "basic", "apply": "live"},
        {"id": "speed", "type": "integer", "label": "l", "default": 1, "level": "basic", "apply": "live"}]}])"),
                                       "test", qv_sdk::Basket::GLOBAL));
    return all;
  }

  // Takes its arguments by value so that they live in the coroutine for as long as the call is
  // pending. An empty owner means a caller without a name.
  awaitable<std::string> call_method(std::string method, JsonObject params,
                                     std::string owner = plugin_address("plugin-1")) {
    try {
      co_return repr(co_await methods.dispatch(method, params, "run:1", owner));
    } catch (const messaging::MethodNotFound& error) {
      co_return std::string("not found: ") + error.what();
    } catch (const std::runtime_error& error) {
      co_return error.what();
    }
  }

  // Declared first and so destroyed last, after the database inside it has been closed.
  const TemporaryFolder home;
  storage::Database core_db = storage::open_core_db(home.path());
  qv_sdk::Sealer sealer{home.path() / "secrets.key"};
  SettingsService settings{{core_db, sealer, registry()}};
  DiskThreads disks{executor()};
  std::vector<std::string> notified;
  int plugin_checks = 0;
  SettingsSaver saver{settings,
                      pool(),
                      disks,
                      [] { return DownloadsRoot{}; },
                      {.apply_core_settings = [] {},
                       .notify_worker =
                           [&](std::string_view address, const qv_sdk::commands::SettingsChanged& change) {
                             notified.push_back(fmt::format("{} {} {}", address, change.owner, repr(change.values)));
                             // The change is recorded before the outcome is chosen, so a failed
                             // delivery shows up in notified too. Addresses starting with run: are
                             // reached, run:9 throws, and others such as probe:1 return false,
                             // after which the saver stops telling them.
                             return address == "run:9" ? throw std::runtime_error("broken")
                                                       : address.starts_with("run:");
                           },
                       .check_plugins = [&]() -> awaitable<void> {
                         ++plugin_checks;
                         co_return;
                       }}};
  CommonMethods methods{settings};
};

TEST_F(SettingsSaverTest, ValidateAndStore) {
  // Gives the changed keys or the refusal as text, so that both fit one column.
  const auto save = [&](const std::string& owner, const std::string& values) -> awaitable<std::string> {
    try {
      const auto sent = qv_sdk::text::read_json(values).as<JsonObject>();
      co_return repr(qv_sdk::text::array_of(co_await saver.apply_settings(owner, sent)));
    } catch (const SettingsError& error) {
      co_return error.what();
    }
  };
  const std::string core(CORE);
  const std::string plugin = plugin_address("plugin-1");
  const std::string folder = home.path() / "new";
  // The last column is the whole setting table after the row, and rows carry over. A refused port
  // of 0 keeps the valid max_runs from being stored. Then 3 is stored, 3.0 changes nothing, and 2,
  // the default, removes the row. The downloads folder with a trailing slash is reported as
  // changed but leaves no row, because it names the default. A new folder is accepted only when
  // its parent exists.
  const std::tuple<std::string, std::string, std::string, std::string> cases[] = {
      {core, R"({"max_runs": 3, "port": 0})", "port: must be at least 1, got 0", ""},
      {core, R"({"max_runs": 3, "x": 1})", "core has no setting named 'x'", ""},
      {core, R"({"max_runs": 3, "port": 8765, "downloads_dir": ")" + home.path().string() + R"(/downloads/"})",
       "['downloads_dir', 'max_runs']", "'max_runs' '3'\n"},
      {core, R"({"max_runs": 3.0})", "[]", "'max_runs' '3'\n"},
      {core, R"({"max_runs": 2})", "['max_runs']", ""},
      {core, R"({"downloads_dir": ")" + folder + R"(/in"})",
       "downloads_dir: the folder holding " + folder + "/in is not there", ""},
      {core, R"({"downloads_dir": ")" + folder + R"(\u0000x"})",
       "downloads_dir: a folder has to be a full path, got '" + folder + R"(\x00x')", ""},
      {core, R"({"downloads_dir": ")" + folder + R"("})", "['downloads_dir']",
       "'downloads_dir' '\"" + folder + "\"'\n"},
      {"plugin:none", "{}", "[]", "'downloads_dir' '\"" + folder + "\"'\n"},
      {"plugin:none", R"({"key": 1})", "plugin:none has no setting named 'key'",
       "'downloads_dir' '\"" + folder + "\"'\n"},
  };
  run([&]() -> awaitable<void> {
    for (const auto& [owner, values, expected, rows] : cases) {
      EXPECT_EQ(co_await save(owner, values), expected) << values;
      EXPECT_EQ(table(core_db, "SELECT key, value FROM setting"), rows) << values;
    }
    EXPECT_TRUE(fs::is_directory(folder));

    // Unchanged values aren't checked again.
    core_db.execute(
        R"(INSERT INTO setting VALUES ('core', 'ffmpeg_path', '"/moved"'), ('core', 'language', '"gone"'))");
    EXPECT_EQ(co_await save(core, R"({"ffmpeg_path": "/moved", "language": "gone", "max_runs": 3})"), "['max_runs']");
    EXPECT_THAT(co_await save(core, R"({"ffmpeg_path": "/moved", "language": "other"})"),
                testing::StartsWith("language: must be one of "));
    EXPECT_EQ(plugin_checks, 0);
    EXPECT_EQ(co_await save(plugin, R"({"key": "S3CRET", "speed": 2})"), "['key', 'speed']");
    EXPECT_EQ(plugin_checks, 1);
    // The secret must not be readable in the stored row, though the store gives it back in the
    // clear below.
    EXPECT_EQ(core_db.value<bool>("SELECT value LIKE '%S3CRET%' FROM setting WHERE key = 'key'"), false);
    // The result follows the order of the request and leaves out the unknown key.
    EXPECT_EQ(repr(settings.store().get(plugin, std::vector<std::string>{"speed", "none", "key"})),
              "{'speed': 2, 'key': 'S3CRET'}");
    co_await saver.reset(plugin, "key");
    EXPECT_EQ(plugin_checks, 2);
    EXPECT_EQ(repr(settings.store().all_for(plugin).combined()), "{'speed': 2}");
  });
}

TEST_F(SettingsSaverTest, PickedDownloadsFolderIsMadeAgain) {
  const fs::path folder = home.path() / "parent/downloads";
  fs::create_directory(folder.parent_path());
  // Shares the stored settings but not what the first saver remembers, as after a restart.
  SettingsSaver after_restart(settings, pool(), disks, [] { return DownloadsRoot{}; }, {});
  run([&]() -> awaitable<void> {
    // The removal returns true only if the folder was there, and it also clears the way for the
    // next call.
    const auto makes_folder = [&](SettingsSaver& by) -> awaitable<bool> {
      co_await by.apply_settings("core", {{DOWNLOADS_DIR, folder.string()}});
      co_return fs::remove(folder);
    };
    EXPECT_TRUE(co_await makes_folder(saver));
    // The value is the same as before, so even an unchanged folder is made again.
    EXPECT_TRUE(co_await makes_folder(saver));
    EXPECT_FALSE(co_await makes_folder(after_restart)) << "a disk may be missing in the empty parent";
    // A parent that holds something is taken as present, so the folder is made there.
    home.write("parent/film", "");
    EXPECT_TRUE(co_await makes_folder(after_restart));
    fs::remove_all(folder.parent_path());
    EXPECT_FALSE(co_await makes_folder(saver));
  });
}

TEST_F(SettingsSaverTest, NotifyWorkers) {
  run([&]() -> awaitable<void> {
    // Reading a setting signs the address up for its changes. run:2 read the settings of another
    // owner and isn't told, and nobody read max_downloads, so it appears in no message.
    settings.read_for("probe:1", {"max_runs"});
    settings.read_for("run:1", {"max_runs", "language"}, "core");
    settings.read_for("run:2", {"max_runs"}, "plugin:other");
    settings.read_for("run:9", {"max_runs"});
    settings.read_for("run:90", {"port", "max_runs", "journal_limit"});
    const auto save = [&](std::int64_t runs) -> awaitable<std::vector<std::string>> {
      notified.clear();
      co_await saver.apply_settings("core", {{"port", 1000 + runs}, {"max_runs", runs}, {"max_downloads", runs}});
      co_return notified;
    };
    // The failure of run:9 doesn't keep run:90 from being told. Each message holds just the
    // changed settings its worker has read, so journal_limit is absent.
    EXPECT_THAT(co_await save(3),
                ElementsAre("probe:1 core {'max_runs': 3}", "run:1 core {'max_runs': 3}", "run:9 core {'max_runs': 3}",
                            "run:90 core {'max_runs': 3, 'port': 1003}"));
    EXPECT_THAT(logged.take(), testing::HasSubstr("run:9 could not be told that settings have changed"));
    // probe:1 is dropped after its false, whereas run:9 is tried again after its exception.
    EXPECT_THAT(co_await save(4), ElementsAre("run:1 core {'max_runs': 4}", "run:9 core {'max_runs': 4}",
                                              "run:90 core {'max_runs': 4, 'port': 1004}"));
  });
}

TEST_F(SettingsSaverTest, RequestsOfWorkers) {
  run([&]() -> awaitable<void> {
    // The third column is the owner the core knows the caller by. A put ignores the owner in its
    // parameters, so a plugin naming "core" still writes its own settings and is refused max_runs.
    // A get skips unknown keys and reads from the core when the owner isn't text.
    const std::tuple<std::string, std::string, std::string, std::string> cases[] = {
        {"settings.get", "{}", "", "{}"},
        {"settings.get", R"({"keys": ["max_runs", "x"], "owner": 5})", "", "{'max_runs': 2}"},
        {"settings.get", R"({"keys": "max_runs"})", "", "settings.get needs a list of keys"},
        {"settings.put", R"({"values": {"speed": 1}})", "", "settings.put is only for a caller the core can name"},
        {"settings.put", R"({"values": []})", "plugin:plugin-1", "settings.put needs an object of values"},
        {"settings.put", R"({"values": {"speed": 3, "key": "k"}, "owner": "core"})", "plugin:plugin-1",
         "['key', 'speed']"},
        {"settings.put", R"({"values": {"max_runs": 3}, "owner": "core"})", "plugin:plugin-1",
         "plugin:plugin-1 has no setting named 'max_runs'"},
        {"catalog.install", R"({"entry": "e"})", "plugin:a", "catalog.install has nowhere to go on this core"},
        {"items.cancel", "{}", "plugin:a", "not found: items.cancel"},
    };
    for (const auto& [method, params, owner, expected] : cases) {
      EXPECT_EQ(co_await call_method(method, qv_sdk::text::read_json(params).as<JsonObject>(), owner), expected)
          << params;
      // A method counts as handled even when its call is refused, as catalog.install is before an
      // installer is set.
      EXPECT_EQ(CommonMethods::handles(method), !expected.starts_with("not found")) << method;
    }
    methods.installs_through([](std::string plugin_id, std::string entry) -> awaitable<void> {
      throw std::runtime_error(plugin_id + " may not have " + entry);
      // Not reached, but it makes the lambda a coroutine, so the exception comes out when the
      // result is awaited.
      co_return;
    });
    // An empty entry is refused before the installer is called, or its own message would appear
    // here.
    EXPECT_EQ(co_await call_method("catalog.install", {{"entry", ""}}), "catalog.install needs an entry");
    EXPECT_EQ(co_await call_method("catalog.install", {{"entry", "e"}}), "plugin-1 may not have e");
  });
}

TEST_F(SettingsSaverTest, ReadAndWrittenByPlugin) {
  TestPlugins plugins;
  // The list in the offer's id carries the results out of the worker. The last write pairs a valid
  // speed with a wrong key, and own() runs after it to show that the speed stayed at 2.
  const auto plugin = plugins.with_methods(R"(
  def searches(self, ctx):
    own = lambda: ctx.app_settings("plugin-1", ["key", "speed"])
    before = own()
    changed = ctx.remember_app_settings({"key": "S3CRET", "speed": 2})
    try: ctx.remember_app_settings({"speed": 3, "key": 5})
    except RpcError as refusal: return Searches(offers=[SearchOffer(id=[before, changed, own(), str(refusal)], home="h")]))");
  run([&]() -> awaitable<void> {
    // Answers the worker's requests with the fixture's methods. The owner comes from the plugin's
    // id here, not from what the worker sends.
    WorkerHarness harness(plugin, {.rpc_handler = [&](std::string method, JsonObject params) {
                            return methods.dispatch(std::move(method), std::move(params), "probe:1",
                                                    plugin_address(plugin->id));
                          }});
    // Before the first write the key is absent and the speed is its default of 1. The refusal
    // hides the rejected secret.
    EXPECT_EQ(repr((co_await harness.within(harness.searches()))["searches"].as<JsonArray>().at(0)["id"]),
              "[{'speed': 1}, ['key', 'speed'], {'key': 'S3CRET', 'speed': 2}, 'settings.put: key: expected text, got "
              "***']");
  });
}

}  // namespace
}  // namespace qv_core::settings
