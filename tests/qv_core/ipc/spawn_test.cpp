/*
 * Checks how the folder of bundled tools is put at the front of a search path.
 */
#include "qv_core/ipc/spawn.hpp"

#include <gtest/gtest.h>

namespace qv_core::ipc {
namespace {

TEST(SearchPath, BundledToolsComeFirst) {
  const std::pair<std::string_view, std::string_view> cases[] = {
      {"", "/tools"},
      {"/a::/tools:/b:/tools/:/tools", "/tools:/a:/b:/tools/"},
      {":/tools::/a:/tools", ":/tools::/a:/tools"},
  };
  // Empty entries and later copies of the folder go, but "/tools/" counts as different. A path
  // whose first non-empty entry is the folder stays as it is.
  for (const auto& [given, expected] : cases) {
    EXPECT_EQ(with_bundled_tools(given, "/tools"), expected);
  }
  EXPECT_EQ(with_bundled_tools("/a::", std::nullopt), "/a::");
  // A colon would split the folder into two entries, so it can't be added.
  EXPECT_EQ(with_bundled_tools("/a", "/disk:2/tools"), "/a");
}

}  // namespace
}  // namespace qv_core::ipc
