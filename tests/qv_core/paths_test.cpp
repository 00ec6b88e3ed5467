#include "qv_core/paths.hpp"

#include <gtest/gtest.h>

#include <map>

#include "qv_core/support/path_text.hpp"
#include "tests/temporary_folder.hpp"

namespace qv_core {
namespace {

namespace fs = std::filesystem;
using qv_sdk::text::Json;

class Paths : public testing::Test {
 protected:
  void SetUp() override {
    setenv("HOME", home.c_str(), 1);
    setenv("XDG_CONFIG_HOME", "", 1);
  }
  void TearDown() override { setenv("HOME", real_home.c_str(), 1); }

  static CorePaths resolve(const ChosenFolders& chosen, std::map<std::string, std::string> environment) {
    return CorePaths::resolve("~/install", chosen, [&](const char* name) { return environment[name]; });
  }

  const TemporaryFolder folder;
  const fs::path home = folder.path();
  const std::string real_home = platform::environment_value("HOME");
};

TEST_F(Paths, ArgumentsEnvironmentAndDefaults) {
  const CorePaths paths = resolve({.projects_dir = "~/mine/../chosen"},
                                  {{"QV_PROJECTS_DIR", "/named"}, {"QV_PLUGINS_DIR", "~/app/plugins"}});
  EXPECT_EQ(paths.project_dir("p1"), home / "chosen/p1");
  EXPECT_EQ(paths.catalog_snapshot(), home / "app/catalog-snapshot");
  EXPECT_EQ(paths.downloads_dir, home / "Downloads/Quivane");
  EXPECT_TRUE(fs::is_empty(home));

  EXPECT_EQ(paths.home_dir("video"), home / "install/plugin-data/video");
  EXPECT_TRUE(fs::is_directory(paths.home_dir("video")));
}

TEST_F(Paths, DownloadsFolderSetting) {
  const CorePaths installed = resolve({}, {});
  const CorePaths portable = resolve({}, {{"QV_PORTABLE_ROOT", "~/stick"}});
  const CorePaths mounted = resolve({.portable_root = "~/stick"}, {{"QV_DOWNLOADS_DIR", "~/volume"}});
  const std::tuple<CorePaths, Json, std::string, std::optional<ReadOnlyReason>> cases[] = {
      {installed, " ~/a//b/../Media/ ", "a/Media", std::nullopt},
      {installed, "media/in", "Downloads/Quivane", std::nullopt},
      {installed, "  ", "Downloads/Quivane", std::nullopt},
      {installed, 5, "Downloads/Quivane", std::nullopt},
      {portable, "/picked", "stick/downloads", ReadOnlyReason::PORTABLE},
      {mounted, "/picked", "volume", ReadOnlyReason::ENVIRONMENT},
  };
  for (const auto& [paths, setting, in_force, read_only] : cases) {
    EXPECT_EQ(downloads_root(paths, setting).in_force.string(), home / in_force) << repr(setting);
    EXPECT_EQ(downloads_root(paths, setting).read_only, read_only) << repr(setting);
  }
}

TEST_F(Paths, SystemDownloadsFolder) {
  const std::pair<std::string, fs::path> cases[] = {
      {"#XDG_DOWNLOAD_DIR=/old\r\nXDG_DOWNLOAD_DIR=\"$HOME/Загрузки\"\nXDG_DOWNLOAD_DIR=/later", home / "Загрузки"},
      {" XDG_DOWNLOAD_DIR = '/data/a=b' ", "/data/a=b"},
      {"XDG_DOWNLOAD_DIR=\"\"\nXDG_DOWNLOAD_DIR=/later", home / "Downloads"},
      {"XDG_DOWNLOAD_DIR=\"${HOME}/dl\"", home / "Downloads"},
      {"XDG_DOWNLOAD_DIR=/data\n\xff", home / "Downloads"},
  };
  for (const auto& [file, expected] : cases) {
    folder.write(".config/user-dirs.dirs", file);
    EXPECT_EQ(system_downloads(), expected) << file;
  }
}

TEST_F(Paths, StoredPathsInPortableInstallation) {
  EXPECT_EQ(store_path(home / "stick/data/p1", home / "stick/"), "data/p1");
  EXPECT_EQ(store_path(home / "stick", home / "stick"), ".");
  EXPECT_EQ(store_path(home / "stick2/p1", home / "stick"), home / "stick2/p1");
  EXPECT_EQ(store_path("~/stick/p1", std::nullopt), home / "stick/p1");
  EXPECT_EQ(load_path("data/p1", home / "moved"), home / "moved/data/p1");
  EXPECT_EQ(load_path(".", home / "moved").string(), home / "moved");
  EXPECT_EQ(load_path("/a/../b", home), "/a/../b");
}

TEST(SameFolder, PosixAndWindowsPaths) {
  const std::tuple<std::string, std::string, bool, bool> cases[] = {
      {"/a/b/..", "/a/./", true, true},
      {"/../a", "/a", true, true},
      {"../a", "a", false, false},
      {"/data", "/Data", false, true},
      {R"(C:\Data\)", "c:/data", false, true},
      {R"(C:\..\a)", R"(C:\a)", false, true},
      {"C:a", R"(C:\a)", false, false},
      {R"(\\nas\share\..\a)", "//NAS/share/a", false, true},
      {R"(\\nas\a)", R"(\nas\a)", false, false},
  };
  for (const auto& [one, other, on_posix, on_windows] : cases) {
    EXPECT_EQ(same_folder(one, other, PathGrammar::POSIX), on_posix) << one;
    EXPECT_EQ(same_folder(one, other, PathGrammar::WINDOWS), on_windows) << one;
  }
}

}  // namespace
}  // namespace qv_core
