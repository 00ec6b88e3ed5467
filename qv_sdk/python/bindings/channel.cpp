/*
 * Binds the buffer that collects a context's frames, and lets Python read the frames that are due
 * as dicts. Python holds the buffer through a shared pointer, so a context built on it can keep it
 * alive too.
 */
#include "qv_sdk/channel.hpp"

#include "qv_sdk/python/bindings/bindings.hpp"
#include "qv_sdk/python/json.hpp"

namespace qv_sdk::python {
namespace {

std::vector<Message> take_decoded(OutboundBuffer& buffer) {
  std::vector<Message> messages;
  FrameBuffer frames;
  // Expects one whole message in each frame, since it reads exactly one after each that it adds.
  // No Python object is made here, so it can run without the interpreter's lock.
  for (const std::string& frame : buffer.take()) {
    frames.add(frame);
    messages.push_back(frames.read_message());
  }
  return messages;
}

}  // namespace

void fill_channel(py::module_& module) {
  const py::call_guard<WithoutGil> without_gil;
  py::class_<OutboundBuffer, std::shared_ptr<OutboundBuffer>>(
      module, "OutboundBuffer",
      "Holds what a context says until it is sent. `serve` has its own; a test of a plug-in builds a context on one.")
      .def(py::init<>())
      .def("flush_records", &OutboundBuffer::flush_records, without_gil,
           "Makes the records that were emitted due at once.")
      .def("close", &OutboundBuffer::close, without_gil,
           "Makes all frames due at once. From now on, adding a frame never blocks.")
      .def("take", take_decoded, without_gil, "The frames that are due, as dicts.");
}

}  // namespace qv_sdk::python
