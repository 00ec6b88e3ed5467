#include "qv_core/engines/store.hpp"

#include <fmt/core.h>
#include <gmock/gmock.h>

#include "qv_core/support/folders.hpp"
#include "qv_sdk/support/files.hpp"
#include "tests/plugin_files.hpp"
#include "tests/qv_sdk/logged.hpp"
#include "tests/refusal.hpp"

namespace qv_core::engines {
namespace {

namespace fs = std::filesystem;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

/// An installation with a plug-in "site" that ships "lib" in some version, and declares that it is to be kept up to
/// date.
class EngineStoreTest : public testing::Test {
 protected:
  Manifests plugins(const std::string& pin, const std::string& more = "") const {
    home.write("plugins/site/libs.txt", pin);
    return {std::make_shared<qv_sdk::Manifest>(qv_sdk::load_manifest(write_plugin(
        home, "plugins/site", R"("engine_updates": [{"package": "Lib", "channel": "stable"})" + more + "]")))};
  }

  /// Returns a copy whose archive exists.
  ActiveCopy copy(const std::string& version, const std::string& folder) const {
    home.write(site / folder / "engine.zip", "");
    return {.version = version, .folder = folder, .sha256 = "", .uploaded_at = "", .installed_at = ""};
  }

  void settle(const Manifests& installed) { store.settle(installed, home.path() / "plugins"); }

  std::vector<std::string> site_entries() const {
    std::vector<std::string> names;
    for (const fs::path& entry : entries_of(site)) {
      names.push_back(entry.filename().string());
    }
    return names;
  }

