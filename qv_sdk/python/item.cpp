/*
 * Turns what a plug-in passed as `transport` into JSON: a dict or None once, in `check`, and an
 * object anew at each call of `form`.
 */
#include "qv_sdk/python/item.hpp"

#include "qv_sdk/python/json.hpp"

namespace qv_sdk::python {

using text::Json;
using text::JsonObject;

/// A date without a time counts as midnight in UTC, as YYYYMMDD does.
Json date_of(py::handle value) {
  // Tested first, so that a plain string doesn't cost an import of `datetime`. A datetime is a
  // date too, hence the second test: date(2024, 5, 1) gives "2024-05-01T00Z".
  if (py::hasattr(value, "isoformat")) {
    const py::module_ dates = py::module_::import("datetime");
    if (py::isinstance(value, dates.attr("date"))) {
      return value.attr("isoformat")().cast<Text>() + (py::isinstance(value, dates.attr("datetime")) ? "" : "T00Z");
    }
  }
  return to_json_or_repr(value);
}

void PluginItem::check() {
  if (is_dict_or_none()) {
    transport = payload_json();
    payload = read_only(from_json(transport));
  } else if (!py::hasattr(payload, "to_transport")) {
    throw RecordError("item " + text::repr(key) + ": transport must be a dict, or have a method to_transport()");
  }
  Item::check();
}

JsonObject PluginItem::form() const {
  if (is_dict_or_none()) {
    return to_record();
  }
  Item whole = static_cast<const Item&>(*this);
  whole.transport = payload_json();
  return whole.to_record();
}

Json PluginItem::payload_json() const {
  const py::object form = is_dict_or_none() ? payload : payload.attr("to_transport")();
  // Only the conversion is covered: an error raised by `to_transport()` itself passes through
  // unchanged.
  try {
    return to_json(form);
  } catch (const py::builtin_exception& error) {
    throw RecordError("item " + text::repr(key) + ": transport can't be sent: " + error.what());
  }
}

}  // namespace qv_sdk::python
