/*
 * Tests the outbound buffer by calling take() under a clock set by hand, then a WorkerChannel
 * whose send function is slow or fails. Frames are reduced to labels, either a name or the number
 * of records in a batch, so one list shows order and grouping together. The later tests use real
 * threads and real time, since they are about blocking.
 */
#include "qv_sdk/channel.hpp"

#include <gmock/gmock.h>

#include <future>
#include <thread>

#include "tests/qv_sdk/logged.hpp"
#include "tests/refusal.hpp"

namespace qv_sdk {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::IsEmpty;
using text::JsonArray;
using text::JsonObject;

Message numbered(const char* lane, int number) { return {{"name", lane + std::to_string(number)}}; }

/// Returns the name of a frame, or the number of its records.
std::string label_of(std::string_view frame) {
  FrameBuffer bytes;
  bytes.add(frame);
  const Message message = bytes.read_message();
  const auto* const records = message["records"].get_if<JsonArray>();
  return records != nullptr ? std::to_string(records->size()) : to_text(message["name"]);
}

class ChannelBuffer : public testing::Test {
 protected:
  std::vector<std::string> take() {
    std::vector<std::string> frames = buffer.take();
    std::ranges::transform(frames, frames.begin(), label_of);
    return frames;
  }

  void add_records(int count) {
    for (int i = 0; i < count; ++i) {
      buffer.add_state({{"kind", "item"}});
    }
  }