  const TemporaryFolder home;
  const fs::path site = home.path() / "engines/site";
  std::vector<std::string> changed;
  EngineStore store{home.path() / "engines", [](const auto& work) { work(); },
                    [this](const std::string& plugin_id) { changed.push_back(plugin_id); }};
  LogCapture logged{qv_sdk::LogLevel::INFO};
};

TEST_F(EngineStoreTest, LeasedCopiesKept) {
  const Manifests installed = plugins("lib==1.0");
  const qv_sdk::Manifest& plugin = *installed.front();
  EXPECT_THAT(store.lease(plugin, {}).env(), IsEmpty());

  store.activate("site", "lib", copy("1.1", "aaaa"));
  const Lease first = store.lease(plugin, {});
  const Lease second = store.lease(plugin, {});
  EXPECT_EQ(first.env().at("QV_ENGINE_PATHS"), site / "aaaa/engine.zip");
  store.activate("site", "lib", copy("1.2", "bbbb"));
  const Lease third = store.lease(plugin, {});
  EXPECT_EQ(third.env().at("QV_ENGINE_PATHS"), site / "bbbb/engine.zip");

  first.release();
  first.release();
  settle(installed);
  EXPECT_THAT(site_entries(), ElementsAre("aaaa", "bbbb", "state.json"));
  const fs::path plugin_dir = home.path() / "plugins/site";
  fs::rename(plugin_dir, home.path() / "removed");
  settle({});
  EXPECT_THAT(site_entries(), ElementsAre("aaaa", "bbbb", "state.json"));
  second.release();
  third.release();
  fs::rename(home.path() / "removed", plugin_dir);
  settle(installed);
  EXPECT_THAT(site_entries(), ElementsAre("bbbb", "state.json"));
  settle({});  // as if its manifest couldn't be read
  EXPECT_THAT(site_entries(), ElementsAre("bbbb", "state.json"));
  fs::remove_all(plugin_dir);
  settle({});
  EXPECT_THAT(entries_of(home.path() / "engines"), IsEmpty());
  EXPECT_EQ(logged.take(),
            "Engine lib of site: 1.1 is in use\n"
            "Engine lib of site: 1.2 is in use (was 1.1)\n"
            "Engines of site: the plugin declares none now, its copies go\n");
}

TEST_F(EngineStoreTest, StaleCopiesRetired) {
  ActiveCopy foreign = copy("1.1", "bbbb");
  foreign.magic = "00000000";
  ActiveCopy without_archive = copy("1.1", "cccc");
  fs::remove(site / "cccc/engine.zip");
  const std::tuple<ActiveCopy, std::string, std::string> cases[] = {
      {copy("1.1", "aaaa"), "lib==1.0", ""},
      {copy("1.1", "aaaa"), "other==1.0", "the plugin no longer declares it"},
      {copy("1.1", "aaaa"), "lib==1.1.0", "the shipped engine is 1.1.0"},
      {copy("new", "aaaa"), "lib==1.0", "its version does not read"},
      {foreign, "lib==1.0", "it was packed by another Python"},
      {without_archive, "lib==1.0", "its archive is gone"},
  };
  for (const auto& [active, pin, why] : cases) {
    store.activate("site", "lib", active);
    settle(plugins("lib==1.0.0"));  // so that each case begins with the same state
    store.activate("site", "lib", active);
    logged.take();
    changed.clear();
    settle(plugins(pin));
    EXPECT_EQ(store.read("site").active.size(), why.empty() ? 1 : 0) << why;
    EXPECT_EQ(changed.size(), why.empty() ? 0 : 1) << why;
    EXPECT_THAT(logged.take(), why.empty() ? HasSubstr("") : HasSubstr("is no longer used, " + why + "\n"));
  }
}

TEST_F(EngineStoreTest, RefusalsForgottenAfterPluginUpdate) {
  settle(plugins("lib==1.0"));
  store.reject("site", "lib", "1.1", {"import", "näher"}, {});
  settle(plugins("lib==1.0"));
  EXPECT_EQ(repr(store.read("site").rejected),
            "{'lib': {'1.1': {'kind': 'import', 'reason': 'näher', 'at': '1970-01-01T00:00:00Z', 'other': '', "
            "'beside': {}}}}");
  const Manifests installed = plugins("lib==1.0.0");
  settle(installed);
  EXPECT_EQ(repr(store.read("site").rejected), "{}");

  store.reject("site", "lib", "1.1", {"import", ""}, {});
  qv_sdk::Manifest next = *installed.front();
  next.version = "1.1";
  settle({std::make_shared<qv_sdk::Manifest>(next)});
  EXPECT_EQ(qv_sdk::read_file(site / "state.json"), R"({
  "floor": {
    "lib": "1.0.0"
  },
  "active": {},
  "rejected": {},
  "checked_at": null
})");
}

TEST_F(EngineStoreTest, RefusalEndsWithNewerDependency) {
  const auto refused = [&] { return refused_versions(store.read("site"), "lib"); };
  settle(plugins("lib==1.0\nhelp==1.0", R"(, {"package": "help", "channel": "stable"})"));
  store.activate("site", "help", copy("1.5", "aaaa"));
  store.reject("site", "lib", "1.1", {"deps", "", "help"}, {});
  store.reject("site", "lib", "1.2", {"import", ""}, {});
  store.reject("site", "lib", "1.3", {"deps", "", "never-fresh"}, {});
  store.reject("site", "lib", "1.4", {"wheel", ""}, {});
  EXPECT_THAT(refused(), ElementsAre("1.1", "1.2", "1.3", "1.4"));
  store.activate("site", "help", copy("1.6", "bbbb"));
  EXPECT_THAT(refused(), ElementsAre("1.3", "1.4"));
}

TEST_F(EngineStoreTest, RefusalStaysWithSameDependency) {
  const Manifests installed = plugins("lib==1.0\nhelp==1.0", R"(, {"package": "help", "channel": "stable"})");
  settle(installed);
  store.activate("site", "lib", copy("1.1", "aaaa"));
  store.activate("site", "help", copy("1.1", "bbbb"));
  store.activate("site", "lib", copy("1.2", "cccc"));
  const Lease lease = store.lease(*installed.front(), {});
  EXPECT_EQ(lease.newest(), site / "cccc/engine.zip");
  const auto before = store.revision();
  store.refuse(*installed.front(), lease.newest(), "ImportError");
  EXPECT_NE(store.revision(), before);             // so that nothing is installed that was only tried out beside it
  EXPECT_EQ(store.read("site").active.size(), 0);  // "help" was tried out beside "lib"

  const auto refused = [&] { return refused_versions(store.read("site"), "lib"); };
  EXPECT_THAT(refused(), ElementsAre("1.2"));
  store.activate("site", "help", copy("1.1", "dddd"));
  EXPECT_THAT(refused(), ElementsAre("1.2"));
  store.activate("site", "help", copy("1.2", "eeee"));
  EXPECT_THAT(refused(), IsEmpty());
}

TEST_F(EngineStoreTest, DependentCopiesRetiredTogether) {
  const Manifests installed = plugins("lib==1.0\nhelp==1.0");
  const auto versions = [&] {
    std::string names;
    for (const fs::path& archive : store.archives(*installed.front())) {
      names += archive.parent_path().filename().string() + ' ';
    }
    return names;
  };
  store.activate("site", "help", copy("2.0", "help"));
  EXPECT_THAT(qv_sdk::read_file(site / "state.json"), testing::Not(HasSubstr("beside")));
  store.activate("site", "lib", copy("2.0", "lib"));
  store.activate("site", "more", copy("2.0", "more"));
  EXPECT_EQ(versions(), "help lib more ");
  fs::rename(site / "lib/engine.zip", site / "lib/gone");
  EXPECT_EQ(versions(), "help ");
  fs::rename(site / "lib/gone", site / "lib/engine.zip");
  logged.take();
  store.deactivate("site", "lib", "the index withdrew it");
  EXPECT_EQ(versions(), "help ");
  EXPECT_EQ(logged.take(),
            "Engine lib of site: 2.0 is no longer used, the index withdrew it\n"
            "Engine more of site: 2.0 is no longer used, it was tried out beside lib\n");
}

TEST_F(EngineStoreTest, LeftoversRemovedButNotRunningInstall) {
  const EngineStore::InstallFiles install = store.begin_install("site");
  for (const fs::path& path : {install.wheel, install.request, install.copy / "engine.zip"}) {
    home.write(path, "");
  }
  for (const char* stray : {".download-aaaa.whl", ".request-aaaa.json", ".trash-bbbb-cccc/engine.zip",
                            "state.json.7.part", "bbbb/engine.zip.part", "notes.txt"}) {
    home.write(site / stray, "");
  }
  settle(plugins("lib==1.0"));
  EXPECT_THAT(site_entries(), ElementsAre(install.wheel.filename(), install.request.filename(), install.copy.filename(),
                                          "notes.txt", "state.json"));
}

TEST_F(EngineStoreTest, UnreadableState) {
  const std::string good = R"({"active": {"lib": {"version": "1.1", "folder": "aaaa", "sha256": "", "uploaded_at": "",
                               "installed_at": "", "magic": ""}}, "rejected": {"lib": {"1": 5}, "x": 5}, "more": 1})";
  const std::pair<std::string, std::string> cases[] = {
      {good, "(not refused)"},
      {"", "Expecting value"},
      {"[]", "not an object"},
      {R"({"floor": null})", "floor, active and rejected must be objects"},
      {R"({"checked_at": 5})", "checked_at must be a string"},
      {R"({"active": {"lib": {"version": 1}}})", "not an active copy: {'version': 1}"},
  };
  for (const auto& [content, why] : cases) {
    home.write(site / "state.json", content);
    EXPECT_THAT(refusal<UnreadableState>([&] { store.read("site"); }), HasSubstr(why));
  }
  copy("1.1", "aaaa");
  home.write(site / ".download-aaaa.whl", "");
  const Manifests installed = plugins("lib==1.0");
  settle(installed);
  EXPECT_THAT(site_entries(), ElementsAre(".download-aaaa.whl", "aaaa", "state.json"));
  EXPECT_THAT(store.lease(*installed.front(), {}).env(), IsEmpty());
  EXPECT_THAT(logged.take(), testing::StartsWith("Engines of site are left as they are: "));
}

TEST_F(EngineStoreTest, UnwritableFolder) {
  home.write("engines", "a file where the folder should be");
  settle(plugins("lib==1.0"));
  EXPECT_THAT(logged.take(), testing::StartsWith("Engines of site are left as they are: "));
}

}  // namespace
}  // namespace qv_core::engines
