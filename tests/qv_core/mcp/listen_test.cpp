/*
 * Checks that the listen file yields its port and pid, and that withdraw leaves a file it cannot
 * read in place.
 */
#include "qv_core/mcp/listen.hpp"

#include <gtest/gtest.h>

#include "tests/temporary_folder.hpp"

namespace qv_core::mcp::listen {
namespace {

TEST(ListenFile, ValidAndInvalidContent) {
  const TemporaryFolder folder;
  EXPECT_THROW(read(folder.path()), NotListening);
  for (const char* broken :
       {"", "[]", R"({"port": 1})", R"({"port": "x", "pid": 1})", R"({"port": 1e300, "pid": 1})"}) {
    folder.write(LISTEN_FILE, broken);
    EXPECT_THROW(read(folder.path()), NotListening) << broken;
    withdraw(folder.path());
    EXPECT_TRUE(exists(listen_path(folder.path())));
  }
  // Digits in a string pass as a port, and a fractional pid is cut, 7.9 to 7.
  folder.write(LISTEN_FILE, R"({"port": "8765", "pid": 7.9})");
  EXPECT_EQ(read(folder.path()).port, 8765);
  EXPECT_EQ(read(folder.path()).pid, 7);
}

}  // namespace
}  // namespace qv_core::mcp::listen
