#include "qv_sdk/worker.hpp"

#include "qv_sdk/python/bindings/bindings.hpp"
#include "qv_sdk/python/json.hpp"

namespace qv_sdk::python {
namespace {

using Connection = std::shared_ptr<WorkerConnection>;

/// Closes the stream, and returns a descriptor of our own for what it had open. The connection is used without the
/// interpreter's lock, so it can't go through a Python object.
platform::Descriptor take_descriptor(const py::object& stream) {
  platform::Descriptor descriptor = platform::duplicate(stream.attr("fileno")().cast<int>());
  stream.attr("close")();
  return descriptor;
}

/// An iterator over the messages that come. Like a generator, it is exhausted after any exception.
class Messages {
 public:
  explicit Messages(Connection connection) : connection_(std::move(connection)) {}

  Message next() {
    Connection connection = std::exchange(connection_, nullptr);
    if (!connection) {
      throw py::stop_iteration();
    }
    Message message;
    try {
      const WithoutGil released;
      message = connection->receive();
    } catch (const EndOfStream&) {
      throw py::stop_iteration();
    }
    connection_ = std::move(connection);
    return message;
  }

 private:
  Connection connection_;
};

}  // namespace

void fill_worker(py::module_& module) {
  py::module_::import("qv_sdk.protocol");  // for its errors

  py::class_<Messages>(module, "_Messages")
      .def("__iter__", [](py::object messages) { return messages; })
      .def("__next__", &Messages::next);

  const py::call_guard<WithoutGil> without_gil;
  py::class_<WorkerConnection, Connection>(module, "WorkerConnection", "A worker's two ends of the pipe to the core.")
      .def(py::init([](const Typed<"BinaryIO">& reader, const Typed<"BinaryIO">& writer) {
             return std::make_shared<WorkerConnection>(take_descriptor(reader), take_descriptor(writer));
           }),
           py::arg("reader"), py::arg("writer"),
           "Takes over two binary streams with a `fileno()`, of which nothing was read yet. The objects are closed.")
      .def_static("from_env", WorkerConnection::from_env,
                  "The ends that the core handed over. KeyError in a process that the core didn't start.")
      .def("send", &WorkerConnection::send, py::arg("message"), without_gil,
           "Writes one frame, from any thread. A message that is refused leaves the pipe as it was.")
      .def("receive", &WorkerConnection::receive, without_gil,
           "Waits for one frame. EndOfStream when the core is done.")
      .def(
          "messages", [](Connection connection) -> Typed<"Iterator[dict[str, Any]]"> {
            return py::cast(Messages(std::move(connection)));
          },
          "Each frame as it comes, until the core is done.")
      .def("close", &WorkerConnection::close, without_gil, "Closes both ends. A second call does nothing.");
}

}  // namespace qv_sdk::python
