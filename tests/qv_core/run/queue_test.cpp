/*
 * Checks the queue of waiting projects: its order, the positions it reports and the file that lets
 * it survive a restart. Changes are made in memory and reach the file by way of the event loop, so
 * a test has to run close() before it reads the file or the log. A damaged file or a failed save
 * is logged and does not throw.
 */
#include "qv_core/run/queue.hpp"

#include <gmock/gmock.h>

#include "qv_sdk/loop/event_loop.hpp"
#include "qv_sdk/support/files.hpp"
#include "tests/qv_sdk/logged.hpp"
#include "tests/temporary_folder.hpp"

namespace {

using namespace qv_core::run;
using qv_sdk::read_file;

class RunQueueTest : public testing::Test {
 protected:
  std::string order() const {
    std::string ids;
    for (const QueueEntry& entry : queue.entries()) {
      ids += entry.project_id;
    }
    return ids;
  }

  const TemporaryFolder home;
  // The folder "new" doesn't exist yet, so saving has to create it.
  const std::filesystem::path file = home.path() / "new/queue.json";
  qv_sdk::loop::EventLoop loop;
  RunQueue queue{file, loop.executor(), loop.pool()};
  LogCapture logged;
};

TEST_F(RunQueueTest, OrderPositionsAndSavedFile) {
  EXPECT_TRUE(queue.add({.project_id = "c", .project_number = 2}));
  EXPECT_TRUE(queue.add({.project_id = "b", .project_number = 3}));
  EXPECT_TRUE(queue.add({.project_id = "a", .project_number = 4}));
  EXPECT_TRUE(queue.add({.project_id = "d", .project_number = 1, .resume = true}));
  // Already queued: refused, and the number 0 doesn't move it to the front.
  EXPECT_FALSE(queue.add({.project_id = "a", .project_number = 0}));
  EXPECT_EQ(order(), "dcba");
  queue.mark_active("a");
  EXPECT_EQ(order(), "adcb");
  EXPECT_EQ(queue.position_of("a", {"a"}), std::nullopt);
  // The order is "adcb". Projects passed as running are not counted, so "d" is 1, "c" 2 and "b" 3.
  EXPECT_EQ(queue.position_of("b", {"a"}), 3);
  EXPECT_EQ(queue.position_of("x", {}), std::nullopt);
  EXPECT_TRUE(queue.remove("b"));
  EXPECT_FALSE(queue.remove("b"));
  loop.run(queue.close());
  EXPECT_EQ(read_file(file), R"({"version": 1, "entries": [{"project_id": "a", "resume": false, "active": true}, )"
                             R"({"project_id": "d", "resume": true, "active": false}, )"
                             R"({"project_id": "c", "resume": false, "active": false}]})");
  const auto saved = read_saved(file);
  ASSERT_EQ(saved.size(), 3);
  EXPECT_TRUE(saved[0].was_active);
  EXPECT_TRUE(saved[1].resume);
}

TEST_F(RunQueueTest, UnreadableAndUnwritableFile) {
  // Of the first list one entry survives, whose id is the number 5. Bad entries are dropped
  // without a word, but a file that can't be used as a whole gives an empty queue and a line in
  // the log.
  const std::pair<std::string, std::string> cases[] = {
      {R"({"version": 1, "entries": [7, {}, {"project_id": ""}, {"project_id": 5, "resume": "yes"}]})", ""},
      {R"({"version": 1, "entr)", "the saved queue could not be read ("},
      {R"({"version": 2, "entries": []})", "the saved queue is version 2, this build knows 1"},
      {"[]", "the saved queue is version None, this build knows 1"},
  };
  // No file is the normal case of a first start, so nothing is logged.
  EXPECT_TRUE(read_saved(file).empty());
  EXPECT_EQ(logged.take(), "");
  for (const auto& [content, line] : cases) {
    const auto entries = read_saved(home.write("saved.json", content));
    EXPECT_EQ(entries.size(), line.empty() ? 1 : 0) << content;
    EXPECT_THAT(logged.take(), testing::StartsWith(line));
  }
  // Now the folder can't be created, and the save fails. The queue in memory must stay as it is.
  home.write("new", "a file where the folder should be");
  EXPECT_TRUE(queue.add({.project_id = "a", .project_number = 1}));
  loop.run(queue.close());
  EXPECT_EQ(order(), "a");
  EXPECT_THAT(logged.take(), testing::StartsWith("the queue could not be saved to " + file.string()));
}

}  // namespace
