/*
 * Checks how messages are cut out of a byte stream and written to one. A test adds bytes to a
 * FrameBuffer, reads while it is ready, and records each message or error as text, so that whole
 * streams can be compared as lists. A bad body costs only its own frame, while a bad length ends
 * the stream's use.
 */
#include "qv_sdk/protocol.hpp"

#include <gtest/gtest.h>

#include "qv_sdk/text/json_reader.hpp"
#include "tests/refusal.hpp"

namespace qv_sdk {
namespace {

using namespace std::string_literals;
using Outcomes = std::vector<std::string>;

// A frame is the body's length in four bytes, lowest first, and then the body. Only the lowest
// byte is filled in here, so a body must be shorter than 256 bytes. The s suffix keeps the zero
// bytes, at which a plain literal would end.
std::string frame(std::string_view body) { return static_cast<char>(body.size()) + "\0\0\0"s + std::string(body); }

std::string next_outcome(FrameBuffer& buffer) {
  try {
    return text::repr(buffer.read_message());
  } catch (const EndOfStream&) {
    return "end";
  } catch (const TruncatedFrame& error) {
    return "cut: "s + error.what();
  } catch (const ProtocolError& error) {
    return error.what();
  }
}

/// Returns each message and error that a reader gets from a stream that comes in pieces of this size.
Outcomes outcomes(std::string_view stream, std::size_t piece) {
  FrameBuffer buffer;
  Outcomes found;
  for (std::size_t place = 0; place < stream.size(); place += piece) {
    buffer.add(stream.substr(place, piece));
    // One piece can complete several frames, so all of them are read before more bytes come.
    while (buffer.is_ready()) {
      found.push_back(next_outcome(buffer));
    }
  }
  // This read finds no whole frame. It tells a stream that ended between frames, "end", from one
  // that broke off inside a frame, "cut".
  found.push_back(next_outcome(buffer));
  return found;
}

// Pieces of 1 byte split even the length, pieces of 5 end inside bodies, and pieces of 1000 bring
// whole streams at once; the outcomes must be the same. Of two equal keys the later value wins. A
// stream that stops right after a length, before any of the body, counts as ended and not as cut.
TEST(Frames, ReadInPieces) {
  const std::string valid = frame("{}");
  const std::pair<std::string, Outcomes> cases[] = {
      {"", {"end"}},
      {frame(R"( {"a": 1, "b": NaN, "a": "é"})") + valid, {"{'a': 'é', 'b': nan}", "{}", "end"}},
      {valid + "\x0a\0\0\0"s, {"{}", "end"}},
      {"\x0a\0"s, {"cut: stream ended mid-frame: got 2 of 4 bytes"}},
      {valid + "\x0a\0\0\0{\"a"s, {"{}", "cut: stream ended mid-frame: got 3 of 10 bytes"}},
      {frame("") + valid, {"frame is not valid UTF-8 JSON: Expecting value: line 1 column 1 (char 0)", "{}", "end"}},
      {frame("\xff") + valid, {"frame is not valid UTF-8 JSON: byte 0xff in position 0 is not UTF-8", "{}", "end"}},
      {frame("[1, 2]") + frame("null") + valid,
       {"frame must be a JSON object, got list", "frame must be a JSON object, got NoneType", "{}", "end"}},
  };
  for (const auto& [stream, expected] : cases) {
    for (const std::size_t piece : {1UL, 5UL, 1000UL}) {
      EXPECT_EQ(outcomes(stream, piece), expected) << "in pieces of " << piece;
    }
  }
}

TEST(Frames, TooLargeLength) {
  FrameBuffer buffer;
  // Lowest byte first, this is 0x00a00001, or 10485761, one more than the maximum. The length
  // alone makes the buffer ready, so nobody waits for a body that will be refused.
  buffer.add("\x01\0\xa0\0"s);
  ASSERT_TRUE(buffer.is_ready());
  EXPECT_EQ(next_outcome(buffer), "message too large: 10485761 bytes (max 10485760)");
  buffer.add(frame("{}"));
  // The error stays: a valid frame added afterwards doesn't bring the buffer back into use.
  EXPECT_EQ(next_outcome(buffer), "message too large: 10485761 bytes (max 10485760)");
}

TEST(Frames, EncodeUpToMaxDepth) {
  EXPECT_EQ(encode_frame({{"z", "é"}, {"a", text::JsonArray{1.0, 2}}}), frame(R"({"z": "é", "a": [1.0, 2]})"));

  // The message itself is the first level, so depth - 1 arrays go inside it: a depth of 3 gives
  // {"a": [[]]}.
  const auto nested = [](std::size_t depth) {
    return Message{{"a", text::read_json(std::string(depth - 1, '[') + std::string(depth - 1, ']'))}};
  };
  FrameBuffer buffer;
  buffer.add(encode_frame(nested(text::MAX_JSON_DEPTH)));
  EXPECT_TRUE(buffer.read_message() == nested(text::MAX_JSON_DEPTH));
  EXPECT_EQ(refusal<text::JsonError>([&] { encode_frame(nested(text::MAX_JSON_DEPTH + 1)); }), "Nested too deeply");
}

}  // namespace
}  // namespace qv_sdk
