/*
 * Binds the contexts through which a plug-in talks to the core: a ProbeContext for requests and
 * settings, and a RunContext that adds records, transfers, the board, relayed messages and
 * questions to a person. Both are built on an OutboundBuffer. Python functions that are installed
 * as hooks are wrapped first, so that their failures are logged and don't reach the C++ code that
 * calls them. Methods that may wait run without the interpreter's lock.
 */
#include "qv_sdk/context.hpp"

#include "qv_sdk/python/bindings/bindings.hpp"
#include "qv_sdk/python/hook.hpp"
#include "qv_sdk/python/json.hpp"
#include "qv_sdk/python/seconds.hpp"
#include "qv_sdk/records.hpp"
#include "qv_sdk/requests.hpp"
#include "qv_sdk/support/logger.hpp"

namespace qv_sdk::python {
namespace {

using namespace py::literals;
using text::Json;
using text::JsonArray;
using text::JsonObject;
using Buffer = std::shared_ptr<OutboundBuffer>;

constexpr Logger LOG("qv_sdk.context");

RunContext::RelayHandler relay_handler(py::function handler) {
  // The Hook moves into the returned function and so lives as long as that does. `relay` is bound
  // without the interpreter's lock, so the call goes through the Hook and not straight to the
  // handler.
  return [hook = Hook(std::move(handler))](const Json& payload) {
    if (const auto failure = hook.failure_of([&](const py::function& call) { call(payload); })) {
      LOG.warning("a relay handler raised: {}", *failure);
    }
  };
}

RunContext::WaitingSource waiting_source(py::function source) {
  return [hook = Hook(std::move(source))] {
    // Stays empty unless the source succeeds as a whole: if the second of three rows can't be
    // encoded, the result is no rows, not one or two.
    JsonArray rows;
    const auto failure = hook.failure_of([&](const py::function& call) {
      auto waiting = call().cast<JsonArray>();
      encode_plugin_value(
          messages::progress({}, {}, waiting));  // throws here, or one bad row would cost the whole board
      rows = std::move(waiting);
    });
    if (failure) {
      LOG.debug("could not read what the transfer is waiting on\n{}", *failure);
    }
    return rows;
  };
}

/// Binds a method that installs a hook. `make` runs with the interpreter's lock, and `install` without it.
template <class Function>
auto installing(void (RunContext::*install)(Function), Function (*make)(py::function)) {
  return [=](RunContext& context, std::optional<py::function> callable) {
    // None makes an empty function, which is handed on like any other hook.
    Function hook = callable ? make(*std::move(callable)) : nullptr;
    // Declared after `hook`, so at the end the lock is taken back before `hook` is destroyed.
    const WithoutGil released;
    (context.*install)(std::move(hook));
  };
}

/// NoAnswer is a class in Python, not one of `error_type`, so that plug-ins can build and raise it themselves.
void translate_no_answer(std::exception_ptr thrown) {
  try {
    // Only NoAnswer is caught. Any other exception leaves this function, and pybind11 then offers
    // it to the next translator.
    std::rethrow_exception(std::move(thrown));
  } catch (const NoAnswer& error) {
    // Looked up when an error occurs, not when the translator is registered, so this module can
    // load before the Python class exists.
    const py::object type = py::module_::import("qv_sdk.context").attr("NoAnswer");
    py::set_error(type, type(error.reason(), to_str(error.what())));
  }
}

void add_constants(py::module_& module) {
  module.attr("DEFAULT_RPC_TIMEOUT") = DEFAULT_RPC_TIMEOUT;
  module.attr("ASK_PATIENCE") = ASK_PATIENCE;
  module.attr("ASK_CEILING") = ASK_CEILING;
  module.attr("ASK_REPEAT") = ASK_REPEAT;
  module.attr("PLUGIN_OWNER") = messages::PLUGIN_OWNER;
  module.attr("ITEMS_QUERY") = requests::ITEMS_QUERY;
  module.attr("ITEMS_SKIP") = requests::ITEMS_SKIP;
  module.attr("ITEMS_CANCEL") = requests::ITEMS_CANCEL;
  module.attr("ITEMS_DELETE") = requests::ITEMS_DELETE;
  module.attr("PROJECT_DESCRIBE") = requests::PROJECT_DESCRIBE;
}

}  // namespace

void fill_context(py::module_& module) {
  // pybind11 can convert an OutboundBuffer or a Board only after the module that registers its
  // class has been loaded.
  for (const char* needed : {"qv_sdk.board", "qv_sdk.channel", "qv_sdk.records"}) {
    py::module_::import(needed);
  }
  add_constants(module);
  error_type<RpcError>(module, "RpcError", "The core has refused a request, or hasn't answered it in time.");
  error_type<Stopped>(module, "Stopped", "A stop was asked for. Let it leave `discover`, and the run ends as stopped.");
  py::register_exception_translator(translate_no_answer);

  // These have the names of the Python classes that wrap them, since errors about wrong arguments show those names.
  const py::call_guard<WithoutGil> without_gil;
  // `none(false)` makes pybind11 refuse None as a buffer, which would otherwise arrive as an empty
  // pointer.
  py::class_<ProbeContext, std::shared_ptr<ProbeContext>>(module, "ProbeContext")
      .def(py::init<Buffer, RealSeconds>(), "buffer"_a.none(false), "rpc_timeout"_a)
      .def("call", wrap(&ProbeContext::call), "method"_a, "params"_a, without_gil)
      .def("app_settings", wrap(&ProbeContext::app_settings), "plugin_id"_a, "keys"_a, without_gil)
      .def("remember_app_settings", &ProbeContext::remember_app_settings, "values"_a, without_gil)
      .def("stopping", &ProbeContext::stopping)
      .def("raise_if_stopping", &ProbeContext::raise_if_stopping);

  // Comes after ProbeContext, as pybind11 needs the base class registered first, and both need the
  // same kind of holder. `board` returns a reference into the context, and its policy keeps the
  // context alive for as long as Python holds the board.
  py::class_<RunContext, ProbeContext, std::shared_ptr<RunContext>>(module, "RunContext")
      .def(py::init<Buffer, Text, RealSeconds>(), "buffer"_a.none(false), "run_id"_a, "rpc_timeout"_a)
      .def("emit", &RunContext::emit, "record"_a, without_gil)
      .def("checkpoint", &RunContext::checkpoint, "resumable"_a, without_gil)
      .def("log", wrap(&RunContext::log), "key"_a, "params"_a, "category"_a, without_gil)
      .def("conclude", &RunContext::conclude, without_gil)
      .def("board", &RunContext::board, py::return_value_policy::reference_internal)
      .def("still_finding", &RunContext::still_finding)
      .def("transfer", wrap(&RunContext::transfer), "key"_a, "downloaded"_a, "total"_a, without_gil)
      .def("transfer_done", wrap(&RunContext::transfer_done), "key"_a, without_gil)
      .def("transfers", &RunContext::transfers, without_gil)
      .def("watch_waiting", installing(&RunContext::watch_waiting, waiting_source), "source"_a)
      .def("waiting", &RunContext::waiting, without_gil)
      .def("frame", &RunContext::frame, without_gil)
      .def("tick", &RunContext::tick, without_gil)
      .def("relay", &RunContext::relay, "payload"_a, without_gil)
      .def("on_relay", installing(&RunContext::on_relay, relay_handler), "handler"_a)
      .def("viewers", &RunContext::viewers)
      .def("ask_person", &RunContext::ask_person, "question"_a, "patience"_a, "ceiling"_a, without_gil);
}

}  // namespace qv_sdk::python
