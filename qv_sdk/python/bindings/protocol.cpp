/*
 * Exposes the constants of the protocol and the names of the variables through which a worker
 * finds its pipe. It also settles how failures reach Python: ProtocolError and EndOfStream get
 * classes of their own, and `translate` maps others to built-in ones.
 */
#include "qv_sdk/protocol.hpp"

#include <system_error>

#include "qv_sdk/python/bindings/bindings.hpp"
#include "qv_sdk/python/convert.hpp"

namespace qv_sdk::python {
namespace {

/// Raises Python's own types for the failures of a pipe that have one.
void translate(std::exception_ptr thrown) {
  // Rethrows to find out the type. What no clause catches leaves this function, and pybind11
  // offers it to the next translator.
  try {
    std::rethrow_exception(std::move(thrown));
  } catch (const MissingVariable& error) {
    py::set_error(PyExc_KeyError, error.what());
  } catch (const MissingKey& error) {
    py::set_error(PyExc_KeyError, error.what());
  } catch (const text::JsonError& error) {
    py::set_error(PyExc_ValueError, to_str(error.what()));
  } catch (const std::system_error& error) {
    // Given a number and a text, OSError picks its own subclass: on Linux, 32 becomes a
    // BrokenPipeError. File system errors of the standard library come here too, as they derive
    // from `system_error`.
    py::set_error(PyExc_OSError, py::make_tuple(error.code().value(), to_str(error.what())));
  }
}

}  // namespace

void fill_protocol(py::module_& module) {
  module.attr("PROTOCOL_VERSION") = PROTOCOL_VERSION;
  module.attr("MAX_MESSAGE_SIZE") = MAX_MESSAGE_SIZE;
  module.attr("QV_IPC_READ_FD_ENV") = QV_IPC_READ_FD_ENV;
  module.attr("QV_IPC_WRITE_FD_ENV") = QV_IPC_WRITE_FD_ENV;
  module.attr("QV_IPC_READ_HANDLE_ENV") = QV_IPC_READ_HANDLE_ENV;
  module.attr("QV_IPC_WRITE_HANDLE_ENV") = QV_IPC_WRITE_HANDLE_ENV;

  error_type<ProtocolError>(module, "ProtocolError", "A frame is invalid or too large, or the pipe accepts no bytes.");
  error_type<EndOfStream>(module, "EndOfStream", "The other side has closed its end: how a conversation ends.");
  // pybind11 asks the translator that was registered last first, so this one comes before the
  // built-in one, which would make a RuntimeError of these.
  py::register_exception_translator(translate);

  module.def("read_ipc_fds_from_env", read_ipc_fds_from_env,
             "The descriptors from which this worker reads and to which it writes. KeyError outside a worker.");
}

}  // namespace qv_sdk::python
