#include "qv_core/storage/reserved_space.hpp"

#include <gtest/gtest.h>

#include "qv_core/storage/connection.hpp"
#include "tests/temporary_folder.hpp"

namespace {

namespace fs = std::filesystem;
using namespace qv_core::storage;

TEST(ReservedSpace, ClaimForDatabase) {
  const TemporaryFolder home;
  const fs::path reserved_file = home.path() / "spare-room";
  const fs::path file = home.path() / "test.db";
  Database db = open_database(file);
  const ReservedSpace space(home.path());
  space.reserve();
  space.claim(file, 4096);
  EXPECT_TRUE(fs::exists(reserved_file));
  EXPECT_THROW(space.claim(file, std::int64_t{1} << 60), fs::filesystem_error);  // no disk has that much
  EXPECT_TRUE(fs::exists(reserved_file));                                        // for the next, smaller claim

  db.execute("CREATE TABLE t (n)");  // into the log, which has more room than its size shows
  db.close();
  EXPECT_EQ(open_database(file).value<std::int64_t>("SELECT COUNT(*) FROM t"), 0);
}

}  // namespace
