#pragma once

#include <cstddef>
#include <stdexcept>
#include <string>
#include <string_view>
#include <utility>

#include "qv_sdk/text/json.hpp"

/// The framing of messages between the core and a worker. A frame is the length of its body, as a little-endian 32-bit
/// number, and then the body: one JSON object in UTF-8. Nothing here blocks or does any I/O, so both ends use the same
/// code: a worker in threads that block, and the core on its loop.
namespace qv_sdk {

inline constexpr int PROTOCOL_VERSION = 1;
inline constexpr std::size_t HEADER = 4;                     ///< bytes
inline constexpr std::size_t MAX_MESSAGE_SIZE = 10'485'760;  ///< bytes of the body, for both sender and receiver

/// Environment variables with a worker's ends of the pipes: the first two on POSIX systems, the others on Windows.
inline constexpr const char* QV_IPC_READ_FD_ENV = "QV_IPC_READ_FD";
inline constexpr const char* QV_IPC_WRITE_FD_ENV = "QV_IPC_WRITE_FD";
inline constexpr const char* QV_IPC_READ_HANDLE_ENV = "QV_IPC_READ_HANDLE";
inline constexpr const char* QV_IPC_WRITE_HANDLE_ENV = "QV_IPC_WRITE_HANDLE";

using Message = text::JsonObject;

/// A received frame is invalid, or a frame can't be sent: it is too large, or the stream accepts no bytes.
class ProtocolError : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
};

/// The stream ended in the middle of a frame, since its writer died. The part that has come may be sound.
class TruncatedFrame : public ProtocolError {
 public:
  using ProtocolError::ProtocolError;
};

/// The peer closed its end between two frames, or right after a header. This is the normal end of a conversation.
class EndOfStream : public std::runtime_error {
 public:
  EndOfStream() : std::runtime_error("") {}
};

/// A received message lacks a required member. `what()` is its key.
class MissingKey : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
};

/// Returns the value of a member, which may be null. Throws MissingKey if there is no such member.
const text::Json& required(const Message& message, const char* key);

/// Returns the frame of a message. Throws ProtocolError if it is too large, and JsonError if the other end couldn't
/// parse it.
std::string encode_frame(Message message);

/// Like `encode_frame`, for what a plug-in has passed. Throws std::invalid_argument instead, since the value is at
/// fault and not the pipe.
std::string encode_plugin_value(Message message);

/// Returns how many bytes a member's value takes in a frame. Throws std::invalid_argument if it can't be encoded, but
/// never for its size.
std::size_t size_of_member(const text::Json& value);

/// Builds a frame that ends in a list, one element at a time. The thread that brings an element encodes it, once.
class FrameBuilder {
 public:
  /// The last member of `message` must be an empty list.
  explicit FrameBuilder(Message message);

  /// Returns the element in the form that `add` takes. Throws std::invalid_argument if it can't be encoded, or is too
  /// large for any frame. Thread-safe, unlike the rest of this class.
  std::string encode_element(const text::Json& element) const;

  bool has_room_for(std::string_view element) const;
  void add(std::string_view element);
  std::size_t count() const { return count_; }

  /// Returns the frame, as `encode_frame` would, and begins the next one.
  std::string finish();

 private:
  const std::string opening_;
  std::string body_ = opening_;
  std::size_t count_ = 0;
};

/// Parses the body of a frame. Throws ProtocolError if it is no JSON object.
Message decode_body(std::string_view body);

/// Splits the bytes of one stream into messages. They may be added in pieces of any size.
class FrameBuffer {
 public:
  void add(std::string_view bytes);

  /// Whether `read_message` needs no more bytes, either to return a message or to throw ProtocolError.
  bool is_ready() const;

  /// Removes and returns the next message. Call it when `is_ready()`, or when the stream has ended. Throws EndOfStream
  /// or TruncatedFrame without a whole frame, and ProtocolError for an invalid one. After an invalid body, the next
  /// call goes on with the next frame. After a length that is too large, every call throws, since nothing tells where
  /// the next frame begins.
  Message read_message();

  /// Like `read_message`, but returns the body undecoded, for a caller that runs `decode_body` elsewhere.
  std::string take_body();

  /// Returns the length of the next frame's body, or 0 until its header is there.
  std::size_t next_length() const;

 private:
  std::string_view next_body();
  std::string_view unread() const { return std::string_view(bytes_).substr(consumed_); }
  void drop_consumed() { bytes_.erase(0, std::exchange(consumed_, 0)); }

  std::string bytes_;
  std::size_t consumed_ = 0;
};

/// An environment variable that the core sets is missing, so the core didn't start this process. `what()` is its name.
class MissingVariable : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
};

/// Returns the descriptors from which a worker reads and to which it writes. Throws MissingVariable, or
/// std::invalid_argument if one isn't a number: a guess would turn a clear error at the start into a silent hang.
std::pair<int, int> read_ipc_fds_from_env();

}  // namespace qv_sdk
