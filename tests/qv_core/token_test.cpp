/*
 * Checks how ensure_token creates a token, reads one that is already there, and reacts to an empty
 * file or a link in its place.
 */
#include "qv_core/token.hpp"

#include <gtest/gtest.h>

#include "qv_sdk/support/files.hpp"
#include "tests/refusal.hpp"
#include "tests/temporary_folder.hpp"

namespace qv_core {
namespace {

namespace fs = std::filesystem;

TEST(Token, NewForEachInstallation) {
  const TemporaryFolder folder;
  EXPECT_NE(ensure_token(folder.path() / "one/below"), ensure_token(folder.path() / "other"));
}

TEST(Token, FileWrittenByPerson) {
  const TemporaryFolder folder;
  const fs::path file = folder.write("access-token", " mine\n");
  fs::permissions(file, fs::perms(0644));
  // The token is returned without the surrounding blanks, while the file keeps its content and
  // only its permissions are narrowed, from 0644 to 0600.
  EXPECT_EQ(ensure_token(folder.path()), "mine");
  EXPECT_EQ(qv_sdk::read_file(file), " mine\n");
  EXPECT_EQ(fs::status(file).permissions(), fs::perms(0600));

  folder.write(file, " \n");
  EXPECT_EQ(refusal<TokenError>([&] { ensure_token(folder.path()); }), "token file is empty: " + file.string());
}

TEST(Token, ExistingLinkIsNotReplaced) {
  const TemporaryFolder folder;
  fs::create_symlink("elsewhere", token_path(folder.path()));
  EXPECT_THROW(ensure_token(folder.path()), fs::filesystem_error);
  EXPECT_TRUE(fs::is_symlink(token_path(folder.path())));
  // A count of one means that the failed attempt left no other file beside the link.
  EXPECT_EQ(std::distance(fs::directory_iterator(folder.path()), {}), 1);
}

}  // namespace
}  // namespace qv_core
