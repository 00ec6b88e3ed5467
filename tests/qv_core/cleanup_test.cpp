#include "qv_core/cleanup.hpp"

#include <gtest/gtest.h>

#include <set>

#include "tests/temporary_folder.hpp"

namespace {

namespace fs = std::filesystem;
using namespace std::string_literals;
using namespace qv_core::cleanup;

/// "ours" is a folder that a project shares with others. "outside" is none of its business.
class Cleanup : public testing::Test {
 protected:
  Cleanup() {
    for (const char* file : {"ours/a/b/c/1", "ours/a/x/2", "ours/a/y/theirs", "ours/3", "outside/theirs"}) {
      home.write(file, "");
    }
    for (const char* folder : {"ours/empty/.hidden", "ours/gone", "ours/folder"}) {
      fs::create_directories(home.path() / folder);
    }
    fs::create_symlink(home.path() / "outside", root / "way out");
    fs::create_symlink(home.path() / "outside/theirs", root / "link");
    fs::create_symlink("nowhere", root / "dangling");
    fs::create_symlink("a/b", root / "shortcut");
    fs::create_symlink("circle", root / "circle");
  }

  std::set<std::string> remaining() const {
    std::set<std::string> names;
    for (const auto& entry : fs::recursive_directory_iterator(home.path())) {
      names.insert(fs::relative(entry.path().parent_path(), home.path()) / entry.path().filename());
    }
    return names;
  }

  const TemporaryFolder home;
  const fs::path root = fs::canonical(home.path()) / "ours";

  const std::vector<std::string> recorded = {"a/b/c/1",
                                             "a/b/c/1",
                                             "a/x/2",
                                             "gone/file",
                                             "link",
                                             "dangling",
                                             std::string(300, 'x'),
                                             "folder",
                                             "",
                                             "way out/theirs",
                                             "../outside/theirs",
                                             "a/../../outside/theirs"};
};

TEST_F(Cleanup, PathsInsideDestination) {
  const std::pair<std::string, std::string> cases[] = {
      {"3", "3"},           {"./a//new/.", "a/new"}, {"link", "link"}, {"shortcut/c/1", "a/b/c/1"},
      {root / "a", "a"},    {"a/../3", "3"},         {"", ""},         {".", ""},
      {"a/..", ""},         {"a/b/../..", ""},       {"..", ""},       {"way out/theirs", ""},
      {"a/../../ours", ""}, {"/etc/passwd", ""},     {"3\0.jpg"s, ""},
  };
  for (const auto& [recorded, expected] : cases) {
    EXPECT_EQ(inside(root, recorded).value_or(""), expected.empty() ? fs::path() : root / expected) << recorded;
  }
}

/// "way out" stands for a link that was put there after the path was checked.
TEST_F(Cleanup, RenameFile) {
  EXPECT_THROW(rename_file(root / "way out/theirs", "ours"), fs::filesystem_error);
  EXPECT_TRUE(fs::exists(home.path() / "outside/theirs"));
  EXPECT_FALSE(rename_file(root / "3", "a"));
  EXPECT_TRUE(rename_file(root / "3", "4"));
  EXPECT_TRUE(fs::exists(root / "4"));
}

TEST_F(Cleanup, RemoveDownloadsAndEmptyFolders) {
  const Removal removal = remove_downloads(root, recorded);
  EXPECT_EQ(removal.files_removed, 4);
  EXPECT_EQ(removal.files_kept, 5);
  EXPECT_EQ(remaining(), (std::set<std::string>{"./ours", "./outside", "ours/3", "ours/a", "ours/a/y",
                                                "ours/a/y/theirs", "ours/circle", "ours/empty", "ours/empty/.hidden",
                                                "ours/folder", "ours/shortcut", "ours/way out", "outside/theirs"}));
}

TEST_F(Cleanup, KeepFilesOfOthers) {
  DownloadRemover remover(root);
  remover.keep(std::vector<std::string>{"shortcut/c/1", "3"});
  remover.remove(std::vector<std::string>{"a/b/c/1", "a/x/2"});
  const Removal removal = remover.finish();
  EXPECT_EQ(removal.files_removed, 1);
  EXPECT_EQ(removal.files_kept, 1);
  EXPECT_TRUE(fs::exists(root / "a/b/c/1"));
  EXPECT_FALSE(fs::exists(root / "a/x"));
}

TEST_F(Cleanup, RemoveDestinationIfEmpty) {
  remove_downloads(root, recorded);
  EXPECT_FALSE(remove_if_empty(root));
  EXPECT_EQ(remaining(),
            (std::set<std::string>{"./ours", "./outside", "ours/3", "ours/a", "ours/a/y", "ours/a/y/theirs",
                                   "ours/circle", "ours/shortcut", "ours/way out", "outside/theirs"}));

  const std::string rest[] = {"3", "a/y/theirs", "circle", "shortcut", "way out"};
  remove_downloads(root, rest);
  EXPECT_TRUE(remove_if_empty(root));
  EXPECT_EQ(remaining(), (std::set<std::string>{"./outside", "outside/theirs"}));
}

}  // namespace
