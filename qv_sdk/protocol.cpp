/*
 * Turns messages into frames and the bytes of a stream back into messages, with the same size
 * limit both ways. For sending, a message is written as JSON, measured and given its header;
 * FrameBuilder gets there from elements that were encoded beforehand. For receiving, FrameBuffer
 * collects bytes and moves an offset past each frame that it hands out, so the bytes already read
 * are erased only now and then.
 */
#include "qv_sdk/protocol.hpp"

#include <fmt/core.h>

#include <boost/endian/conversion.hpp>
#include <cstdlib>

#include "qv_sdk/text/digits.hpp"
#include "qv_sdk/text/json_reader.hpp"
#include "qv_sdk/text/json_writer.hpp"
#include "qv_sdk/text/quote.hpp"

namespace qv_sdk {
namespace {

constexpr text::JsonFormat BODY{.blanks = true, .deepest = text::MAX_JSON_DEPTH};
// One level less than a body, since the value sits inside the message's own braces.
constexpr text::JsonFormat MEMBER{.blanks = BODY.blanks, .deepest = BODY.deepest - 1};

/// The elements of a FrameBuilder's list are nested two levels deep. The texts below are what BODY writes around them.
constexpr text::JsonFormat ELEMENT{.blanks = BODY.blanks, .deepest = BODY.deepest - 2};
constexpr std::string_view BETWEEN_ELEMENTS = ", ";
constexpr std::string_view CLOSING = "]}";

/// A FrameBuffer frees its memory once the messages that it has returned take up more than this.
constexpr std::size_t MAX_CONSUMED_SIZE = 1 << 20;

void check_frame_size(std::size_t length) {
  if (length > MAX_MESSAGE_SIZE) {
    throw ProtocolError(fmt::format("message too large to send: {} bytes (max {})", length, MAX_MESSAGE_SIZE));
  }
}

std::string frame_of(std::string body) {
  const std::size_t length = body.size();
  check_frame_size(length);
  // The length is taken before this, so it leaves out the header: the body "{}" becomes the bytes
  // 2, 0, 0, 0 and then the two braces.
  body.insert(0, HEADER, '\0');
  boost::endian::store_little_u32(reinterpret_cast<unsigned char*>(body.data()), static_cast<std::uint32_t>(length));
  return body;
}

auto rethrow_as_invalid_argument(const auto& encode) {
  try {
    return encode();
  } catch (const std::runtime_error& error) {
    // ProtocolError is a runtime_error as well, so a frame that is too large is also reported as
    // the caller's bad value.
    throw std::invalid_argument(error.what());
  }
}

std::string opening_of(Message message) {
  std::string body = text::write_json(std::move(message), BODY);
  // Cuts the end of the empty list: {"items": []} becomes {"items": [, to which elements can be
  // appended.
  body.resize(body.size() - CLOSING.size());
  return body;
}

std::size_t body_length(std::string_view frame) {
  // Needs at least HEADER bytes; the callers check that first.
  return boost::endian::load_little_u32(reinterpret_cast<const unsigned char*>(frame.data()));
}

/// Returns the first `size` of the bytes that are left. Throws EndOfStream if there are none, and TruncatedFrame if
/// there are too few.
std::string_view read_exact(std::string_view bytes, std::size_t size) {
  // Comes before the test for no bytes, so that a size of 0 succeeds at the very end of the
  // stream.
  if (bytes.size() >= size) {
    return bytes.substr(0, size);
  }
  if (bytes.empty()) {
    throw EndOfStream();
  }
  throw TruncatedFrame(fmt::format("stream ended mid-frame: got {} of {} bytes", bytes.size(), size));
}

int descriptor_in(const char* variable) {
  const char* const value = std::getenv(variable);
  if (value == nullptr) {
    throw MissingVariable(variable);
  }
  if (const auto number = text::small_number(value)) {
    return *number;
  }
  throw std::invalid_argument(fmt::format("{} holds no descriptor: {}", variable, text::quote(value)));
}

}  // namespace

const text::Json& required(const Message& message, const char* key) {
  if (const text::Json* const value = message.find(key)) {
    return *value;
  }
  throw MissingKey(key);
}

Message decode_body(std::string_view body) {
  text::Json value;
  try {
    value = text::read_json(body);
  } catch (const text::JsonError& error) {
    throw ProtocolError(fmt::format("frame is not valid UTF-8 JSON: {}", error.what()));
  }
  if (auto* const message = value.get_if<Message>()) {
    return std::move(*message);
  }
  throw ProtocolError(fmt::format("frame must be a JSON object, got {}", text::type_name(value)));
}

std::string encode_frame(Message message) { return frame_of(text::write_json(std::move(message), BODY)); }

std::string encode_plugin_value(Message message) {
  return rethrow_as_invalid_argument([&] { return encode_frame(std::move(message)); });
}

std::size_t size_of_member(const text::Json& value) {
  return rethrow_as_invalid_argument([&] { return text::write_json(value, MEMBER).size(); });
}

FrameBuilder::FrameBuilder(Message message) : opening_(opening_of(std::move(message))) {}

std::string FrameBuilder::encode_element(const text::Json& element) const {
  return rethrow_as_invalid_argument([&] {
    std::string written = text::write_json(element, ELEMENT);
    // Measures the element as if it were alone in a frame. `has_room_for` relies on this when it
    // accepts a first element unmeasured. Only the constant `opening_` is read here, so threads
    // can encode at the same time.
    check_frame_size(opening_.size() + written.size() + CLOSING.size());
    return written;
  });
}

bool FrameBuilder::has_room_for(std::string_view element) const {
  // Counts the separator and the closing too: with 10,485,700 bytes in the body, 60 are left, and
  // an element may take 56 of them.
  return count_ == 0 || body_.size() + BETWEEN_ELEMENTS.size() + element.size() + CLOSING.size() <= MAX_MESSAGE_SIZE;
}

void FrameBuilder::add(std::string_view element) {
  body_.append(count_ == 0 ? "" : BETWEEN_ELEMENTS).append(element);
  ++count_;
}

std::string FrameBuilder::finish() {
  // Makes the next element a first one again, with no separator before it.
  count_ = 0;
  std::string body = std::exchange(body_, {});
  body += CLOSING;
  body_.reserve(body.size());  // the next frame is likely to be as long
  body_ = opening_;
  return frame_of(std::move(body));
}

void FrameBuffer::add(std::string_view bytes) {
  // Erasing here moves the unread rest once for each addition, not once for each message.
  drop_consumed();
  bytes_ += bytes;
}

std::size_t FrameBuffer::next_length() const { return unread().size() < HEADER ? 0 : body_length(unread()); }

bool FrameBuffer::is_ready() const {
  // A length over the limit counts as ready, since `next_body` throws without the body; waiting
  // for those bytes could take forever. Otherwise a body of 7 bytes is ready once 11 are there.
  return unread().size() >= HEADER && (next_length() > MAX_MESSAGE_SIZE || unread().size() >= HEADER + next_length());
}

/// Adding or dropping bytes invalidates the result.
std::string_view FrameBuffer::next_body() {
  const std::size_t length = body_length(read_exact(unread(), HEADER));
  if (length > MAX_MESSAGE_SIZE) {
    throw ProtocolError(fmt::format("message too large: {} bytes (max {})", length, MAX_MESSAGE_SIZE));
  }
  const std::string_view body = read_exact(unread().substr(HEADER), length);
  // Reached only with a whole frame, so after a truncated one nothing is lost and more bytes can
  // complete it. It also comes before any decoding, which is why a body with invalid JSON is
  // skipped by the next call.
  consumed_ += HEADER + length;
  return body;
}

Message FrameBuffer::read_message() {
  Message message = decode_body(next_body());
  // Tested after decoding, since the body is a view into `bytes_`. Below the limit the bytes stay,
  // which spares a move of the rest for each small message.
  if (consumed_ > MAX_CONSUMED_SIZE) {
    drop_consumed();
    bytes_.shrink_to_fit();
  }
  return message;
}

std::string FrameBuffer::take_body() {
  // Copied first, because dropping the consumed bytes would invalidate the view.
  std::string body(next_body());
  drop_consumed();
  bytes_.shrink_to_fit();
  return body;
}

std::pair<int, int> read_ipc_fds_from_env() {
  // Braces evaluate from left to right, so if both variables are missing, the exception names the
  // one for reading.
  return {descriptor_in(QV_IPC_READ_FD_ENV), descriptor_in(QV_IPC_WRITE_FD_ENV)};
}

}  // namespace qv_sdk
