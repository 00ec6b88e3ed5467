#include <gtest/gtest.h>

#include "qv_core/agent/activity.hpp"
#include "qv_core/agent/state.hpp"
#include "qv_core/storage/core_db.hpp"
#include "tests/qv_core/storage/storage.hpp"
#include "tests/qv_sdk/test_clock.hpp"
#include "tests/temporary_folder.hpp"

namespace qv_core::agent {
namespace {

class Agent : public testing::Test {
 protected:
  /// Returns the events since the last call, a line for each.
  std::string take_events() {
    std::string lines;
    while (const auto event = interface.next()) {
      qv_sdk::text::JsonObject payload = event->payload;
      payload.erase("last_call_at");
      lines += repr(payload) + '\n';
    }
    return lines;
  }

  const TemporaryFolder home;
  storage::Database db = storage::open_core_db(home.path());
  Broadcaster events;
  Listener interface = events.join();
  boost::asio::io_context loop;
  TestClock clock{loop};
};

TEST_F(Agent, ActiveStatePublishedOnChange) {
  AgentState state(db, events, loop.get_executor(), clock);
  EXPECT_EQ(repr(state.to_dict()),
            "{'connected': False, 'active': False, 'stopped': False, 'last_client': None, 'last_call_at': None}");
  state.note_call("");
  EXPECT_EQ(take_events(), "{'connected': True, 'active': True, 'stopped': False, 'last_client': None}\n");
  clock.advance(30);
  state.note_call(std::string(250, 'x'));
  state.note_hello();
  clock.advance(59);
  EXPECT_EQ(take_events(), "");
  clock.advance(1);
  const std::string cut(200, 'x');
  EXPECT_EQ(take_events(), "{'connected': True, 'active': False, 'stopped': False, 'last_client': '" + cut + "'}\n");
  state.note_call("");
  EXPECT_EQ(take_events(), "{'connected': True, 'active': True, 'stopped': False, 'last_client': '" + cut + "'}\n");
}

TEST_F(Agent, StoppedStateAfterRestart) {
  AgentState(db, events, loop.get_executor(), clock).stop();
  AgentState state(db, events, loop.get_executor(), clock);
  EXPECT_TRUE(state.stopped());
  EXPECT_FALSE(state.connected());
  state.note_hello();
  state.note_hello();
  state.resume();
  EXPECT_FALSE(state.stopped());
  EXPECT_EQ(take_events(),
            "{'connected': False, 'active': False, 'stopped': True, 'last_client': None}\n"
            "{'connected': True, 'active': False, 'stopped': True, 'last_client': None}\n"
            "{'connected': True, 'active': False, 'stopped': False, 'last_client': None}\n");
}

TEST_F(Agent, ActivityRowsAndNumbers) {
  AgentActivity activity(db, events, 3);
  const ActivityRow whole{.tool = "read",
                          .outcome = Outcome::TIMEOUT,
                          .line_key = "read.line",
                          .line_params = {{"url", "é"}},
                          .plugin = "p",
                          .client = "app",
                          .code = "TIMEOUT",
                          .site = "site.example",
                          .off_site = true,
                          .page = "page",
                          .ask = "ask"};
  EXPECT_EQ(activity.up_to(), 0);
  for (int i = 0; i < 4; ++i) {
    activity.add({.tool = std::string(65, 'x') + "é", .line_key = "k"});
  }
  EXPECT_EQ(activity.add(whole), 5);
  const auto numbers = [&](std::optional<std::int64_t> since, std::int64_t limit) {
    std::string list;
    for (const StoredRow& row : activity.rows_since(since, limit)) {
      list += std::to_string(row.seq) + ' ';
    }
    return list;
  };
  EXPECT_EQ(numbers(std::nullopt, 9), "3 4 5 ");
  EXPECT_EQ(numbers(std::nullopt, 0), "5 ");
  EXPECT_EQ(numbers(3, 1), "4 ");
  EXPECT_EQ(numbers(5, 9), "");
  EXPECT_EQ(activity.rows_since(4).front().row, whole);
  EXPECT_EQ(activity.rows_since(3).front().row.tool, std::string(64, 'x'));

  db.execute("UPDATE agent_activity SET outcome = 'later' WHERE seq = 4");
  EXPECT_EQ(numbers(std::nullopt, 9), "3 5 ");
  EXPECT_EQ(activity.clear(), 3);
  EXPECT_EQ(activity.add(whole), 6);
  EXPECT_TRUE(take_events().ends_with("{'up_to': 5}\n{'up_to': 0, 'cleared': True}\n{'up_to': 6}\n"));
}

}  // namespace
}  // namespace qv_core::agent
