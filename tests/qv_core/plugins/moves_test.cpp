#include <gmock/gmock.h>

#include <boost/algorithm/string/erase.hpp>
#include <set>

#include "qv_core/plugins/home.hpp"
#include "qv_core/plugins/renamed.hpp"
#include "tests/qv_sdk/logged.hpp"
#include "tests/temporary_folder.hpp"

namespace qv_core::plugins {
namespace {

namespace fs = std::filesystem;
using Files = std::set<std::string>;

class PluginFolderMigration : public testing::Test {
 protected:
  void create_files(const Files& names) const {
    for (const std::string& name : names) {
      home.write(name, "");
    }
  }

  Files files() const {
    Files found;
    for (const auto& entry : fs::recursive_directory_iterator(home.path())) {
      if (!entry.is_symlink() && !entry.is_directory()) {
        found.insert(entry.path().lexically_relative(home.path()));
      }
    }
    return found;
  }

  std::string take_log() { return boost::erase_all_copy(logged.take(), home.path().string() + '/'); }

  const TemporaryFolder home;
  const CorePaths paths = CorePaths::resolve(home.path());
  const std::string crawler = "plugin-data/qv-crawler/";
  LogCapture logged;
};

TEST_F(PluginFolderMigration, StateFoldersRenamed) {
  EXPECT_EQ(move_state_folders(home.path() / "missing"), 0);
  const Files staying = {"both/plugins/yt-dlp/old", "both/plugins/video-downloader/new", "file/plugins/yt-dlp", "note"};
  create_files(staying);
  create_files({"p/plugins/yt-dlp/a", "p/plugins/gallery-dl/b"});

  EXPECT_EQ(move_state_folders(home.path()), 2);
  EXPECT_EQ(take_log(),
            "project both keeps plugin folders under both yt-dlp and video-downloader; both are left as they are\n"
            "moved 2 plugin folder(s) to the ids their plugins took\n");
  Files expected = {"p/plugins/video-downloader/a", "p/plugins/gallery-downloader/b"};
  expected.insert(staying.begin(), staying.end());
  EXPECT_EQ(files(), expected);
}

TEST_F(PluginFolderMigration, EditorFoldersMoved) {
  create_files({"recipes/a", "recipes/b/code", "material/db", crawler + "material/other"});
  EXPECT_EQ(move_editor_folders(paths), 3);
  EXPECT_EQ(files(), (Files{crawler + "recipes/a", crawler + "recipes/b/code", crawler + "material/db",
                            crawler + "material/other"}));
  EXPECT_FALSE(fs::exists(home.path() / "material"));
  EXPECT_EQ(move_editor_folders(paths), 0);
  EXPECT_EQ(take_log(), "moved 3 entr(ies) of the recipe editor's folders into plugin-data\n");
}

TEST_F(PluginFolderMigration, EditorFolderStaysIfNameExists) {
  const Files before = {"material/db", "material/db-wal", "material/link", crawler + "material/db", "recipes"};
  create_files(before);
  fs::create_symlink("unmounted", home.path() / crawler / "material/link");
  EXPECT_EQ(move_editor_folders(paths), 0);
  EXPECT_EQ(files(), before);
  EXPECT_EQ(take_log(),
            "material stays where it is: plugin-data/qv-crawler/material already holds db, link; nothing is "
            "merged or overwritten\n");
}

TEST_F(PluginFolderMigration, EditorFolderMovedBackAfterError) {
  const Files before = {"material/db", "material/db-wal", "material/inner/file", "material/last"};
  create_files(before);
  fs::create_directories(home.path() / crawler);
  // A folder can't be moved into itself. That fails even for root.
  fs::create_symlink("../../material/inner", home.path() / crawler / "material");
  EXPECT_EQ(move_editor_folders(paths), 0);
  EXPECT_EQ(files(), before);
  EXPECT_THAT(take_log(),
              testing::StartsWith("could not move material/inner into plugin-data/qv-crawler/material; trying "
                                  "again at the next start\n"));
}

}  // namespace
}  // namespace qv_core::plugins
