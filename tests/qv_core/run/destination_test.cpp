#include "qv_core/run/destination.hpp"

#include <gtest/gtest.h>

#include "tests/temporary_folder.hpp"

namespace {

using namespace qv_core;
using run::make_destination;
using run::RunError;
namespace fs = std::filesystem;

/// Everything here lies on the same disk, so that no folder has one mounted.
class MakeDestination : public testing::Test {
 protected:
  /// Returns the i18n key of the refusal, "made" or "there".
  std::string outcome(const DestinationDisk& disk) const {
    try {
      return make_destination(disk, paths) ? "made" : "there";
    } catch (const RunError& refusal) {
      return refusal.key();
    }
  }

  const TemporaryFolder home;
  const fs::path root = home.path();
  const CorePaths paths =
      CorePaths::resolve(root / "install", {.downloads_dir = root / "downloads"}, [](auto) { return ""; });
};

TEST_F(MakeDestination, CreateUnlessDiskIsAway) {
  home.write("there/file", "");
  const std::pair<const char*, const char*> cases[] = {{"there", "there"},
                                                       {"there/new", "made"},
                                                       {"downloads/one", "made"},
                                                       {"install/a/b", "made"},
                                                       {"drive/files", "run.destination_unreachable"}};
  for (const auto& [folder, expected] : cases) {
    EXPECT_EQ(outcome({root / folder, {}, false}), expected) << folder;
  }
  EXPECT_FALSE(exists(root / "drive"));
}

/// Such a project's files may be on a stick, whose folder the core doesn't know this time.
TEST_F(MakeDestination, MissingPortableRoot) {
  const DestinationDisk album(root / "album", {}, true);
  EXPECT_EQ(outcome(album), "run.portable_root_missing");
  create_directory(album.destination());
  EXPECT_EQ(outcome(album), "there");
}

/// "nas" is a folder in which a share was mounted, and "films" a link to it.
TEST_F(MakeDestination, UnmountedShare) {
  const fs::path nas = root / "nas";
  const KnownMounts own{.own = nas, .all = {nas}};
  const KnownMounts others{.own = "", .all = {root / "stick", nas}};
  create_directory(nas);
  create_directory_symlink(nas, root / "films");
  for (const char* const folder : {"nas", "nas/a", "nas/a/b", "films/a"}) {
    for (const KnownMounts& known : {own, others}) {
      EXPECT_EQ(outcome({root / folder, known, false}), "run.disk_away") << folder;
    }
  }
  EXPECT_TRUE(is_empty(nas));
  EXPECT_EQ(outcome({root / "nas2", own, false}), "made");

  home.write("nas/a/moved here for good", "");
  for (const char* const folder : {"nas", "nas/a", "films/a"}) {
    EXPECT_EQ(outcome({root / folder, own, false}), "there") << folder;
  }
  EXPECT_EQ(outcome({root / "nas/b", own, false}), "run.disk_away");
  EXPECT_EQ(outcome({root / "nas/b", others, false}), "made") << "the share may be gone for good";
}

/// As a desktop does with that of a stick.
TEST_F(MakeDestination, MissingMountPoint) {
  const fs::path stick = root / "stick";
  EXPECT_EQ(outcome({stick, {.own = stick, .all = {stick}}, false}), "run.disk_away");
}

}  // namespace
