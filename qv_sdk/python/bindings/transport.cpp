/*
 * Checks the request headers that a plug-in gives in Python, turns them into the JSON payload
 * stored with an Item, and reads such a payload back. Writing is strict: `to_transport` runs its
 * input through `checked_name` and `checked_value`, and the first bad entry ends it with a
 * RecordError. Reading is lenient: `stored_headers` drops what it can't use and returns the rest.
 */
#include "qv_sdk/transport.hpp"

#include "qv_sdk/python/bindings/bindings.hpp"
#include "qv_sdk/python/json.hpp"
#include "qv_sdk/python/record.hpp"
#include "qv_sdk/records.hpp"

namespace qv_sdk::python {
namespace {

using text::JsonObject;

// The type is tested first because `cast<Text>` on anything but a `str` would throw pybind11's
// cast error, not a RecordError that shows the name.
std::string checked_name(py::handle name) {
  if (!py::isinstance<py::str>(name)) {
    throw RecordError("header name must be a non-empty string, got " + from_str(py::repr(name)));
  }
  return checked_header_name(name.cast<Text>());
}

// The name serves only for the error text here and isn't checked itself.
std::string checked_value(py::handle name, py::handle value) {
  const std::string shown = from_str(py::repr(name));
  if (!py::isinstance<py::str>(value)) {
    throw RecordError("header " + shown + ": value must be a string, got " + type_name_of(value));
  }
  std::string text = value.cast<Text>();
  check_header_value(shown, text);
  return text;
}

struct HttpTransport {
  py::object referer = py::none();
  py::object cookies = py::none();
  py::object headers = py::none();

  JsonObject to_transport() const {
    JsonObject checked;
    if (truth_of(headers)) {
      if (!is_mapping(headers)) {
        throw RecordError("headers must be a dict, got " + type_name_of(headers));
      }
      for (const auto& [name, value] : py::dict(headers)) {
        // Checked in a statement of its own, since C++ leaves the order of evaluating arguments
        // open. An entry with a bad name and a bad value is thus reported for its value.
        std::string text = checked_value(name, value);
        checked.set(checked_name(name), std::move(text));
      }
    }
    if (!referer.is_none()) {
      checked.set("referer", checked_value(py::str("referer"), referer));
    }
    // Errors use the field's name, but the header is stored as `cookie`: a value of 5 gives
    // "header 'cookies': value must be a string, got int".
    if (!cookies.is_none()) {
      checked.set("cookie", checked_value(py::str("cookies"), cookies));
    }
    return {{"headers", std::move(checked)}};
  }
};

// Whatever isn't a mapping counts as an empty one, so a payload of None, or one whose `headers` is
// missing or a list, yields no headers.
py::dict entries_of(const py::object& value) { return is_mapping(value) ? py::dict(value) : py::dict(); }

/// Converts only what may be a header, so that nothing else in the payload can make this throw.
JsonObject stored_headers(const py::object& transport) {
  JsonObject headers;
  // Names go through `str()`, and numbers are let in as values: of `{1: 2, "a": None}`, only "1"
  // with 2 is handed on to `headers_of`.
  for (const auto& [name, value] : entries_of(entries_of(transport).attr("get")("headers"))) {
    if (py::isinstance<py::str>(value) || py::isinstance<py::int_>(value) || py::isinstance<py::float_>(value)) {
      headers.set(from_str(py::str(name)), to_json(value));
    }
  }
  return headers_of(JsonObject{{"headers", std::move(headers)}});
}

}  // namespace

void fill_transport(py::module_& module) {
  py::module_::import("qv_sdk.records");  // for its error
  module.attr("RESERVED_HEADERS") = frozenset_of(RESERVED_HEADERS);

  record<HttpTransport>(
      module, "HttpTransport", "The request headers that an Item needs: `Item(..., transport=HttpTransport(page))`.",
      {{"referer", "str | None", &HttpTransport::referer, "the value of Referer", OPTIONAL},
       {"cookies", "str | None", &HttpTransport::cookies, "the whole value of Cookie, as one text", OPTIONAL},
       {"headers", "Mapping[str, str] | None", &HttpTransport::headers,
        "a dict of further ones, none of them in RESERVED_HEADERS", OPTIONAL}})
      .def("to_transport", &HttpTransport::to_transport,
           "As it is stored with the Item. Raises RecordError for a header that may not be sent, and so does `emit`.");
  module.def("headers_of", stored_headers, py::arg("transport"),
             "The headers of a stored payload. Whatever is malformed or can't be sent safely is left out.");
}

}  // namespace qv_sdk::python
