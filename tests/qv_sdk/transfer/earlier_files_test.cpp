#include "qv_sdk/transfer/earlier_files.hpp"

#include <gmock/gmock.h>

#include "qv_sdk/loop/event_loop.hpp"
#include "qv_sdk/transfer/contents.hpp"
#include "tests/temporary_folder.hpp"

namespace qv_sdk::transfer {
namespace {

/// A site may have a thousand pictures with one title and one size. Each of them is compared with a few, not with all.
TEST(EarlierFiles, CompareByBeginning) {
  const TemporaryFolder folder;
  for (const auto& [name, bytes] : {std::pair("x.jpg", "abc"),
                                    {"x (2).jpg", "abd"},
                                    {"x (4).jpg", "abc"},
                                    {"x (5).jpg", "abcd"},
                                    {"y (2).jpg", "abc"}}) {
    folder.write(name, bytes);
  }
  loop::EventLoop loop;
  EarlierFiles files(folder.path(), {}, loop.pool());
  files.begin();
  std::vector<std::string> found;
  std::vector<std::string> left;
  loop.run([](auto& all, auto& at_first, auto& then) -> awaitable<void> {
    at_first = co_await all.find_similar("x.jpg", 3, hash_of_beginning("abc"));
    all.mark_found("x.jpg");
    then = co_await all.find_similar("x.jpg", 3, hash_of_beginning("abc"));
  }(files, found, left));
  EXPECT_THAT(found, testing::ElementsAre("x.jpg", "x (4).jpg"));
  EXPECT_THAT(left, testing::ElementsAre("x (4).jpg"));
}

}  // namespace
}  // namespace qv_sdk::transfer
