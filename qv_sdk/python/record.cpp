/*
 * Gives a bound class its behaviour as a record, working from a list of fields instead of its C++
 * type. Fields are added first; the docstring and the Python methods are then made from the
 * finished list, and each later call of the class goes through `bind`. The order of the fields
 * ties these steps together: `__match_args__`, the stored types and the bound values pair up by
 * index.
 */
#include "qv_sdk/python/record.hpp"

#include <algorithm>
#include <unordered_map>

namespace qv_sdk::python {
namespace {

/// The types of the fields, by the record's class. Classes are never destroyed.
std::unordered_map<const PyObject*, std::vector<TypeText>> types_of_records;

// Takes its own copy of `type`, so stepping `classes` forward leaves the stored one at its start
// for the next call. With one class, `tuple[%, ...]` becomes `tuple[package.Name, ...]`.
std::string with_class_names(TypeText type) {
  std::string text;
  for (const char character : std::string_view(type.text)) {
    if (character == '%') {
      const py::handle python_type = py::detail::get_type_handle(**type.classes++, true);
      text += from_str(python_type.attr("__module__")) + "." + from_str(python_type.attr("__name__"));
    } else {
      text += character;
    }
  }
  return text;
}

}  // namespace

py::object field_types(py::handle type) {
  // `[]` would add an empty entry and make an ordinary class pass for a record. The match is by
  // exact class, so a Python subclass of a record gives None.
  const auto found = types_of_records.find(type.ptr());
  if (found == types_of_records.end()) {
    return py::none();
  }
  py::dict texts;
  for (std::size_t i = 0; i < found->second.size(); ++i) {
    texts[type.attr("__match_args__")[py::int_(i)]] = with_class_names(found->second[i]);
  }
  return texts;
}

py::object read_only(py::object copy) {
  if (!py::isinstance<py::dict>(copy) && !py::isinstance<py::list>(copy) && !py::isinstance<py::tuple>(copy)) {
    return copy;
  }
  return py::module_::import("qv_sdk._read_only").attr("read_only")(copy);
}

void RecordShape::add(const char* name, TypeText type, const char* doc, py::object default_value) {
  fields_.push_back({name, name, type, doc, std::move(default_value)});
}

std::vector<py::object> RecordShape::bind(const py::args& by_position, const py::kwargs& by_name) const {
  const auto refuse_call = [this](const std::string& problem) { throw py::type_error(type_ + "() " + problem); };

  if (by_position.size() > fields_.size()) {
    refuse_call("takes " + std::to_string(fields_.size()) + " arguments but " + std::to_string(by_position.size()) +
                " were given");
  }
  std::vector<py::object> values(fields_.size());
  std::size_t named = 0;
  // Keywords are looked at before positions, so that a field given both ways is noticed. For
  // fields id, name and an optional parent, the call `("g1", name="Trips")` gives g1, Trips and
  // null; the null tells the caller to leave the struct's own default in place.
  for (std::size_t i = 0; i < fields_.size(); ++i) {
    const Field& field = fields_[i];
    if (named < by_name.size() && by_name.contains(field.keyword)) {
      if (i < by_position.size()) {
        refuse_call("got multiple values for argument '" + field.name + "'");
      }
      values[i] = by_name[field.keyword];
      ++named;
    } else if (i < by_position.size()) {
      values[i] = by_position[i];
    } else if (!field.default_value) {
      refuse_call("missing required argument '" + field.name + "'");
    }
  }
  // Fewer matches than keywords means that some keyword names no field; only then is it searched
  // for.
  if (named < by_name.size()) {
    for (const auto& [name, value] : by_name) {
      const auto is_field = [&](const Field& field) { return name.equal(field.keyword); };
      if (std::ranges::none_of(fields_, is_field)) {
        refuse_call("got an unexpected keyword argument " + std::string(py::repr(name)));
      }
    }
  }
  return values;
}

std::string RecordShape::refusal(std::size_t field, const std::string& what) const {
  return type_ + "() doesn't take " + what + " for '" + fields_[field].name + "'";
}

/// The first line is the form from which Python's `help()` and editors take a signature.
std::string RecordShape::documentation(const char* doc) const {
  std::string signature;
  std::string descriptions;
  for (const Field& field : fields_) {
    signature += (signature.empty() ? "" : ", ") + field.name;
    if (field.default_value) {
      signature += "=" + std::string(py::repr(field.default_value));
    }
    descriptions += "\n" + field.name + ": " + field.doc;
  }
  // Python splits the signature from the text at the `--` line, so the separators must stay
  // exactly like this.
  return type_ + "(" + signature + ")\n--\n\n" + doc + "\n" + descriptions;
}

// Must run once per class: types are appended to its entry, and a second run would leave more
// types than names for `field_types` to pair.
void RecordShape::add_methods(const py::object& type) const {
  py::tuple names(fields_.size());
  std::vector<TypeText>& types = types_of_records[type.ptr()];
  for (std::size_t i = 0; i < fields_.size(); ++i) {
    names[i] = fields_[i].keyword;
    types.push_back(fields_[i].type);
  }
  // Holds `names` by value, because the methods built from it outlive this call.
  const auto values = [names](const py::object& record) {
    py::tuple result(names.size());
    for (std::size_t i = 0; i < names.size(); ++i) {
      result[i] = record.attr(names[i]);
    }
    return result;
  };
  const auto add_method = [&type](const char* name, const auto& method) {
    type.attr(name) = py::cpp_function(method, py::name(name), py::is_method(type));
  };

  add_method("__eq__", [values](const py::object& record, const py::object& other) -> py::object {
    // NotImplemented lets Python ask the other object before it settles on unequal. Even a
    // subclass with the same values counts as another class here.
    if (!py::type::of(record).is(py::type::of(other))) {
      return py::reinterpret_borrow<py::object>(Py_NotImplemented);
    }
    return py::bool_(values(record).equal(values(other)));
  });
  add_method("__hash__", [values](const py::object& record) { return py::hash(values(record)); });
  add_method("__repr__", [values, names](const py::object& record) {
    std::string text;
    const py::tuple field_values = values(record);
    for (std::size_t i = 0; i < names.size(); ++i) {
      text += (i == 0 ? "" : ", ") + names[i].cast<std::string>() + "=" + std::string(py::repr(field_values[i]));
    }
    return py::type::of(record).attr("__name__").cast<std::string>() + "(" + text + ")";
  });
  add_method("__reduce__",
             [values](const py::object& record) { return py::make_tuple(py::type::of(record), values(record)); });
  // Lays the changes over all current values and calls the class again, so `bind` refuses an
  // unknown name as in any other call.
  add_method("__replace__", [names](const py::object& record, const py::kwargs& changed) {
    py::dict fields;
    for (const py::handle name : names) {
      fields[name] = record.attr(name);
    }
    fields.attr("update")(changed);
    return py::type::of(record)(**fields);
  });
  type.attr("__match_args__") = names;
}

}  // namespace qv_sdk::python
