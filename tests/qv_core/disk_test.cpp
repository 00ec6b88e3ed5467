#include "qv_core/disk.hpp"

#include <gtest/gtest.h>

#include "tests/temporary_folder.hpp"

namespace {

namespace fs = std::filesystem;
using qv_core::Disk;

TEST(Disk, ProbeLeavesNoFile) {
  const TemporaryFolder home;
  home.write("files/.qv-1", "left by a kill");
  const auto disk = Disk::of(home.path() / "files", "1");
  ASSERT_TRUE(disk);
  EXPECT_FALSE(disk->names.ignore_case);
  EXPECT_EQ(disk->names.dropped_endings, "");
  EXPECT_TRUE(fs::is_empty(home.path() / "files"));
  EXPECT_FALSE(Disk::of(home.path() / "missing", "1"));
}

TEST(Disk, FoldNames) {
  const Disk stick{.names = {.ignore_case = true}, .top = "/media/Stick"};
  const std::pair<fs::path, fs::path> cases[] = {{"/media/Stick/Cats/2026", "/media/Stick/cats/2026"},
                                                 {"/media/Stick", "/media/Stick"},
                                                 {"/media/stick/Cats", "/media/stick/Cats"},
                                                 {"/media", "/media"}};
  for (const auto& [folder, folded] : cases) {
    EXPECT_EQ(stick.fold(folder), folded);
    EXPECT_EQ(Disk().fold(folder), folder);
  }
}

}  // namespace
