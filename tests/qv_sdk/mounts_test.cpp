/*
 * Checks how a path is followed through symbolic links to a place on another disk. The test builds
 * links in a temporary folder and compares each answer with the place beyond the mount, or with no
 * value for a path that stays on its disk, is missing or runs in a circle.
 */
#include <gtest/gtest.h>

#include "qv_sdk/platform/disks.hpp"
#include "tests/temporary_folder.hpp"

namespace {

namespace fs = std::filesystem;
using qv_sdk::platform::Mounts;

/// "/proc" stands for the other disk, since it is mounted everywhere.
TEST(Mounts, PathToAnotherDisk) {
  const TemporaryFolder home;
  const fs::path here = fs::canonical(home.path());
  home.write("album/photo", "");
  fs::create_symlink("album", here / "same");
  fs::create_symlink("/proc", here / "other");
  // The target is relative to the real `album`, even when reached as same/chain: ../other/self
  // leads to /proc/self. That is itself a link, but the expected answer keeps it as written.
  fs::create_symlink("../other/self", here / "album/chain");
  fs::create_symlink("circle", here / "circle");
  const std::pair<fs::path, std::optional<fs::path>> cases[] = {
      {here / "album/photo", std::nullopt},
      {here / "same/photo", std::nullopt},
      {here / "missing/photo", std::nullopt},
      {here / "circle/photo", std::nullopt},
      {here / "other/1/x", "/proc/1/x"},
      {here / "same/chain/x", "/proc/self/x"},
      {here / "album/../other", "/proc"},
      {"/tmp/../proc/1", "/proc/1"},
      {"/./proc/1", "/proc/1"},
  };
  const Mounts mounts;
  for (const auto& [path, elsewhere] : cases) {
    EXPECT_EQ(mounts.path_on_other_disk(path), elsewhere) << path;
  }
  EXPECT_EQ(mounts.find_mount("/proc/1/x").folder, "/proc");
}

}  // namespace
