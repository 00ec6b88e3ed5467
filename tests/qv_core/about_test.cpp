#include "qv_core/about.hpp"

#include <gtest/gtest.h>

#include "qv_core/storage/core_db.hpp"
#include "tests/refusal.hpp"
#include "tests/temporary_folder.hpp"

namespace qv_core {
namespace {

TEST(About, DisplayVersion) {
  EXPECT_EQ(display_version("6.1.2"), "6.1.2");
  EXPECT_EQ(display_version("7.0.0-rc.2+build.5"), "7.0 rc 2");
  EXPECT_EQ(refusal<std::invalid_argument>([] { display_version("6.0"); }), "not a version this can spell: '6.0'");
}

TEST(About, TotalDownloads) {
  const TemporaryFolder folder;
  storage::Database db = storage::open_core_db(folder.path());
  Lifetime lifetime(db);
  lifetime.add(3, 0);
  lifetime.add(1, 5'000'000'000);
  EXPECT_EQ(refusal<std::invalid_argument>([&] { lifetime.add(-1, 5); }),
            "a run cannot have fetched a negative amount: files=-1, downloaded=5");
  EXPECT_EQ(repr(about(lifetime.read())["downloaded"]), "{'files': 4, 'bytes': 5000000000}");
}

}  // namespace
}  // namespace qv_core
