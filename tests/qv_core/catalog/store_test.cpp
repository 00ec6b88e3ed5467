#include "qv_core/catalog/store.hpp"

#include <gmock/gmock.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>

#include "qv_core/support/folders.hpp"
#include "qv_sdk/support/files.hpp"
#include "qv_sdk/text/json_reader.hpp"
#include "tests/qv_sdk/logged.hpp"
#include "tests/temporary_folder.hpp"

namespace {

std::atomic can_exchange = true;

}  // namespace

/// Replaces the system's function, for the whole program. Some disks can't exchange two names.
extern "C" [[gnu::visibility("default")]] int renameat2(int from_folder, const char* from, int to_folder,
                                                        const char* to, unsigned flags) noexcept {
  constexpr unsigned EXCHANGE = 1 << 1;
  if (flags == EXCHANGE && !can_exchange) {
    errno = EINVAL;
    return -1;
  }
  return static_cast<int>(syscall(SYS_renameat2, from_folder, from, to_folder, to, flags));
}

namespace qv_core::catalog {
namespace {

namespace fs = std::filesystem;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Pair;

Entry entry(std::int64_t version) {
  return {.plugin = "my-site", .entry = "17", .version = version, .level = "ours", .required = "1.0.0", .id = "recipe"};
}

class CatalogStoreTest : public testing::Test {
 protected:
  void TearDown() override { can_exchange = true; }

  void install(std::int64_t version) const {
    const fs::path folder = store.staging("17");
    qv_sdk::replace_file(folder / "recipe.json", std::to_string(version));
    store.put(entry(version), folder);
    store.remove_staging(folder);
  }

  /// Returns the names of everything in the folder.
  std::string entry_names(const fs::path& folder) const {
    std::string names;
    for (const fs::path& each : entries_of(root / folder)) {
      names += each.filename().string() + ' ';
    }
    return names;
  }

  const TemporaryFolder home;
  const fs::path root = home.path() / "catalog";
  const CatalogStore store{root};
  LogCapture logged;
};

TEST_F(CatalogStoreTest, InstallAndReplaceRecipe) {
  EXPECT_EQ(store.installed_version({"my-site", "17"}), std::nullopt);
  for (const bool is_supported : {true, false}) {
    can_exchange = is_supported;
    for (const int version : {1, 2}) {
      install(version);
      EXPECT_EQ(store.installed_version({"my-site", "17"}), version);
      EXPECT_EQ(qv_sdk::read_file(root / "my-site/17/recipe.json"), std::to_string(version));
      EXPECT_EQ(entry_names("my-site/17"), "entry.json recipe.json ");
      EXPECT_EQ(entry_names(".staging"), "");
    }
  }
  EXPECT_EQ(qv_sdk::read_file(root / "my-site/17/entry.json"), R"({
  "entry": "17",
  "id": "recipe",
  "version": 2,
  "level": "ours",
  "author": null,
  "requires": "1.0.0"
})");
}

TEST_F(CatalogStoreTest, RecoveryAfterKill) {
  install(1);
  fs::rename(root / "my-site/17", root / ".staging/old-my-site-17-0123abcd");
  home.write("catalog/.staging/new-17-0123abcd/recipe.json", "2");
  home.write("catalog/my-site/doors.json.99.part", "{");
  store.settle();
  EXPECT_EQ(qv_sdk::read_file(root / "my-site/17/recipe.json"), "1");

  install(2);
  home.write("catalog/.staging/old-my-site-17-0123abcd/recipe.json", "1");
  store.settle();
  EXPECT_EQ(qv_sdk::read_file(root / "my-site/17/recipe.json"), "2");
  EXPECT_EQ(entry_names("my-site"), "17 ");
  EXPECT_EQ(entry_names(""), "my-site ");

  store.remove({"my-site", "17"});
  store.settle();
  EXPECT_EQ(entry_names("my-site"), "");
  EXPECT_THROW(store.remove({"my-site", "17"}), fs::filesystem_error);
}

TEST_F(CatalogStoreTest, EntriesForEachPlugin) {
  home.write("catalog/dropped/doors.json", "{}");
  Index index{.number = 3, .published = "", .entries = {entry(1), entry(2)}};
  index.entries[0].door = {{"entry", "17"}, {"size", qv_sdk::text::BigInteger{"12345678901234567890"}}};
  index.entries[1].door = {{"name", "\xed\xa0\x80"}, {"ratio", 1.0}};
  store.accept("envelope", index, "\"tag\"", "2026-03-01T08:30:00Z");
  EXPECT_EQ(qv_sdk::read_file(root / "my-site/doors.json"), R"({
  "entries": [
    {
      "entry": "17",
      "size": 12345678901234567890
    },
    {
      "name": "\ud800",
      "ratio": 1.0
    }
  ]
})");
  EXPECT_EQ(qv_sdk::read_file(root / "dropped/doors.json"), "{\n  \"entries\": []\n}");
  EXPECT_EQ(store.accepted(), "envelope");
  EXPECT_EQ(store.state().number, 3);
  EXPECT_EQ(store.state().etag, "\"tag\"");
}

TEST_F(CatalogStoreTest, UnreadableFiles) {
  EXPECT_EQ(store.accepted(), std::nullopt);
  EXPECT_EQ(store.state().number, 0);
  EXPECT_EQ(logged.take(), "");
  home.write("catalog/state.json", R"({"number": true, "etag": 5, "checked_at": "now"})");
  EXPECT_EQ(store.state().number, 0);
  EXPECT_EQ(store.state().etag, std::nullopt);
  EXPECT_EQ(store.state().checked_at, "now");
  home.write("catalog/state.json", "");
  EXPECT_EQ(store.state().checked_at, std::nullopt);
  EXPECT_THAT(logged.take(), HasSubstr("/state.json does not read: "));

  home.write("catalog/site/1/entry.json", R"({"version": 1})");
  home.write("catalog/site/2/recipe.json", "{}");
  home.write("catalog/site/.hidden/entry.json", R"({"version": 1, "requires": "1.0.0"})");
  EXPECT_EQ(store.installed_version({"site", "1"}), std::nullopt);
  EXPECT_EQ(store.installed_version({"site", "2"}), std::nullopt);
  EXPECT_THAT(store.folders(), ElementsAre(Pair("site", "1"), Pair("site", "2")));
}

}  // namespace
}  // namespace qv_core::catalog
