/*
 * Exposes to Python the plug-in runtime, built on a worker connection, and a ticker that joins a
 * context's frames to an outbound buffer. Methods that may wait are bound with a guard that gives
 * up the interpreter's lock, so other Python threads can go on meanwhile.
 */
#include <cstdlib>

#include "qv_sdk/plugin/runtime.hpp"
#include "qv_sdk/plugin/ticker.hpp"
#include "qv_sdk/python/bindings.hpp"
#include "qv_sdk/python/json.hpp"

namespace qv_sdk::python {

void fill_plugin(py::module_& module) {
  using plugin::BoardTicker;
  using plugin::Runtime;

  const py::call_guard<WithoutGil> waits;
  py::class_<Runtime>(module, "Runtime")
      .def(py::init([](const std::shared_ptr<WorkerConnection>& connection) {
        const WithoutGil released;
        return std::make_unique<Runtime>(connection);
      }))
      .def_property_readonly("buffer", &Runtime::buffer)
      .def("next_command", &Runtime::next_command, waits)
      .def("set_live", &Runtime::set_live, waits)
      .def("answer", exposed(&Runtime::answer), waits)
      .def("close", &Runtime::close, waits);

  py::class_<BoardTicker>(module, "BoardTicker")
      .def(py::init([](std::shared_ptr<RunContext> context, std::shared_ptr<OutboundBuffer> buffer) {
        // The bound function owns a share of the context, so the context lives for as long as the
        // function is kept, even if Python drops its own reference.
        return std::make_unique<BoardTicker>(std::bind_front(&RunContext::frame, std::move(context)),
                                             std::move(buffer));
      }))
      .def("stop", &BoardTicker::stop, waits);

  // As `os._exit`, whose module takes longer to import than a probe takes to answer.
  module.def("exit_at_once", [](int code) { std::_Exit(code); });
}

}  // namespace qv_sdk::python
