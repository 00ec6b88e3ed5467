#include "qv_core/run/destination.hpp"

#include <gtest/gtest.h>

#include "qv_core/run/status.hpp"
#include "tests/temporary_folder.hpp"

namespace {

using namespace qv_core::run;

qv_core::Project in(const std::filesystem::path& destination) {
  qv_core::Project project;
  project.destination = destination;
  return project;
}

TEST(Destination, IsMadeAgainUnlessItsDiskSeemsToBeAway) {
  const TemporaryFolder home;
  const std::filesystem::path& root = home.path();
  const auto paths =
      qv_core::CorePaths::resolve(root / "install", {.downloads_dir = root / "downloads"}, [](auto) { return ""; });
  home.write("there/file", "");
  EXPECT_FALSE(make_destination(in(root / "there"), "", paths));
  EXPECT_TRUE(make_destination(in(root / "there/new"), "", paths));
  EXPECT_TRUE(make_destination(in(root / "downloads/one"), "", paths));
  EXPECT_TRUE(make_destination(in(root / "install/a/b"), "", paths));
  EXPECT_TRUE(destination_is_stranded(root / "drive/files", "", paths));
  EXPECT_THROW(make_destination(in(root / "drive/files"), "", paths), RunError);
  EXPECT_FALSE(exists(root / "drive"));
}

/// Such a project's files may be on a stick, whose folder the core doesn't know this time.
TEST(Destination, IsNotMadeInTheInstallationForWantOfThePortableRoot) {
  const TemporaryFolder home;
  const auto paths = qv_core::CorePaths::resolve(home.path(), {}, [](auto) { return ""; });
  qv_core::Project project = in(home.path() / "album");
  project.lacks_portable_root = true;
  EXPECT_THROW(make_destination(project, "", paths), RunError);
  create_directory(project.destination);
  EXPECT_FALSE(make_destination(project, "", paths));
}

/// "nas" is a folder in which an earlier run has found a share mounted, and there is none now.
TEST(Destination, IsNotMadeWhereItsShareWouldHideIt) {
  const TemporaryFolder home;
  const std::filesystem::path nas = home.path() / "nas";
  const auto paths =
      qv_core::CorePaths::resolve(home.path() / "install", {.downloads_dir = nas}, [](auto) { return ""; });
  create_directory(nas);
  for (const auto& folder : {nas, nas / "a", nas / "a/b"}) {
    EXPECT_THROW(make_destination(in(folder), nas, paths), RunError) << folder;
  }
  EXPECT_TRUE(is_empty(nas));
  home.write("nas/a/moved here for good", "");
  EXPECT_FALSE(make_destination(in(nas / "a"), nas, paths));
  EXPECT_FALSE(make_destination(in(nas), nas, paths));
}

}  // namespace
