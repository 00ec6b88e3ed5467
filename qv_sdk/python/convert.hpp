#pragma once

#include <pybind11/pybind11.h>
#include <pybind11/stl.h>
#include <pybind11/stl/filesystem.h>
#include <pybind11/typing.h>

#include <algorithm>
#include <exception>
#include <initializer_list>
#include <optional>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>
#include <vector>

#include "qv_sdk/text/enumeration.hpp"

/// Converts values between C++ and Python. Texts from a plug-in never use pybind11's own conversion, which accepts
/// bytes as text and fails on a lone surrogate. Surrogates come with file names and broken pages, and a function that
/// never fails in the core must not fail in a plug-in.
namespace qv_sdk::python {

namespace py = pybind11;

/// Takes over the new object that a function of Python's C API has returned. If that is null, throws Python's error.
template <class T>
T steal_or_throw(PyObject* object) {
  if (object == nullptr) {
    throw py::error_already_set();
  }
  return py::reinterpret_steal<T>(object);
}

/// Releases the interpreter's lock while this object exists, so that other threads can run Python. Required around all
/// native code that may block.
class WithoutGil {
 public:
  WithoutGil() = default;
  WithoutGil(const WithoutGil&) = delete;
  WithoutGil& operator=(const WithoutGil&) = delete;
  ~WithoutGil();

 private:
  PyThreadState* thread_ = PyEval_SaveThread();
};

/// The content of any Python `str`, without loss, in the form that `text/utf8.hpp` describes.
struct Text : std::string {
  Text() = default;
  Text(std::string text) : std::string(std::move(text)) {}
  Text(std::string_view text) : std::string(text) {}
};

template <std::size_t SIZE>
struct TypeName {
  consteval TypeName(const char (&name)[SIZE]) { std::ranges::copy(name, text); }
  char text[SIZE]{};
};

/// A Python object with a more exact type in signatures: `Typed<"Mapping[str, str]">`.
template <TypeName NAME, class Object = py::object>
struct Typed : Object {
  using Object::Object;
  Typed(Object object) : Object(std::move(object)) {}
  // NOLINTNEXTLINE(readability-identifier-naming): pybind11 knows it by this name
  static bool check_(py::handle value) { return py::isinstance<Object>(value); }
};

/// A list of JSON objects.
using Dicts = Typed<"list[dict[str, Any]]">;

std::string from_str(const py::str& text);
py::str to_str(std::string_view text);

/// Returns the name of the value's class.
std::string type_name_of(py::handle value);

/// The type as which a `T` is passed to and from Python: `Text` in the place of any text.
template <class T>
struct PythonForm : std::conditional<std::is_convertible_v<const T&, std::string_view>, Text, T> {};
template <class T>
struct PythonForm<std::optional<T>> : std::type_identity<std::optional<typename PythonForm<T>::type>> {};
template <class T>
using InPython = typename PythonForm<std::remove_cvref_t<T>>::type;

template <class T>
py::object to_python(const T& value) {
  if constexpr (std::is_base_of_v<py::object, T>) {
    return value;
  } else {
    return py::cast(InPython<T>(value));
  }
}

/// Wraps a function of the library in the form that `module.def` takes.
template <class Result, class... Parameters>
auto wrap(Result (*function)(Parameters...)) {
  return [function](const InPython<Parameters>&... arguments) { return InPython<Result>(function(arguments...)); };
}

template <class Result, class Object, class... Parameters>
auto wrap(Result (Object::*method)(Parameters...)) {
  return [method](Object& object, InPython<Parameters>&&... arguments) {
    return (object.*method)(std::move(arguments)...);
  };
}

py::list list_of(const auto& values) {
  py::list list;
  for (const auto& value : values) {
    list.append(to_python(value));
  }
  return list;
}
auto tuple_of(const auto& values) {
  return py::typing::Tuple<InPython<decltype(*std::begin(values))>, py::ellipsis>(list_of(values));
}
py::frozenset frozenset_of(const auto& values) { return list_of(values); }

/// Returns a read-only mapping, made from rows of a key and a value.
py::object mapping_of(const auto& rows) {
  py::dict mapping;
  for (const auto& [key, value] : rows) {
    mapping[to_python(key)] = to_python(value);
  }
  return py::handle(reinterpret_cast<PyObject*>(&PyDictProxy_Type))(mapping);
}

/// Adds a constant to the module for each member of an enumeration, named by its text in capitals.
template <text::Enumeration E>
void member_constants(py::module_& module) {
  for (const std::string_view name : text::TEXTS<E>) {
    module.attr(py::str(name).attr("upper")()) = *text::member_of<E>(name);
  }
}

/// Sets what `from module import *` imports.
void set_public_names(py::module_& module, std::initializer_list<std::string_view> names);

struct LazyPattern {
  const char* name;
  std::string_view expression;
  const char* flag = "NOFLAG";  ///< a constant of `re`
};

/// Adds compiled regular expressions to the module. Each is compiled when it is first used, since importing `re` takes
/// longer than the rest of the package together.
void lazy_patterns(py::module_& module, std::initializer_list<LazyPattern> patterns);

/// The Python class for a C++ type, or null before a module has created it. It is never destroyed.
template <class T>
inline py::handle python_class;

/// Adds a class for an enumeration to the module. Its members equal their texts, and are named by them in capitals.
/// Without such a class, a member is passed to Python as its plain text.
template <text::Enumeration E>
void enumeration(py::module_& module, const char* name, const char* doc) {
  const py::object make = py::module_::import("qv_sdk._text_enum").attr("text_enum");
  module.attr(name) = python_class<E> = make(module.attr("__name__"), name, doc, tuple_of(text::TEXTS<E>)).release();
}

/// Sets Python's current error to a `type` with the text of `error`. An exception that is nested in `error` becomes its
/// `__cause__`.
void raise_as(py::handle type, const std::exception& error);

/// Adds a class derived from `base` to the module. An `Error` that is thrown reaches plug-ins as this class.
template <class Error>
void error_type(py::module_& module, const char* name, const char* doc, py::handle base = PyExc_Exception) {
  module.attr(name) = python_class<Error> = py::exception<Error>(module, name, base).release();
  python_class<Error>.attr("__doc__") = doc;
  py::register_exception_translator([](std::exception_ptr thrown) {
    try {
      std::rethrow_exception(std::move(thrown));
    } catch (const Error& error) {
      raise_as(python_class<Error>, error);
    }
  });
}

/// An enumeration's type in signatures: the texts that it accepts. An enumeration with a class specialises this.
template <text::Enumeration E>
inline constexpr auto SIGNATURE_TYPE = [] {
  constexpr std::string_view BEGIN = "Literal[";
  constexpr std::size_t LENGTH = [=] {
    std::size_t length = BEGIN.size();
    for (const std::string_view text : text::TEXTS<E>) {
      length += text.size() + std::string_view("'', ").size();
    }
    return length - 1;  // the last comma and blank make room for the bracket
  }();
  py::detail::descr<LENGTH> name;
  char* end = std::ranges::copy(BEGIN, name.text).out;
  for (const std::string_view text : text::TEXTS<E>) {
    end = std::ranges::copy(std::string_view(end == name.text + BEGIN.size() ? "'" : ", '"), end).out;
    end = std::ranges::copy(text, end).out;
    *end++ = '\'';
  }
  *end = ']';
  return name;
}();

}  // namespace qv_sdk::python

