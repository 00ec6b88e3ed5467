/*
 * Converts values between Python and JSON by recursion in both directions. Towards JSON, `json_of`
 * tries the scalars first, then hands dicts to `object_of` and lists and tuples to `array_of`,
 * which call it again one level deeper. Towards Python, `from_json` lets the visitor `ToPython`
 * choose by the type that the variant holds.
 */
#include "qv_sdk/python/json.hpp"

#include <fmt/core.h>

#include "qv_sdk/text/json_reader.hpp"
#include "qv_sdk/text/json_writer.hpp"

namespace qv_sdk::python {
namespace {

using text::Json;

Json integer_of(py::handle value) {
  int overflow = 0;
  const long long number = PyLong_AsLongLongAndOverflow(value.ptr(), &overflow);
  if (overflow == 0) {
    return number;
  }
  // Reached from 2**63 upwards and below -2**63: such a number is kept as its decimal digits.
  return text::BigInteger{py::type::of(py::int_()).attr("__repr__")(value).cast<Text>()};  // not that of a subclass
}

/// Returns `std::nullopt` for a container, and for a value without a JSON form.
std::optional<Json> scalar_of(py::handle value) {
  if (py::isinstance<py::str>(value)) {
    return Json(from_str(py::reinterpret_borrow<py::str>(value)));
  }
  if (value.is_none()) {
    return Json();
  }
  // Must come before the test for int: bool is a subclass of int, so True would otherwise become
  // 1.
  if (py::isinstance<py::bool_>(value)) {
    return Json(value.ptr() == Py_True);
  }
  if (py::isinstance<py::int_>(value)) {
    return integer_of(value);
  }
  if (py::isinstance<py::float_>(value)) {
    return Json(PyFloat_AsDouble(value.ptr()));
  }
  return std::nullopt;
}

// A string is used as it is, and any other scalar as its JSON text: the key True becomes "true",
// None becomes "null" and 1 becomes "1".
std::string name_of(py::handle key) {
  std::optional<Json> name = scalar_of(key);
  if (!name) {
    throw py::type_error("keys must be str, int, float, bool or None, not " + type_name_of(key));
  }
  auto* const as_text = name->get_if<std::string>();
  return as_text != nullptr ? std::move(*as_text) : text::write_json(*name, text::COMPACT);
}

Json json_of(py::handle value, std::size_t depth);

Json object_of(py::handle mapping, std::size_t depth) {
  // Iterates over a copy: a subclass may have another order, and may run code that changes the mapping meanwhile.
  const auto items = steal_or_throw<py::list>(PyMapping_Items(mapping.ptr()));
  std::vector<text::JsonMember> members;
  members.reserve(items.size());
  for (const py::handle item : items) {
    const auto pair = item.cast<py::tuple>();
    members.push_back({name_of(py::object(pair[0])), json_of(py::object(pair[1]), depth + 1)});
  }
  return text::JsonObject(std::move(members));
}

Json array_of(py::handle sequence, std::size_t depth) {
  text::JsonArray elements;
  elements.reserve(py::len(sequence));
  for (const py::handle element : sequence) {
    elements.push_back(json_of(element, depth + 1));
  }
  return elements;
}

Json json_of(py::handle value, std::size_t depth) {
  if (std::optional<Json> scalar = scalar_of(value)) {
    return *std::move(scalar);
  }
  // Only containers are counted, as scalars have returned above. If the limit were 2, [[1]] would
  // pass, with its lists at depths 0 and 1, but [[[]]] would be refused at depth 2. A list that
  // holds itself also ends here, so nothing has to remember which values were visited.
  if (depth == text::MAX_JSON_DEPTH) {
    throw py::value_error(fmt::format("a value holds itself, or is nested deeper than {}", text::MAX_JSON_DEPTH));
  }
  if (py::isinstance<py::dict>(value)) {
    return object_of(value, depth);
  }
  if (py::isinstance<py::list>(value) || py::isinstance<py::tuple>(value)) {
    return array_of(value, depth);
  }
  throw py::type_error(fmt::format("Object of type {} is not JSON serializable", type_name_of(value)));
}

struct ToPython {
  py::object operator()(std::nullptr_t) const { return py::none(); }
  py::object operator()(bool flag) const { return py::bool_(flag); }
  py::object operator()(std::int64_t number) const { return py::int_(number); }
  // Python parses the digits itself, so no precision is lost on the way through a C++ number.
  py::object operator()(const text::BigInteger& number) const { return py::int_(py::str(number.digits)); }
  py::object operator()(double number) const { return py::float_(number); }
  py::object operator()(const std::string& text) const { return to_str(text); }
  // The elements come back to `from_json` through the `type_caster` of `Json` in the header.
  py::object operator()(const text::JsonArray& elements) const { return py::cast(elements); }
  py::object operator()(const text::JsonObject& members) const { return from_json(members); }
};

}  // namespace

Json to_json(py::handle value) { return json_of(value, 0); }

// One part without a JSON form turns the whole value into text: {"a": {1}} becomes the string
// "{'a': {1}}", not a dict with a string inside.
Json to_json_or_repr(py::handle value) {
  try {
    return to_json(value);
  } catch (const py::builtin_exception&) {
    return from_str(py::repr(value));
  }
}

bool is_mapping(py::handle value) { return py::isinstance<py::dict>(value) || py::hasattr(value, "keys"); }

py::object from_json(const Json& value) { return std::visit(ToPython(), value.variant()); }

py::object from_json(const text::JsonObject& members) {
  py::dict mapping;
  for (const auto& [name, value] : members) {
    mapping[to_str(name)] = from_json(value);
  }
  return mapping;
}

}  // namespace qv_sdk::python
