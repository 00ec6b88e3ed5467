#include "qv_sdk/python/convert.hpp"

#include <thread>

#include "qv_sdk/text/utf8.hpp"

namespace qv_sdk::python {

std::string from_str(const py::str& text) {
  return steal_or_throw<py::bytes>(PyUnicode_AsEncodedString(text.ptr(), "utf-8", "surrogatepass"));
}

py::str to_str(std::string_view text) {
  if (text::is_utf8(text)) {
    return text;
  }
  std::u32string points;
  while (!text.empty()) {
    points += text::take_first(text);
  }
  return steal_or_throw<py::str>(PyUnicode_FromKindAndData(PyUnicode_4BYTE_KIND, points.data(), std::ssize(points)));
}

std::string type_name_of(py::handle value) { return py::type::of(value).attr("__name__").cast<Text>(); }

WithoutGil::~WithoutGil() {
  try {
    PyEval_RestoreThread(thread_);
  } catch (...) {
    // The interpreter is shutting down, and ends a daemon thread that asks for the lock by unwinding its stack. That
    // would release Python objects without the lock, so the thread stays here until the process is gone.
    while (true) {
      std::this_thread::sleep_for(std::chrono::hours(1));
    }
  }
}

void raise_as(py::handle type, const std::exception& error) {
  const py::object raised = type(to_str(error.what()));
  if (dynamic_cast<const std::nested_exception*>(&error) != nullptr) {
    try {
      py::cpp_function([&error] { std::rethrow_if_nested(error); })();  // only a call runs the exception translators
    } catch (const py::error_already_set& cause) {
      raised.attr("__cause__") = cause.value();
    }
  }
  py::set_error(type, raised);
}

void lazy_patterns(py::module_& module, std::initializer_list<LazyPattern> patterns) {
  py::dict table;
  for (const auto& [name, expression, flag] : patterns) {
    table[name] = py::make_tuple(expression, flag);
  }
  module.attr("__getattr__") = py::module_::import("qv_sdk._lazy_patterns").attr("finder")(module, table);
}

void set_public_names(py::module_& module, std::initializer_list<std::string_view> names) {
  module.attr("__all__") = list_of(names);
}

}  // namespace qv_sdk::python