namespace pybind11::detail {

template <qv_sdk::python::TypeName NAME, class Object>
struct handle_type_name<qv_sdk::python::Typed<NAME, Object>> {
  // NOLINTNEXTLINE(readability-identifier-naming): pybind11 knows it by this name
  static constexpr auto name = const_name(NAME.text);
};

template <>
struct type_caster<qv_sdk::python::Text> {
  PYBIND11_TYPE_CASTER(qv_sdk::python::Text, const_name("str"));

  bool load(handle source, bool /*convert*/) {
    if (!isinstance<str>(source)) {
      return false;
    }
    value = qv_sdk::python::from_str(reinterpret_borrow<str>(source));
    return true;
  }

  static handle cast(std::string_view text, return_value_policy /*policy*/, handle /*parent*/) {
    return qv_sdk::python::to_str(text).release();
  }
};

template <qv_sdk::text::Enumeration E>
struct type_caster<E> {
  PYBIND11_TYPE_CASTER(E, qv_sdk::python::SIGNATURE_TYPE<E>);

  bool load(handle source, bool convert) {
    make_caster<qv_sdk::python::Text> text;
    const auto member =
        text.load(source, convert) ? qv_sdk::text::member_of<E>(cast_op<qv_sdk::python::Text&>(text)) : std::nullopt;
    value = member.value_or(E{});
    return member.has_value();
  }

  static handle cast(E member, return_value_policy /*policy*/, handle /*parent*/) {
    const str text = qv_sdk::text::text_of(member);
    return (qv_sdk::python::python_class<E> ? qv_sdk::python::python_class<E>(text) : object(text)).release();
  }
};

}  // namespace pybind11::detail
