#include "qv_core/engines/index.hpp"

#include <fmt/core.h>
#include <gmock/gmock.h>

#include "qv_core/isotime.hpp"

namespace qv_core::engines {
namespace {

using qv_sdk::EngineChannel;

constexpr const char* PAGE = "http://index.example/simple/some-lib/";

/// Returns an entry of the index. The members in `more` replace the usual ones.
std::string entry(const std::string& name, const std::string& more = "") {
  return fmt::format(R"({{"filename": "{}", "url": "../../files/a.whl", "upload-time": "2026-03-01T10:00:00Z",
                          "hashes": {{"sha256": "AB"}}{}}})",
                     name, more.empty() ? "" : ", " + more);
}

Listing listing(const std::vector<std::string>& entries) {
  std::string files;
  for (const std::string& each : entries) {
    files += (files.empty() ? "" : ", ") + each;
  }
  return read_listing(R"({"files": [)" + files + "]}", "some-lib", PAGE);
}

/// Returns all versions that would be chosen, one after the other, if each were refused.
std::string versions_by_preference(const std::vector<std::string>& entries, Wanted wanted) {
  wanted.now = *parse_iso("2026-03-02T10:00:00Z");
  std::string versions;
  while (const auto file = newest(listing(entries), wanted)) {
    wanted.rejected.push_back(file->version.text());
    versions += (versions.empty() ? "" : " ") + file->version.text();
  }
  return versions;
}

TEST(PackageIndex, WheelsInListing) {
  const Listing found = listing({
      "7",
      entry("some_lib-1.0.tar.gz"),
      entry("other-1.0-py3-none-any.whl"),
      entry("some_lib-one-py3-none-any.whl"),
      entry("some_lib-1.1-py3-none-any.whl", R"("upload-time": null)"),
      entry("some_lib-1.2-py3-none-any.whl", R"("hashes": {"sha256": ""})"),
      entry("Some.Lib-1.3RC1-py2.py3-none-any.whl", R"("size": 5, "yanked": "broken", "requires-python": " ")"),
      entry("some_lib-1.4-cp313-cp313-linux_x86_64.whl", R"("size": 5.0, "yanked": "", "requires-python": ">=3")"),
  });
  ASSERT_EQ(found.files.size(), 2);
  const WheelFile& first = found.files[0];
  EXPECT_EQ(first.url, "http://index.example/files/a.whl");
  EXPECT_EQ(first.sha256, "ab");
  EXPECT_EQ(first.version.text(), "1.3rc1");
  EXPECT_EQ(std::tuple(first.yanked, first.pure, first.size, first.requires_python),
            std::tuple(true, true, 5, std::nullopt));
  const WheelFile& second = found.files[1];
  EXPECT_EQ(std::tuple(second.yanked, second.pure, second.size, second.requires_python),
            std::tuple(false, false, std::nullopt, ">=3"));
  EXPECT_TRUE(offered(found, "ab"));
  EXPECT_FALSE(offered(listing({entry("some_lib-1-py3-none-any.whl", R"("yanked": true)")}), "ab"));
}

TEST(PackageIndex, NewestWheel) {
  const auto wheel = [](const std::string& version, const std::string& more = "") {
    return entry("some_lib-" + version + "-py3-none-any.whl", more);
  };
  const std::vector<std::string> offers = {
      wheel("1.9"),
      wheel("2.0.post1"),
      wheel("2.1", R"("yanked": true)"),
      wheel("2.1"),
      wheel("2.2", R"("upload-time": "2026-03-01T10:00:00.000001Z")"),
      wheel("2.3", R"("requires-python": ">=4")"),
      wheel("2.4", R"("requires-python": ">=3.x")"),
      wheel("2.5.dev1"),
      entry("some_lib-2.6-cp313-cp313-linux_x86_64.whl"),
  };
  EXPECT_EQ(versions_by_preference(offers, {.floor = "2.0"}), "2.1 2.0.post1");
  EXPECT_EQ(versions_by_preference(offers, {.floor = "2.0", .active = "2.0.post1"}), "2.1");
  EXPECT_EQ(versions_by_preference(offers, {.channel = EngineChannel::NIGHTLY, .floor = "2.0", .active = "2.0.post1"}),
            "2.5.dev1 2.1");
  EXPECT_EQ(versions_by_preference(offers, {.floor = "2.0", .rejected = {"new", "2.1.0"}}), "2.0.post1");
  EXPECT_EQ(versions_by_preference(offers, {.floor = "3.0"}), "");
}

}  // namespace
}  // namespace qv_core::engines
