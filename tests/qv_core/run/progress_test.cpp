/*
 * Checks what a run shows of its progress: the finished fraction, the rows, the bytes and the
 * speed. Frames reach it as JSON, as a plug-in sends them, while the ends and landings of files
 * are noted by separate calls, so the two can arrive in either order. The clock is moved by hand,
 * because speed depends on when frames came.
 */
#include "qv_core/run/progress.hpp"

#include <gmock/gmock.h>

#include "qv_sdk/text/json_reader.hpp"
#include "tests/qv_sdk/test_clock.hpp"

namespace {

using namespace qv_core::run;
using namespace qv_sdk::text;

class RunProgress : public testing::Test {
 protected:
  void report(const std::string& frame) { progress.update(read_json(frame).as<JsonObject>()); }
  RunStatus status(Counts counts = {}) const {
    RunStatus status;
    status.counts = counts;
    progress.describe(status);
    return status;
  }
  std::string speed() const { return repr(Json(status().speed)); }

  boost::asio::io_context loop;
  TestClock clock{loop};
  Progress progress{clock};
};

TEST_F(RunProgress, FractionOfFinishedAndActiveFiles) {
  // Finished files over known ones: (1 + 1 + 1) / 4 = 0.75. A transfer of unknown size counts as
  // half a file, so 0.5 / 2 = 0.25, and a total of 0 counts as unknown: 0.25 + 0.5 = 0.75. More
  // bytes than announced can't push the result above 1.
  const std::tuple<std::string, Counts, std::optional<double>> cases[] = {
      {"[]", {}, std::nullopt},
      {"[]", {.total = 4, .done = 1, .failed = 1, .filtered = 1, .pending = 1}, 0.75},
      {"[]", {.total = 4, .done = 1}, 1.0},  // a person has thrown the others away
      {R"([{"key": "a", "downloaded": 1}])", {.active = 2}, 0.25},
      {R"([{"key": "a", "downloaded": 1, "total": 4}, {"key": "b", "downloaded": 9, "total": 0}])",
       {.active = 1},
       0.75},
      {R"([{"key": "a", "downloaded": 9, "total": 4}])", {.total = 2, .done = 2}, 1.0},
  };
  for (const auto& [transfers, counts, expected] : cases) {
    report(R"({"transfers": )" + transfers + "}");
    EXPECT_EQ(status(counts).progress, expected) << transfers;
  }
}

TEST_F(RunProgress, RowsOfCoreAndPlugin) {
  EXPECT_EQ(repr(status().to_dict()["rows"]),
            "[{'source': 'core', 'id': 'files', 'label': 'core.progress.files', 'value': 0, 'max': None, "
            "'unit': 'count'}]");
  // Entries of a wrong type are skipped. The later "a" replaces the first, so its 30 bytes and the
  // 100 landed make 130. A row that claims to be the core's is still shown as the plug-in's.
  report(R"({"rows": [{"id": "files", "source": "core"}, 7], "waiting": [{"why": 1}, 2], "finding": 1,
             "transfers": [{"key": "a", "downloaded": "12", "total": "x"}, 3, {"key": ""}, {"key": "b", "total": 12.7},
                           {"key": "a", "downloaded": 30}]})");
  progress.note_ended("b");
  progress.note_landed(100);
  const RunStatus shown = status();
  const JsonArray rows = shown.to_dict()["rows"].as<JsonArray>();
  EXPECT_EQ(repr(rows.at(1)["value"]), "130");
  EXPECT_EQ(repr(rows.at(2)), "{'id': 'files', 'source': 'plugin'}");
  EXPECT_EQ(repr(shown.waiting), "[{'why': 1}]");
  EXPECT_EQ(repr(shown.in_flight), "[{'key': 'a', 'done': 30, 'total': None}]");
  EXPECT_TRUE(shown.finding);
  EXPECT_EQ(shown.landed, 1);
}

TEST_F(RunProgress, BytesOfEndedFilesInLateFrame) {
  const char* const frame = R"({"transfers": [{"key": "a", "downloaded": 9}, {"key": "b", "downloaded": 9}]})";
  progress.note_ended("a");
  progress.note_landed(10);
  progress.note_ended("b");
  // The frame was sent before the plug-in knew that both had ended, so it adds nothing. The next
  // one counts: 10 + 9 + 9 = 28.
  report(frame);
  EXPECT_EQ(status().bytes_done, 10);
  report(frame);  // both have begun anew
  EXPECT_EQ(status().bytes_done, 28);
}

TEST_F(RunProgress, SpeedOfLastSecondsAndStall) {
  const auto at = [&](double seconds, int bytes) {
    clock.advance(seconds);
    report(R"({"transfers": [{"key": "a", "downloaded": )" + std::to_string(bytes) + "}]}");
    return speed();
  };
  EXPECT_EQ(at(0, 1000), "None");
  EXPECT_EQ(at(0.4, 2000), "None");
  // From the first frame, 2 seconds ago: (5000 - 1000) / 2. The 0.4 seconds before were too short
  // to tell. Fewer bytes than before give 0, not a negative speed.
  EXPECT_EQ(at(1.6, 5000), "2000.0");
  EXPECT_EQ(at(0.5, 0), "0.0");
  EXPECT_EQ(at(6, 8000), "None");  // nothing is left to compare it with
  EXPECT_EQ(at(1, 9000), "1000.0");
  progress.refresh_speed();
  EXPECT_EQ(speed(), "1000.0");
  // 6.6 seconds without a frame: a stalled transfer shows 0, not an unknown speed.
  for (int second = 0; second < 6; ++second) {
    clock.advance(1.1);
    progress.refresh_speed();
  }
  EXPECT_EQ(speed(), "0.0");
}

}  // namespace
