/*
 * Gives Python the records that describe one fetch and its outcome, and the functions that turn
 * them and failures into dicts for JSON and back. Orders and outcomes are bound straight from the
 * library's structs. Failures start as Python exceptions instead, so `native` first rebuilds each
 * as a TransferError, on which the library's functions then work. `fill_work` imports the module
 * with the error classes before it adds either group.
 */
#include "qv_sdk/work.hpp"

#include "qv_sdk/python/bindings/bindings.hpp"
#include "qv_sdk/python/json.hpp"
#include "qv_sdk/python/record.hpp"

namespace qv_sdk::python {
namespace {

using namespace work;
using namespace py::literals;
using text::JsonObject;

void add_orders(py::module_& module) {
  constexpr const char* KEY = "that of the file's Item";
  record<WorkOrder>(module, "WorkOrder", "All that it takes to fetch one address once.",
                    {{"key", &WorkOrder::key, KEY},
                     {"url", &WorkOrder::url, "the address"},
                     {"destination_root", &WorkOrder::destination_root, "the folder in which the file lands"},
                     {"relative_path", &WorkOrder::relative_path, "its path in there"},
                     {"transport", &WorkOrder::transport, "the flattened payload for its protocol", OPTIONAL},
                     {"known", &WorkOrder::known, "handed on to the decision on the headers", OPTIONAL},
                     {"part_path", &WorkOrder::part_path, "the partial file of an earlier attempt", OPTIONAL},
                     {"resume", &WorkOrder::resume, "what the protocol needs to continue that file", OPTIONAL}})
      .def("to_wire", &WorkOrder::to_wire, "As a dict that JSON can hold.")
      .def_static("from_wire", WorkOrder::from_wire, "payload"_a, "Reads that back. Raises KeyError.");

  // The class objects of the three outcomes are kept because the union below is built from them.
  const py::object completed =
      record<Completed>(module, "Completed", "The file has arrived whole, or was there already.",
                        {{"key", &Completed::key, KEY},
                         {"path", &Completed::path, "where it stands"},
                         {"size", &Completed::size, "all its bytes"},
                         {"resumed", &Completed::resumed, "whether a partial file was continued"},
                         {"resume", &Completed::resume, "the protocol's state after this attempt", OPTIONAL},
                         {"recognised", &Completed::recognised, "whether nothing had to be fetched", OPTIONAL}});
  const py::object filtered = record<Filtered>(
      module, "Filtered", "The plug-in has refused the file on its headers, for good.",
      {{"key", &Filtered::key, KEY}, {"reason", &Filtered::reason, "its i18n key for that", OPTIONAL}});
  const py::object redirected =
      record<Redirected>(module, "Redirected", "The address has moved. That is no failure, and it wasn't followed.",
                         {{"key", &Redirected::key, KEY},
                          {"url", &Redirected::url, "the new one"},
                          {"drop_cookies", &Redirected::drop_cookies, "whether it is on another host"}});
  // Python's own `|` on classes makes this union, so it serves in annotations and in `isinstance`
  // alike.
  module.attr("AttemptOutcome") = completed | filtered | redirected;

  module.def("outcome_to_wire", outcome_to_wire, "outcome"_a, "An AttemptOutcome as a dict that JSON can hold.");
  // It gets nothing but the payload, which alone must tell the three classes apart.
  module.def("outcome_from_wire", outcome_from_wire, "payload"_a, "Reads that back. Raises KeyError or ValueError.");
}

/// Converts an error that a plug-in has raised: a class of `work.py`, with parameters of any type.
TransferError native(const py::object& error) {
  JsonObject params;
  for (const auto& [name, value] : py::dict(error.attr("params"))) {
    params.set(from_str(py::str(name)), to_json_or_repr(value));
  }
  return TransferError(from_str(py::str(error.attr("key"))), std::move(params));
}

void add_failures(py::module_& module) {
  // `what()` points into a temporary that is gone after this statement, so the text is copied. The
  // step through `std::string` is needed because a bare `const char*` would fit two constructors
  // of Text equally well.
  module.def("log_line", [](const py::object& error) { return Text(std::string(native(error).what())); });
  module.def("in_short", [](const py::object& error) { return Text(in_short(native(error))); });
  module.def("normalised", normalised);
  // The caller says which kind of failure it is. `retry_after` counts only for a transient one:
  // with False and 30.0, the 30.0 is ignored. For a transient one, the key and the converted
  // parameters move into a TransientError together with the delay, where None means that no delay
  // is given.
  module.def("failure_to_wire", [](const py::object& error, bool is_transient, std::optional<double> retry_after) {
    const TransferError failure = native(error);
    return is_transient ? failure_to_wire(TransientError(failure.key(), failure.params(), retry_after))
                        : failure_to_wire(failure);
  });
  // Reads the payload into a failure and writes that out again, so the result has the form that
  // `failure_to_wire` produces. One lambda is enough for the visit, since each alternative can be
  // taken as a `const TransferError&`.
  module.def("well_formed", [](const JsonObject& payload) {
    return std::visit([](const TransferError& failure) { return failure_to_wire(failure); },
                      failure_from_wire(payload));
  });
}

}  // namespace

void fill_work(py::module_& module) {
  py::module_::import("qv_sdk.protocol");  // for its errors
  add_orders(module);
  add_failures(module);
}

}  // namespace qv_sdk::python
