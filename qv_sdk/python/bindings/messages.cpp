/*
 * Exposes the frames that the core and its workers exchange: their classes and keys, the addresses
 * they go to, functions that build them and functions that read them. The builders return a
 * finished frame and send nothing. On the receiving side, `parse_handshake` checks a worker's
 * first frame, and `class_of`, `is_durable` and `expects_reply` tell how to treat a frame.
 * Optional arguments arrive as None from Python and are made empty here, before the C++ builders
 * see them.
 */
#include "qv_sdk/messages.hpp"

#include "qv_sdk/python/bindings/bindings.hpp"
#include "qv_sdk/python/json.hpp"
#include "qv_sdk/python/record.hpp"

namespace qv_sdk::python {

// Names the Python class in the signatures of functions that take or return a MessageClass. It has
// to stand before the first binding that uses the type, since C++ doesn't allow a template to be
// specialised after it was instantiated.
template <>
inline constexpr auto SIGNATURE_TYPE<messages::MessageClass> = py::detail::const_name("qv_sdk.messages.MessageClass");

namespace {

using namespace messages;
using namespace py::literals;
using text::JsonArray;
using text::JsonObject;

/// Returns an empty `T` for None.
template <class T>
T or_empty(std::optional<T>& given) {
  // Moves the value out of `given`, so call it once for each argument.
  return std::move(given).value_or(T());
}

void add_classes(py::module_& module) {
  enumeration<MessageClass>(module, "MessageClass", "What a frame is for, and so whether it may be dropped.");
  member_constants<MessageClass>(module);
  // Iterates over the Python class, which yields its members, so `enumeration` must have run
  // before.
  module.attr("MESSAGE_CLASSES") = py::frozenset(py::list(module.attr("MessageClass")));
  module.attr("DURABLE_CLASSES") = frozenset_of(DURABLE_CLASSES);
  module.attr("CLASS_KEY") = CLASS_KEY;
  module.attr("FROM_KEY") = FROM_KEY;
  module.attr("TO_KEY") = TO_KEY;
}

// Each function builds the address of one kind of partner from its id. `role_of` goes the other
// way and gives back the part that tells the kind.
void add_addresses(py::module_& module) {
  module.attr("CORE") = CORE;
  module.def("plugin_address", wrap(plugin_address), "plugin_id"_a, "The owner of a plug-in's settings.");
  module.def("run_address", wrap(run_address), "run_id"_a, "The worker of a run.");
  module.def("probe_address", wrap(probe_address), "token"_a, "A worker that answers questions outside a run.");
  module.def("handler_address", wrap(handler_address), "scheme"_a, "The handler of a protocol.");
  module.def("role_of", wrap(role_of), "address"_a, "What stands before the first colon.");
}

void add_builders(py::module_& module) {
  // `message_class` and `to` bind to the named parameters, so neither of them can be passed as a
  // further key. A frame goes to the core unless `to` says otherwise.
  module.def(
      "envelope",
      [](MessageClass message_class, const Text& to, const py::kwargs& fields) {
        return envelope(message_class, to, fields.cast<JsonObject>());
      },
      "message_class"_a, "to"_a = Text(CORE), "A frame of any class, with further keys by name.");
  module.def("state", state, "records"_a, "A batch of records.");
  // None stands for an empty list and not for "unchanged", since a frame shows the whole board:
  // `progress(rows)` also says that there are no transfers and nothing is waiting.
  module.def(
      "progress",
      [](JsonArray rows, std::optional<JsonArray> transfers, std::optional<JsonArray> waiting, bool finding) {
        return progress(std::move(rows), or_empty(transfers), or_empty(waiting), finding);
      },
      "rows"_a, "transfers"_a = py::none(), "waiting"_a = py::none(), "finding"_a = false,
      "The whole board as it looks now.");
  // The lambda writes `messages::log` in full, because a bare `log` can also find the logarithm of
  // the C library. `params` becomes an empty object for None, while `category` and `request_id`
  // are passed on as optionals.
  module.def(
      "log",
      [](const Text& key, std::optional<JsonObject> params, const std::optional<Text>& category,
         const std::optional<Text>& request_id) { return messages::log(key, or_empty(params), category, request_id); },
      "key"_a, "params"_a = py::none(), "category"_a = py::none(), "request_id"_a = py::none(),
      "An entry for the journal: a key with its parameters, never a sentence.");
  module.def("relay", relay, "payload"_a, "Something for whoever watches the run.");
  // `request_id` comes from the caller, since it is what links a request and its answer.
  module.def(
      "rpc",
      [](const Text& request_id, const Text& method, std::optional<JsonObject> params) {
        return rpc(request_id, method, or_empty(params));
      },
      "request_id"_a, "method"_a, "params"_a = py::none(), "A request to the core, or the answer to its command.");
  // Built like `envelope`, but `to` has no default here: the core is the sender, so the caller
  // must name the receiver.
  module.def(
      "control",
      [](const Text& action, const Text& to, const py::kwargs& fields) {
        return control(action, to, fields.cast<JsonObject>());
      },
      "action"_a, "to"_a, "What the core sends, with further keys by name.");
  module.def("handshake", wrap(handshake), "sdk_version"_a, "pid"_a, "A worker's first frame.");
}

// Registers the reading side: the Handshake, the two errors for frames that don't fit, and the
// questions that can be asked of a frame.
void add_readers(py::module_& module) {
  record<Handshake>(module, "Handshake", "What a worker says of itself.",
                    {{"protocol_version", &Handshake::protocol_version, "the protocol that it speaks"},
                     {"sdk_version", &Handshake::sdk_version, "the version of its kit, or 'unknown'"},
                     {"pid", &Handshake::pid, "its process id, or -1"}});
  error_type<HandshakeError>(module, "HandshakeError", "A first frame that is no handshake of this protocol.");
  error_type<UnknownMessageClass>(module, "UnknownMessageClass", "A frame whose class is none of the six.");

  module.def("parse_handshake", parse_handshake, "message"_a, "Checks a worker's first frame.");
  module.def("class_of", class_of, "message"_a, "The class of a frame. Ask before acting on one.");
  module.def("is_durable", is_durable, "message"_a, "Whether the frame must never be dropped.");
  // The caller's frame keeps the sender it had, so use the returned one from here on.
  module.def("stamp_sender", wrap(stamp_sender), "message"_a, "sender"_a,
             "Returns a copy of the frame with `sender` as its sender.");
  module.def("expects_reply", expects_reply, "message"_a, "Whether the frame has a request id.");
}

}  // namespace

void fill_messages(py::module_& module) {
  add_classes(module);
  add_addresses(module);
  add_builders(module);
  add_readers(module);
}

}  // namespace qv_sdk::python
