#pragma once

#include "qv_sdk/python/convert.hpp"
#include "qv_sdk/text/json.hpp"

/// Converts JSON values between C++ and Python, without a text in between. With this header, a bound function can take
/// and return `Json`, `JsonObject` and `JsonArray`.
namespace qv_sdk::python {

/// Accepts what `json.dumps` accepts, and throws what that raises: TypeError for a value or a key without a JSON form,
/// and ValueError for a value that contains itself or is nested too deeply.
text::Json to_json(py::handle value);

/// Like `to_json`, but returns the `repr` of a value without a JSON form. For a value that is only shown or tested, and
/// must not be refused.
text::Json to_json_or_repr(py::handle value);

/// Whether the value is a dict, or anything else that `dict()` would read by its keys.
bool is_mapping(py::handle value);

/// Returns what `json.loads` would.
py::object from_json(const text::Json& value);
py::object from_json(const text::JsonObject& members);

}  // namespace qv_sdk::python

namespace pybind11::detail {

template <>
struct type_caster<qv_sdk::text::Json> {
  PYBIND11_TYPE_CASTER(qv_sdk::text::Json, const_name("object"));

  bool load(handle source, bool /*convert*/) {
    value = qv_sdk::python::to_json(source);
    return true;
  }

  static handle cast(const qv_sdk::text::Json& json, return_value_policy /*policy*/, handle /*parent*/) {
    return qv_sdk::python::from_json(json).release();
  }
};

template <>
struct type_caster<qv_sdk::text::JsonObject> {
  PYBIND11_TYPE_CASTER(qv_sdk::text::JsonObject, const_name("dict"));

  bool load(handle source, bool /*convert*/) {
    if (!qv_sdk::python::is_mapping(source)) {
      return false;
    }
    const dict members = reinterpret_borrow<object>(source);
    value = qv_sdk::text::or_empty<qv_sdk::text::JsonObject>(qv_sdk::python::to_json(members));
    return true;
  }

  static handle cast(const qv_sdk::text::JsonObject& members, return_value_policy /*policy*/, handle /*parent*/) {
    return qv_sdk::python::from_json(members).release();
  }
};

}  // namespace pybind11::detail