  RealSeconds now = 100s;
  // The clock reads the member above, which therefore has to be declared first; adding to now is
  // all it takes to let time pass.
  OutboundBuffer buffer{{.clock = [this] { return now; }}};
};

TEST_F(ChannelBuffer, BatchSizeAndInterval) {
  EXPECT_EQ(buffer.due_in(), std::nullopt);
  add_records(201);
  // Two full batches leave at once, and the 201st record waits for the interval of half a second.
  EXPECT_THAT(take(), ElementsAre("100", "100"));
  now += 0.375s;
  add_records(1);
  buffer.add_durable(numbered("log", 1));
  EXPECT_THAT(take(), ElementsAre("log1"));
  // The durable message did not take the waiting records along: 0.375 of 0.5 seconds have passed.
  EXPECT_EQ(buffer.due_in(), 0.125s);
  now += 0.125s;
  EXPECT_THAT(take(), ElementsAre("2"));
  buffer.flush_records();
  EXPECT_EQ(buffer.due_in(), std::nullopt);
}

TEST_F(ChannelBuffer, EvictsOldProgressAndRelays) {
  buffer.set_progress(numbered("progress", 1));
  EXPECT_THAT(take(), ElementsAre("progress1"));
  now += 0.125s;
  add_records(1);
  buffer.set_progress(numbered("progress", 2));
  buffer.set_progress(numbered("progress", 3));
  EXPECT_THAT(take(), IsEmpty());
  // Progress frames are a quarter of a second apart, and half of that is over.
  EXPECT_EQ(buffer.due_in(), 0.125s);

  now += 0.125s;
  for (int i = 0; i < 10; ++i) {
    buffer.add_relay(numbered("r", i));
  }
  buffer.add_durable(numbered("log", 1));
  // Durable messages come first, then records, relays and progress. Of ten relays the newest eight
  // remain, and progress3 has replaced progress2.
  EXPECT_THAT(take(), ElementsAre("log1", "1", "r2", "r3", "r4", "r5", "r6", "r7", "r8", "r9", "progress3"));
  EXPECT_EQ(buffer.progress_evicted(), 1);
  EXPECT_EQ(buffer.relay_evicted(), 2);

  add_records(1);
  buffer.set_progress(numbered("progress", 4));
  buffer.close();
  // A closed buffer still hands out what it holds, and reports closed() only after that.
  EXPECT_FALSE(buffer.closed());
  EXPECT_THAT(take(), ElementsAre("1", "progress4"));
  EXPECT_TRUE(buffer.closed());
}

TEST_F(ChannelBuffer, MaxFrameSizeAndDepth) {
  const auto of_size = [](std::size_t size) { return JsonObject{{"x", std::string(size, 'x')}}; };
  // Returns how many bytes the records may still grow before the frame is over the limit. Each "x"
  // adds exactly one byte.
  const auto free_size = [](JsonArray records) {
    return MAX_MESSAGE_SIZE + HEADER - encode_frame(messages::state(std::move(records))).size();
  };
  const std::size_t alone = free_size({of_size(0)});
  const std::size_t as_second = free_size({of_size(0), of_size(0)});

  buffer.add_state(of_size(0));
  buffer.add_state(of_size(as_second));
  buffer.add_state(of_size(0));
  // One byte too many to join the record before it, so both get a frame of their own. The two
  // records before them fill one frame exactly.
  buffer.add_state(of_size(as_second + 1));
  EXPECT_EQ(refusal<std::invalid_argument>([&] { buffer.add_state(of_size(alone + 1)); }),
            "message too large to send: 10485761 bytes (max 10485760)");
  buffer.add_state(of_size(alone));
  buffer.flush_records();
  EXPECT_THAT(take(), ElementsAre("2", "1", "1", "1"));

  text::Json deepest = JsonObject();
  // Counting starts at 3 because the message and its array of records are the two outer levels.
  // The innermost object is at level 256; one more wrapping is refused.
  for (int depth = 3; depth < 256; ++depth) {
    deepest = JsonObject{{"x", deepest}};
  }
  EXPECT_THROW(buffer.add_state({{"x", deepest}}), std::invalid_argument);
  buffer.add_state(deepest.as<JsonObject>());
  buffer.flush_records();
  EXPECT_THAT(take(), ElementsAre("1"));
}

TEST_F(ChannelBuffer, BlocksProducerWhenQueueIsFull) {
  for (const bool closes : {false, true}) {
    // 6400 records, or 64 batches, fill the queue, so the producer's next record has to wait.
    add_records(6400);
    auto producer = std::async(std::launch::async, [&] { add_records(1); });
    EXPECT_EQ(producer.wait_for(50ms), std::future_status::timeout);
    buffer.set_progress(numbered("progress", 1));
    buffer.add_relay(numbered("relay", 1));
    if (closes) {
      buffer.close();
      producer.get();
    }
    // 64 batches, the relay and the progress make 66. Closing releases the producer, whose record
    // adds one more frame.
    EXPECT_EQ(take().size(), closes ? 67 : 66);
    // Dropping a future from std::async waits for its thread, so the late record is in the buffer
    // before the flush.
    producer = {};
    buffer.flush_records();
    EXPECT_EQ(take().size(), closes ? 0 : 1);
  }
}

TEST(WorkerChannel, CloseWaitsForSlowCore) {
  int sent = 0;
  const auto send = [&](std::string_view frame) {
    std::this_thread::sleep_for(label_of(frame) == "paused1" ? 5500ms : 1ms);
    ++sent;
  };
  WorkerChannel channel(send, [] {});
  channel.buffer()->add_durable(numbered("paused", 1));
  channel.buffer()->add_durable(numbered("last", 1));
  channel.close();
  // Both frames have been sent when close() returns, although the first alone takes 5.5 seconds.
  EXPECT_EQ(sent, 2);
}

TEST(WorkerChannel, BrokenPipeUnblocksProducers) {
  LogCapture logged;
  Notification breaks;
  std::atomic<bool> has_reported = false;
  const auto send = [&](std::string_view) {
    breaks.wait(1min);
    throw std::runtime_error("broken");
  };
  WorkerChannel channel(send, [&] { has_reported = true; }, {.queue_limit = 1});
  auto producer = std::async(std::launch::async, [&] {
    for (int i = 0; i < 10; ++i) {
      channel.buffer()->add_durable(numbered("log", i));
    }
    // Read after the last add, so true means that the failure was reported before the producer got
    // through.
    return has_reported.load();
  });
  EXPECT_EQ(producer.wait_for(50ms), std::future_status::timeout);
  breaks.notify();
  EXPECT_TRUE(producer.get());
  channel.close();
  EXPECT_THAT(channel.buffer()->take(), IsEmpty());
  EXPECT_EQ(logged.take(), "nothing more reaches the core: broken\n");
}

}  // namespace
}  // namespace qv_sdk
