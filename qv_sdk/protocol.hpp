#pragma once

#include <cstddef>
#include <stdexcept>
#include <string>
#include <string_view>
#include <utility>

#include "qv_sdk/text/json.hpp"

/// How messages travel between the core and a worker. A frame is its body's length in four bytes, lowest first, and
/// then the body: one JSON object in UTF-8. Nothing here waits or touches a pipe, so both ends use this same code: a
/// worker in threads that block, and the core on its loop.
namespace qv_sdk {

inline constexpr int PROTOCOL_VERSION = 1;
inline constexpr std::size_t HEADER = 4;                     ///< bytes
inline constexpr std::size_t MAX_MESSAGE_SIZE = 10'485'760;  ///< of the body, when it is sent and when it is read

/// Name a worker's pipe ends, as it sees them. The first two are for POSIX systems, the others for Windows.
inline constexpr const char* QV_IPC_READ_FD_ENV = "QV_IPC_READ_FD";
inline constexpr const char* QV_IPC_WRITE_FD_ENV = "QV_IPC_WRITE_FD";
inline constexpr const char* QV_IPC_READ_HANDLE_ENV = "QV_IPC_READ_HANDLE";
inline constexpr const char* QV_IPC_WRITE_HANDLE_ENV = "QV_IPC_WRITE_HANDLE";

using Message = text::JsonObject;

/// The stream carried something that is no frame, or wouldn't take one.
class ProtocolError : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
};

/// What came may have been sound, but the rest of it never will: its writer died in the middle.
class FrameCutShort : public ProtocolError {
 public:
  using ProtocolError::ProtocolError;
};

/// The peer closed its end between two frames, or right after a length. This is how a conversation ends.
class EndOfStream : public std::runtime_error {
 public:
  EndOfStream() : std::runtime_error("") {}
};

/// What has come over the pipe lacks a member that its reader can't do without. `what()` is the key.
class MissingKey : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
};

/// The value of such a member, even if it is null. Throws MissingKey.
const text::Json& required(const Message& message, const char* key);

/// Throws ProtocolError for a message that is too large, and JsonError for one that the other end couldn't read.
std::string encode_frame(Message message);

/// Encodes what a plug-in hands over. A refusal is then the fault of its value and no trouble of the pipe, and is
/// a std::invalid_argument.
std::string encode_handed(Message message);

/// The bytes that a member of a message takes in its frame. Throws as `encode_handed` does for one that is no
/// sound JSON, but never for its size.
std::size_t size_of_member(const text::Json& value);

/// A frame that ends in a list, and grows by one element at a time. Each is written once, and by whoever brings it.
class GrowingFrame {
 public:
  /// The last member of `message` is the list, which is empty.
  explicit GrowingFrame(Message message);

  /// What `add` takes. Throws as `encode_handed` does, if no frame could hold it. Any thread may call this at any time.
  std::string encode_element(const text::Json& element) const;

  bool has_room_for(std::string_view element) const;
  void add(std::string_view element);
  std::size_t count() const { return count_; }

  /// Answers with what `encode_frame` would have, and begins anew.
  std::string finish();

 private:
  const std::string opening_;
  std::string body_ = opening_;
  std::size_t count_ = 0;
};

/// The message in a frame's body. Throws ProtocolError.
Message decode_body(std::string_view body);

/// The bytes of one stream on their way to becoming messages. They may come in pieces of any size.
class FrameBuffer {
 public:
  void add(std::string_view bytes);

  /// Whether `read_message` needs no more bytes, be it for a message or for a refusal.
  bool is_ready() const;

  /// Takes the next frame. Call it once that is ready, or once the stream has ended: it then throws EndOfStream or
  /// FrameCutShort. A body that is refused is passed over. A length that is refused stays, since nothing tells where
  /// the next frame would begin.
  Message read_message();

  /// The first half of that, for whoever does `decode_body` elsewhere.
  std::string take_body();

  /// The length of the next frame's body; 0 until its header is there.
  std::size_t next_length() const;

 private:
  std::string_view next_body();
  std::string_view unread() const { return std::string_view(bytes_).substr(taken_); }
  void drop_taken() { bytes_.erase(0, std::exchange(taken_, 0)); }

  std::string bytes_;
  std::size_t taken_ = 0;
};

/// This process wasn't started by the core. `what()` is the name of the variable.
class MissingVariable : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
};

/// The descriptors from which a worker reads and to which it writes. Throws MissingVariable, or std::invalid_argument
/// for a value that is no number: a guess would turn a clear error at the start into a silent hang.
std::pair<int, int> read_ipc_fds_from_env();

}  // namespace qv_sdk
