#pragma once

#include <functional>
#include <string>
#include <typeinfo>
#include <utility>
#include <vector>

#include "qv_sdk/protocol.hpp"
#include "qv_sdk/python/convert.hpp"

/// Makes a C++ struct a Python record: built by position or by name, immutable, equal by value, with a repr.
///
///   struct Group {
///     std::string id;
///     std::string name;
///     std::optional<std::string> parent;
///   };
///
///   record<Group>(module, "Group", "A virtual folder, such as a gallery or an album.",
///                 {{"id", &Group::id, "names the group in its project"},
///                  {"name", &Group::name, "what a person reads"},
///                  {"parent", &Group::parent, "the id of the group that holds this one", OPTIONAL}});
///
/// A field that can hold any JSON value or any Python object also names its type, for Python's type checkers:
///
///   {"size", "int | None", &Probe::size, "the bytes that it leads to", OPTIONAL}
///
/// An optional field that is left out gets the struct's default value, a new one for each record. A struct that refuses
/// some values has a member `void check()`, which is called once all fields are set. `record` returns the class, so
/// that methods can be added to it. A value that a field can't hold raises TypeError, or the record's own error if it
/// has one: `record<Group, RecordError>`.
namespace qv_sdk::python {

/// A type as it stands in signatures. Each % in the text stands for the next of the classes. Records store it in this
/// form: only the build needs the whole text, and a worker's start shouldn't pay for it.
struct TypeText {
  const char* text;
  const std::type_info* const* classes = nullptr;
};

template <class Value>
TypeText type_text() {
  static constexpr auto NAME = py::detail::make_caster<InPython<Value>>::name;
  static constexpr auto CLASSES = NAME.types();
  return {NAME.text, CLASSES.data()};
}

/// Returns a dict with the types of a record's fields, by their names. Returns None for any other class.
py::object field_types(py::handle type);

/// The part of a record that doesn't depend on its C++ type: the fields' names, and the Python methods that go by them.
class RecordShape {
 public:
  explicit RecordShape(const char* type) : type_(type) {}

  /// Adds a field. `default_value` is its default value, as the documentation shows it, or null if the field is
  /// required.
  void add(const char* name, TypeText type, const char* doc, py::object default_value);

  /// Returns the class's docstring, with a line for each field.
  std::string documentation(const char* doc) const;

  /// Adds to the class what goes by the values of the fields: comparison, hash, repr, copying, `copy.replace` and
  /// `match`.
  void add_methods(const py::object& type) const;

  /// Returns the argument for each field, or null for one that was left out. Throws the TypeError that a Python
  /// function would.
  std::vector<py::object> bind(const py::args& by_position, const py::kwargs& by_name) const;

  /// Returns the message for a value that the field can't hold; `what` shows or describes it.
  std::string refusal(std::size_t field, const std::string& what) const;

 private:
  struct Field {
    std::string name;
    py::str keyword;
    TypeText type;
    const char* doc;
    py::object default_value;
  };

