#include "qv_core/destination_disk.hpp"

#include <gmock/gmock.h>

#include "qv_core/storage/core_db.hpp"
#include "tests/temporary_folder.hpp"

namespace qv_core {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

TEST(MountRepository, DeletedProjectsAndOtherMachines) {
  const TemporaryFolder home;
  storage::Database core_db = storage::open_core_db(home.path());
  core_db.execute("INSERT INTO setting (owner, key, value) VALUES ('mounts', 'old', '/nas')");  // by an older version
  MountRepository mounts(core_db);
  mounts.note("new", "/stick");
  mounts.note("home", "");
  EXPECT_EQ(mounts.known_mounts("old").own, "/nas");
  EXPECT_EQ(mounts.known_mounts("new").own, "/stick");
  mounts.keep_after_deletion("new");
  mounts.keep_after_deletion("home");
  mounts.note("old", "");
  const KnownMounts left = mounts.known_mounts("new");
  EXPECT_EQ(left.own, "");
  EXPECT_THAT(left.all, ElementsAre("/stick"));

  core_db.execute("UPDATE setting SET owner = 'mounts on another machine'");
  EXPECT_THAT(MountRepository(core_db).known_mounts("old").all, IsEmpty());
}

}  // namespace
}  // namespace qv_core
