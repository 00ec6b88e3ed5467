#include "qv_sdk/python/convert.hpp"

#include "qv_sdk/text/utf8.hpp"

namespace qv_sdk::python {
namespace {

template <class T>
T made(PyObject* object) {
  if (object == nullptr) {
    throw py::error_already_set();
  }
  return py::reinterpret_steal<T>(object);
}

}  // namespace

std::string from_str(const py::str& text) {
  return made<py::bytes>(PyUnicode_AsEncodedString(text.ptr(), "utf-8", "surrogatepass"));
}

py::str to_str(std::string_view text) {
  if (text::is_utf8(text)) {
    return text;
  }
  std::u32string points;
  while (!text.empty()) {
    points += text::take_first(text);
  }
  return made<py::str>(PyUnicode_FromKindAndData(PyUnicode_4BYTE_KIND, points.data(), std::ssize(points)));
}

void name_public(py::module_& module, std::initializer_list<std::string_view> names) {
  module.attr("__all__") = list_of(names);
}

}  // namespace qv_sdk::python