  std::string type_;
  std::vector<Field> fields_;
};

enum class Presence { REQUIRED, OPTIONAL };
using enum Presence;

/// Converts a member of a record to Python and back. A vector becomes a tuple, so that nobody expects to change the
/// record through it.
template <class Value>
struct Member {
  static py::object get(const Value& value) { return to_python(value); }
  static Value from_python(py::handle value) { return value.cast<InPython<Value>>(); }
};

template <class Element>
struct Member<std::vector<Element>> {
  static py::object get(const std::vector<Element>& values) { return tuple_of(values); }
  static std::vector<Element> from_python(py::handle values) {
    const auto elements = values.cast<std::vector<InPython<Element>>>();
    return {elements.begin(), elements.end()};
  }
};

/// Returns `copy`, which is made of a record's value, in a form that refuses every change at any depth.
py::object read_only(py::object copy);

/// For a field that accepts any value, and stores whether it is true.
inline bool truth_of(py::handle value) { return py::bool_(py::reinterpret_borrow<py::object>(value)); }

/// A plug-in's answer to the core. If it can't be encoded, the line that builds it raises ValueError.
template <class T>
struct Answer : T {
  void check() const { encode_plugin_value(this->to_dict()); }
};

template <class Value>
constexpr bool HOLDS_ANYTHING = std::is_same_v<Value, text::Json> || std::is_same_v<Value, text::JsonArray> ||
                                std::is_same_v<Value, py::object> || std::is_same_v<Value, std::vector<py::object>>;

/// `Owner` is `T` or a base of it.
template <class T>
struct Field {
  template <class Value, class Owner>
    requires(!HOLDS_ANYTHING<Value>)
  Field(const char* name, Value Owner::* member, const char* doc, Presence presence = REQUIRED,
        Value (*from_python)(py::handle) = Member<Value>::from_python)
      : Field(name, type_text<Value>(), member, doc, presence, from_python) {}

  template <class Value, class Owner>
  Field(const char* name, const char* type, Value Owner::* member, const char* doc, Presence presence = REQUIRED,
        Value (*from_python)(py::handle) = Member<Value>::from_python)
      : Field(name, TypeText{type}, member, doc, presence, from_python) {}

  template <class Value, class Owner>
  Field(const char* name, TypeText type, Value Owner::* member, const char* doc, Presence presence,
        Value (*from_python)(py::handle))
      : name(name),
        type(type),
        doc(doc),
        presence(presence),
        is_copied(!std::is_same_v<Value, py::object>),
        get([member](const T& record) { return Member<Value>::get(record.*member); }),
        set([member, from_python](T& record, py::handle value) { record.*member = from_python(value); }) {}

  const char* name;
  TypeText type;
  const char* doc;
  Presence presence;
  bool is_copied;  ///< whether `get` makes a copy, rather than handing back the plug-in's own object
  std::function<py::object(const T&)> get;
  std::function<void(T&, py::handle)> set;
};

template <class T, class Error = py::type_error>
py::class_<T> record(py::module_& module, const char* name, const char* doc, const std::vector<Field<T>>& fields) {
  py::options in_help;
  in_help.disable_function_signatures();  // the class has one, and those of its methods would bury it

  RecordShape shape(name);
  for (const Field<T>& field : fields) {
    shape.add(field.name, field.type, field.doc, field.presence == OPTIONAL ? field.get(T{}) : py::object());
  }
  py::class_<T> type(module, name, shape.documentation(doc).c_str());
  for (const Field<T>& field : fields) {
    const auto get = [value_in = field.get, is_copied = field.is_copied](const T& record) {
      return is_copied ? read_only(value_in(record)) : value_in(record);
    };
    type.def_property_readonly(field.name, py::cpp_function(get, py::name(field.name)), field.doc);
  }
  shape.add_methods(type);
  type.def(py::init([fields, shape](const py::args& by_position, const py::kwargs& by_name) {
    const std::vector<py::object> values = shape.bind(by_position, by_name);
    T record{};
    for (std::size_t i = 0; i < fields.size(); ++i) {
      try {
        if (values[i]) {
          fields[i].set(record, values[i]);
        }
      } catch (const py::cast_error&) {
        throw Error(shape.refusal(i, from_str(py::repr(values[i]))));
      } catch (const py::reference_cast_error&) {  // None in the place of a record
        throw Error(shape.refusal(i, from_str(py::repr(values[i]))));
      } catch (const py::builtin_exception& error) {
        if constexpr (std::is_same_v<Error, py::type_error>) {
          throw;
        }
        throw Error(shape.refusal(i, "this") + ": " + error.what());
      }
    }
    if constexpr (requires { record.check(); }) {
      record.check();
    }
    return record;
  }));
  return type;
}

}  // namespace qv_sdk::python
