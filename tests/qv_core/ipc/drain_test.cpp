/*
 * Sends bytes through two pipes into an OutputDrain and compares the lines that reach its sink.
 * print() writes, runs whatever is ready on the loop and hands over the lines collected in
 * `passed_`. The drain's clock is the field `now`, so the rate limit moves on only when a test
 * changes it, while the timeout of stop() passes in real time.
 */
#include "qv_core/ipc/drain.hpp"

#include <gmock/gmock.h>

#include <boost/asio/co_spawn.hpp>
#include <boost/asio/io_context.hpp>
#include <boost/asio/use_future.hpp>

#include "qv_sdk/platform/pipe.hpp"
#include "tests/qv_sdk/logged.hpp"

namespace qv_core::ipc {
namespace {

using namespace std::chrono_literals;
using qv_sdk::platform::Pipe;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;
using Lines = std::vector<std::string>;

class OutputDrainTest : public testing::Test {
 protected:
  OutputDrainTest() {
    std::vector<OutputStream> streams;
    streams.push_back({"out", std::move(out.reading)});
    streams.push_back({"err", std::move(err.reading)});
    const auto sink = [this](std::string_view stream, std::string_view line) {
      if (line == "fail") {
        throw std::runtime_error("the sink has failed");
      }
      passed_.push_back(fmt::format("{}|{}", stream, line));
    };
    drain_.emplace(loop_.get_executor(), std::move(streams), sink, [this] { return now; });
  }

  /// These return the lines that the sink has got meanwhile.
  Lines print(const Pipe& stream, std::string_view bytes) {
    // Nothing reads until the loop is polled, so the whole text must fit into the pipe at once.
    EXPECT_EQ(write_some(stream.writing, bytes), bytes.size());
    loop_.restart();
    loop_.poll();
    return std::exchange(passed_, {});
  }
  Lines print_lines(const Pipe& stream, std::size_t count) { return print(stream, std::string(count, '\n')); }
  Lines stop(RealSeconds timeout) {
    auto stopped = boost::asio::co_spawn(loop_, drain_->stop(timeout), boost::asio::use_future);
    // Reads on pipes that are still open could keep run() from returning, so the loop runs only
    // until stop() is done.
    while (stopped.wait_for(std::chrono::seconds(0)) != std::future_status::ready) {
      loop_.run_one();
    }
    stopped.get();
    return std::exchange(passed_, {});
  }

  Pipe out;
  Pipe err;
  RealSeconds now{};

 private:
  boost::asio::io_context loop_;
  Lines passed_;
  std::optional<OutputDrain> drain_;
};

TEST_F(OutputDrainTest, LinesAsValidTextOfLimitedLength) {
  // Carriage returns are dropped at the end of a line but kept within it. The last byte is the
  // first half of "é", which has to wait for the next write even though a line of the other stream
  // comes between.
  EXPECT_THAT(print(out,
                    "a \r\r\n\nb\rc\nd\xff"
                    "e\ncaf\xc3"),
              ElementsAre("out|a ", "out|", "out|b\rc", "out|d\ufffde"));
  EXPECT_THAT(print(err, "between\n"), ElementsAre("err|between"));
  EXPECT_THAT(print(out, "\xa9\n" + std::string(50'000, 'x')), ElementsAre("out|café"));
  // Of the 50000 bytes, 8192 are kept, which leaves 41808.
  EXPECT_THAT(print(out, "\nlast"), ElementsAre("out|" + std::string(8192, 'x') + " [and 41808 more bytes]"));

  LogCapture logged;
  EXPECT_THAT(print(err, "fail\nnext\n"), ElementsAre("err|next"));
  EXPECT_THAT(logged.take(), testing::HasSubstr("the sink has failed"));

  // Closing the writing ends lets stop() return long before its timeout, and the unfinished line
  // is passed on.
  out.writing = {};
  err.writing = {};
  EXPECT_THAT(stop(3600s), ElementsAre("out|last"));
}

TEST_F(OutputDrainTest, RateLimitAndDroppedLines) {
  const auto dropped = [](int count) {
    return fmt::format("drain|dropped {} line(s) over the output rate limit", count);
  };
  EXPECT_THAT(print_lines(out, 150), SizeIs(150));
  // Both streams share one allowance of 200 lines, so 50 are left for this one. Half a second
  // later 50 more pass, a gain of 100 a second. The report at 1.0 s adds the 50 and 1 lines
  // dropped so far.
  EXPECT_THAT(print_lines(err, 100), SizeIs(50));
  now = 0.5s;
  EXPECT_THAT(print_lines(out, 51), SizeIs(50));
  now = 1.0s;
  EXPECT_THAT(print_lines(out, 1), ElementsAre(dropped(51), "out|"));
  now = 3600s;
  EXPECT_THAT(print_lines(out, 202), SizeIs(200 + 1));  // the first that is dropped is reported at once

  // The streams are still open, so `stop` waits in vain.
  EXPECT_THAT(stop(0.01s), ElementsAre(dropped(1)));
  EXPECT_THAT(stop(0s), IsEmpty());
  now += 1s;
  // A stop that ran out of time leaves the drain reading.
  EXPECT_THAT(print(err, "late\n"), ElementsAre("err|late"));
}

}  // namespace
}  // namespace qv_core::ipc
