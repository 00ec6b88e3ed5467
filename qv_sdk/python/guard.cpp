#include "qv_sdk/python/guard.hpp"

#include <fmt/format.h>

#include "qv_sdk/python/convert.hpp"
#include "qv_sdk/python/log_lines.hpp"
#include "qv_sdk/text/split.hpp"
#include "qv_sdk/text/trim.hpp"

namespace qv_sdk::python {
namespace {

using py::detail::function_record;

/// Gives access to `dispatcher`, by which Python enters every function of pybind11's.
struct Pybind : py::cpp_function {
  using cpp_function::dispatcher;
};

/// Casts a function to the type under which Python stores C functions of every kind.
PyCFunction as_c_function(PyCFunctionWithKeywords function) {
  return reinterpret_cast<PyCFunction>(reinterpret_cast<void (*)()>(function));
}

std::string class_name_of(const function_record& function) { return function.scope.attr("__name__").cast<Text>(); }

std::string name_of(const function_record& function) {
  if (function.is_constructor) {
    return class_name_of(function);
  }
  return function.is_method ? fmt::format("{}.{}", class_name_of(function), function.name) : function.name;
}

/// Returns "key: str, params: dict" from the signature "(self: RunContext, key: str, params: dict) -> None".
std::string_view parameters_of(const function_record& function) {
  std::string_view parameters = std::string_view(function.signature).substr(1);
  parameters = parameters.substr(0, parameters.rfind(") -> "));
  if (function.is_method) {
    text::consume_until(parameters, ",");
  }
  return text::trim(parameters);
}

/// Returns the types of the arguments, never their values: those may be secrets, and the message may reach a log.
std::string argument_types_of(const function_record& function, py::handle by_position, py::handle by_name) {
  const auto type_name = [](py::handle value) { return value.is_none() ? "None" : type_name_of(value); };
  std::vector<std::string> types;
  for (const py::handle value : by_position) {
    types.push_back(type_name(value));
  }
  if (function.is_method) {
    types.erase(types.begin());
  }
  for (const auto& [name, value] : by_name ? by_name.cast<py::dict>() : py::dict()) {
    types.push_back(fmt::format("{}={}", from_str(py::str(name)), type_name(value)));
  }
  return fmt::to_string(fmt::join(types, ", "));
}

bool has_valid_self(const function_record& method, PyObject* by_position) {
  auto* const owner = reinterpret_cast<PyTypeObject*>(method.scope.ptr());
  return PyTuple_GET_SIZE(by_position) > 0 && PyObject_TypeCheck(PyTuple_GET_ITEM(by_position, 0), owner) != 0;
}

/// Whether pybind11 has refused the arguments. Only the message tells that from a TypeError of the function's own.
bool is_list_of_overloads(const function_record& function, const py::error_already_set& error) {
  return error.matches(PyExc_TypeError) &&
         from_str(py::str(error.value())).starts_with(fmt::format("{}(): incompatible ", function.name));
}

py::object call(PyObject* capsule, PyObject* by_position, PyObject* by_name) {
  const auto& function = *py::reinterpret_borrow<py::capsule>(capsule).get_pointer<function_record>();
  if (function.is_method && !has_valid_self(function, by_position)) {
    throw py::type_error(
        fmt::format("{}() must be called on an instance of {}", name_of(function), class_name_of(function)));
  }
  if (PyObject* const result = Pybind::dispatcher(capsule, by_position, by_name)) {
    return py::reinterpret_steal<py::object>(result);
  }
  if (py::error_already_set error; !is_list_of_overloads(function, error)) {
    error.restore();
    return {};
  }
  py::set_error(PyExc_TypeError,
                to_str(fmt::format("{}() takes ({}), but was given ({})", name_of(function), parameters_of(function),
                                   argument_types_of(function, by_position, by_name))));
  return {};
}

PyObject* call_guarded(PyObject* capsule, PyObject* by_position, PyObject* by_name) {
  try {
    py::object result = call(capsule, by_position, by_name);
    forward_log_lines();
    return result.release().ptr();
  } catch (const std::exception&) {
    py::detail::try_translate_exceptions();
    return nullptr;
  }
}

/// Leaves a value as it is if it isn't a function of pybind11's.
void guard_function(py::handle value) {
  const py::handle function = py::detail::get_function(value);
  if (PyCFunction_Check(function.ptr()) &&
      PyCFunction_GET_FUNCTION(function.ptr()) == as_c_function(Pybind::dispatcher)) {
    reinterpret_cast<PyCFunctionObject*>(function.ptr())->m_ml->ml_meth = as_c_function(call_guarded);
  }
}

/// pybind11 calls a class's `operator_new` only to pass C++ an object whose `__init__` hasn't run.
void* refuse_uninitialised(std::size_t /*size*/) {
  throw py::type_error("this object isn't built yet: call super().__init__() before using it");
}

void guard_class(PyTypeObject* type) {
  py::detail::get_type_info(type)->operator_new = refuse_uninitialised;
  for (const auto& [name, member] : py::reinterpret_borrow<py::dict>(type->tp_dict)) {
    if (Py_IS_TYPE(member.ptr(), &PyProperty_Type)) {
      guard_function(member.attr("fget"));
    } else if (Py_IS_TYPE(member.ptr(), &PyStaticMethod_Type)) {
      guard_function(member.attr("__func__"));
    } else {
      guard_function(member);
    }
  }
}

}  // namespace

void guard_calls(const py::module_& module) {
  for (const auto& [name, value] : module.attr("__dict__").cast<py::dict>()) {
    if (Py_IS_TYPE(value.ptr(), py::detail::get_internals().default_metaclass)) {
      guard_class(reinterpret_cast<PyTypeObject*>(value.ptr()));
    } else {
      guard_function(value);
    }
  }
}

}  // namespace qv_sdk::python
