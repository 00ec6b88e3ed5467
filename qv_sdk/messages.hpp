#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <stdexcept>
#include <string>
#include <string_view>

#include "qv_sdk/protocol.hpp"
#include "qv_sdk/text/enumeration.hpp"

/// The kinds of messages, and the functions that build and read them. A worker's first message is its handshake. Every
/// later one, in either direction, has a class.
namespace qv_sdk::messages {

enum class MessageClass {
  STATE,     ///< a batch of records
  PROGRESS,  ///< the whole board as it looks now, so any but the last may be dropped
  LOG,       ///< an entry for the project's journal
  RPC,       ///< a request to the core, or the answer to one of its commands
  RELAY,     ///< for the viewers of the run; the core passes it on unread
  CONTROL,   ///< a command; the core sends no other class
};
using enum MessageClass;

constexpr auto texts_of(MessageClass) {
  return std::to_array<std::string_view>({"state", "progress", "log", "rpc", "relay", "control"});
}

/// Frames of these classes are never dropped. If the core is slow to read them, adding one blocks.
inline constexpr std::array DURABLE_CLASSES = {STATE, LOG, RPC};

inline constexpr std::string_view CLASS_KEY = "class";
inline constexpr std::string_view FROM_KEY = "from";
inline constexpr std::string_view TO_KEY = "to";
inline constexpr std::string_view ACTION_KEY = "action";  ///< of a control frame

/// The address of the core. Any other is a role, a colon and an id.
inline constexpr std::string_view CORE = "core";
inline constexpr std::string_view PLUGIN_OWNER = "plugin:";  ///< what the address of every plug-in begins with

std::string plugin_address(std::string_view plugin_id);  ///< for the owner of a plug-in's settings, never for a worker
std::string run_address(std::string_view run_id);
std::string probe_address(std::string_view token);
std::string tools_address(std::string_view plugin_id);
std::string handler_address(std::string_view scheme);
std::string_view role_of(std::string_view address);

// The functions that build a message check nothing. A field with the name of one of their own keys replaces that key's
// value.

Message envelope(MessageClass message_class, std::string_view to = CORE, text::JsonObject fields = {});
Message state(text::JsonArray records);
Message progress(text::JsonArray rows, text::JsonArray transfers = {}, text::JsonArray waiting = {},
                 bool finding = false);
Message log(std::string_view key, text::JsonObject params = {}, std::optional<std::string_view> category = {},
            std::optional<std::string_view> request_id = {});
Message relay(text::JsonObject payload);
Message rpc(std::string_view request_id, std::string_view method, text::JsonObject params = {});
Message control(std::string_view action, std::string_view to, text::JsonObject fields = {});
Message handshake(std::string_view sdk_version, std::int64_t pid);

/// What a worker says about itself.
struct Handshake {
  int protocol_version = 0;
  std::string sdk_version;
  std::int64_t pid = 0;  ///< only for a person to read: it is the worker's word, so never send a signal to it
};

/// The worker's first frame didn't come, is no handshake, or belongs to another protocol version.
class HandshakeError : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
};

class UnknownMessageClass : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
};

/// Throws HandshakeError, also for another protocol version: its frames might parse well and mean something else.
Handshake parse_handshake(const Message& message);

/// Returns `std::nullopt` if the message has no class, or an unknown one.
std::optional<MessageClass> known_class(const Message& message);

/// Like `known_class`, but throws UnknownMessageClass.
MessageClass class_of(const Message& message);

bool is_durable(const Message& message);

/// Sets "from", whatever the message says itself: a sender that could name itself could take the rights of another
/// role.
Message stamp_sender(Message message, std::string_view sender);

/// Whether the message has a request id. A receiver can ask this without knowing the method.
bool expects_reply(const Message& message);

}  // namespace qv_sdk::messages
