#include "qv_sdk/python/record.hpp"

#include <algorithm>
#include <unordered_map>

namespace qv_sdk::python {
namespace {

/// The types of the fields, by the record's class. Classes are never destroyed.
std::unordered_map<const PyObject*, std::vector<TypeText>> types_of_records;

std::string written_out(TypeText type) {
  std::string text;
  for (const char character : std::string_view(type.text)) {
    if (character == '%') {
      const py::handle held = py::detail::get_type_handle(**type.classes++, true);
      text += from_str(held.attr("__module__")) + "." + from_str(held.attr("__name__"));
    } else {
      text += character;
    }
  }
  return text;
}

}  // namespace

py::object field_types(py::handle type) {
  const auto found = types_of_records.find(type.ptr());
  if (found == types_of_records.end()) {
    return py::none();
  }
  py::dict texts;
  for (std::size_t i = 0; i < found->second.size(); ++i) {
    texts[type.attr("__match_args__")[py::int_(i)]] = written_out(found->second[i]);
  }
  return texts;
}

py::object read_only(py::object copy) {
  if (!py::isinstance<py::dict>(copy) && !py::isinstance<py::list>(copy) && !py::isinstance<py::tuple>(copy)) {
    return copy;
  }
  return py::module_::import("qv_sdk._read_only").attr("read_only")(copy);
}

void Shape::add(const char* name, TypeText type, const char* doc, py::object preset) {
  fields_.push_back({name, name, type, doc, std::move(preset)});
}

std::vector<py::object> Shape::bind(const py::args& by_position, const py::kwargs& by_name) const {
  const auto refuse_call = [this](const std::string& complaint) { throw py::type_error(type_ + "() " + complaint); };

  if (by_position.size() > fields_.size()) {
    refuse_call("takes " + std::to_string(fields_.size()) + " arguments but " + std::to_string(by_position.size()) +
                " were given");
  }
  std::vector<py::object> values(fields_.size());
  std::size_t named = 0;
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
    } else if (!field.preset) {
      refuse_call("missing required argument '" + field.name + "'");
    }
  }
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

std::string Shape::refusal(std::size_t field, const std::string& what) const {
  return type_ + "() doesn't take " + what + " for '" + fields_[field].name + "'";
}

/// The first line is the form from which Python's `help()` and editors take a signature.
std::string Shape::documentation(const char* doc) const {
  std::string signature;
  std::string described;
  for (const Field& field : fields_) {
    signature += (signature.empty() ? "" : ", ") + field.name;
    if (field.preset) {
      signature += "=" + std::string(py::repr(field.preset));
    }
    described += "\n" + field.name + ": " + field.doc;
  }
  return type_ + "(" + signature + ")\n--\n\n" + doc + "\n" + described;
}

void Shape::give_methods(const py::object& type) const {
  py::tuple names(fields_.size());
  std::vector<TypeText>& types = types_of_records[type.ptr()];
  for (std::size_t i = 0; i < fields_.size(); ++i) {
    names[i] = fields_[i].keyword;
    types.push_back(fields_[i].type);
  }
  const auto values = [names](const py::object& record) {
    py::tuple result(names.size());
    for (std::size_t i = 0; i < names.size(); ++i) {
      result[i] = record.attr(names[i]);
    }
    return result;
  };
  const auto give = [&type](const char* name, const auto& method) {
    type.attr(name) = py::cpp_function(method, py::name(name), py::is_method(type));
  };

  give("__eq__", [values](const py::object& record, const py::object& other) -> py::object {
    if (!py::type::of(record).is(py::type::of(other))) {
      return py::reinterpret_borrow<py::object>(Py_NotImplemented);
    }
    return py::bool_(values(record).equal(values(other)));
  });
  give("__hash__", [values](const py::object& record) { return py::hash(values(record)); });
  give("__repr__", [values, names](const py::object& record) {
    std::string text;
    const py::tuple held = values(record);
    for (std::size_t i = 0; i < names.size(); ++i) {
      text += (i == 0 ? "" : ", ") + names[i].cast<std::string>() + "=" + std::string(py::repr(held[i]));
    }
    return py::type::of(record).attr("__name__").cast<std::string>() + "(" + text + ")";
  });
  give("__reduce__",
       [values](const py::object& record) { return py::make_tuple(py::type::of(record), values(record)); });
  give("__replace__", [names](const py::object& record, const py::kwargs& changed) {
    py::dict all;
    for (const py::handle name : names) {
      all[name] = record.attr(name);
    }
    all.attr("update")(changed);
    return py::type::of(record)(**all);
  });
  type.attr("__match_args__") = names;
}

}  // namespace qv_sdk::python
