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
  MountRepository notes(core_db);
  notes.note("new", "/stick");
  notes.note("home", "");
  EXPECT_EQ(notes.known_for("old").own, "/nas");
  EXPECT_EQ(notes.known_for("new").own, "/stick");
  notes.outlive("new");
  notes.outlive("home");
  notes.note("old", "");
  const KnownMounts left = notes.known_for("new");
  EXPECT_EQ(left.own, "");
  EXPECT_THAT(left.all, ElementsAre("/stick"));

  core_db.execute("UPDATE setting SET owner = 'mounts on another machine'");
  EXPECT_THAT(MountRepository(core_db).known_for("old").all, IsEmpty());
}

}  // namespace
}  // namespace qv_core
