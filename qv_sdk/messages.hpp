#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <stdexcept>
#include <string>
#include <string_view>

#include "qv_sdk/protocol.hpp"
#include "qv_sdk/text/enumeration.hpp"

/// What a frame means. A worker's first frame is its handshake; every later one, in either direction, has a class.
namespace qv_sdk::messages {

enum class MessageClass {
  STATE,     ///< a batch of records
  PROGRESS,  ///< the whole board as it looks now, so any but the last may be dropped
  LOG,       ///< an entry for the project's journal
  RPC,       ///< a request to the core, or the answer to one of its commands
  RELAY,     ///< for whoever watches the run; the core doesn't read it
  CONTROL,   ///< all that the core sends
};
using enum MessageClass;

constexpr auto texts_of(MessageClass) {
  return std::to_array<std::string_view>({"state", "progress", "log", "rpc", "relay", "control"});
}

/// Frames of these classes make their producer wait for a slow reader, and are never dropped.
inline constexpr std::array DURABLE_CLASSES = {STATE, LOG, RPC};

inline constexpr std::string_view CLASS_KEY = "class";
inline constexpr std::string_view FROM_KEY = "from";
inline constexpr std::string_view TO_KEY = "to";
inline constexpr std::string_view ACTION_KEY = "action";  ///< of a control frame

/// The address of the core. Any other is a role, a colon and an id; the role decides what its holder may ask for.
inline constexpr std::string_view CORE = "core";
inline constexpr std::string_view PLUGIN_OWNER = "plugin:";  ///< what the address of every plug-in begins with

std::string plugin_address(std::string_view plugin_id);  ///< the owner of a plug-in's settings, and never a worker
std::string run_address(std::string_view run_id);
std::string probe_address(std::string_view token);
std::string tools_address(std::string_view plugin_id);
std::string handler_address(std::string_view scheme);
std::string_view role_of(std::string_view address);

// The builders check nothing. A field with the name of one of the builder's own keys replaces it in its place.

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

/// What a worker says of itself.
struct Handshake {
  int protocol_version = 0;
  std::string sdk_version;
  std::int64_t pid = 0;  ///< for a person to read, never for a signal: it is only the worker's word
};

/// The worker's first frame didn't come, was no handshake, or belongs to another protocol.
class HandshakeError : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
};

class UnknownMessageClass : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
};

/// Throws HandshakeError, also for another version: its frames might read well and mean something else.
Handshake parse_handshake(const Message& message);

std::optional<MessageClass> known_class(const Message& message);

/// Throws UnknownMessageClass where `known_class` gives nothing.
MessageClass class_of(const Message& message);

bool is_durable(const Message& message);

/// Sets "from", whatever the frame said: a sender who could name itself could borrow the rights of another role.
Message stamp_sender(Message message, std::string_view sender);

/// Goes by the request id alone, so that a receiver needn't know the method to behave.
bool expects_reply(const Message& message);

}  // namespace qv_sdk::messages
