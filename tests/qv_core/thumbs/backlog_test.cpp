/*
 * Fills a backlog for two projects and checks what pop() returns after a path was replaced, one
 * key removed and a whole project dropped.
 */
#include "qv_core/thumbs/backlog.hpp"

#include <gtest/gtest.h>

namespace {

using qv_core::thumbs::Backlog;
using qv_core::thumbs::ThumbProject;

TEST(ThumbnailBacklog, OrderRemovalAndNewPath) {
  const auto one = std::make_shared<const ThumbProject>("/projects/1", "/downloads/1", "site");
  const auto other = std::make_shared<const ThumbProject>("/projects/2", "/downloads/2", "site");
  Backlog backlog;
  for (const char* key : {"a", "b", "c"}) {
    backlog.add({one, key, std::string(key) + ".png"});
    backlog.add({other, key, std::string(key) + ".png"});
  }
  // The same project and key again changes the path and adds no second entry: after the first
  // pop(), "a" is gone.
  backlog.add({one, "a", "new.png"});
  backlog.remove("/projects/1", "b");
  EXPECT_EQ(backlog.pop().source, "/downloads/1/new.png");
  EXPECT_FALSE(backlog.has("/projects/1", "a"));
  backlog.remove_all("/projects/2");
  EXPECT_EQ(backlog.pop().source, "/downloads/1/c.png");
  EXPECT_TRUE(backlog.empty());
}

}  // namespace
