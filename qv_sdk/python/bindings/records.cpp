/*
 * Registers on a Python module the records by which a plug-in reports files, folders, saved states
 * and endings, along with a converter for dates. A table of fields describes each record: the name
 * in Python, the C++ member behind it and its documentation, from which `record` makes the class.
 * `fill_records` is the entry point and sets up the error type and the constants before the
 * records. Resolution and Outcome are wrapped, so that the object passed as `result` is kept
 * beside the value read from it.
 */
#include "qv_sdk/records.hpp"

#include <algorithm>
#include <iterator>

#include "qv_sdk/python/bindings/bindings.hpp"
#include "qv_sdk/python/item.hpp"
#include "qv_sdk/python/json.hpp"

namespace qv_sdk::python {
namespace {

using text::Json;

constexpr const char* TO_RECORD = "Returns the dict that is sent to the core, without the fields that are None.";

/// Its `result` reads back as it was passed, whether as a member of the enumeration or as a text.
template <class Record>
struct RecordWithResult : Record {
  // What Python passed, and what the `result` attribute is bound to. The `result` of the base is
  // derived from it, so a value set there directly is lost at the next `check`.
  py::object result_object;

  // Hides the check of the base and runs it last: the base has to see the `result` that belongs to
  // this object, not the one it was constructed with.
  void check() {
    this->result = to_json_or_repr(result_object);
    Record::check();
  }
};

void add_item(py::module_& module) {
  std::vector<Field<PluginItem>> fields{
      {"key", &Item::key, "its identity in the project: the same key is the same file, in every run"},
      {"url", &Item::url, "where it comes from, even if it is on the disk already"},
      {"path", &Item::path, "where it is, from the destination folder", OPTIONAL},
      {"relative_path", &Item::relative_path, "where it is to be written, from the destination folder", OPTIONAL}};
  // `fields` has four elements here, so the inserter has to make room for the rest; they follow
  // the four in the order in which `details_of_item` gives them.
  std::ranges::move(details_of_item<PluginItem>(), std::back_inserter(fields));
  record<PluginItem, RecordError>(
      module, "Item",
      "One file: on the disk already if it has a `path`, and else still to be fetched from `url`.\n"
      "Hand it to `ctx.emit`. Its dicts may hold what JSON can, and are copied. Any fault raises RecordError.",
      fields)
      .def("to_record", &PluginItem::form, TO_RECORD);
}

void add_endings(py::module_& module) {
  enumeration<ItemResult>(module, "ItemResult",
                          "How a file ended that didn't arrive: FAILED though it was tried, FILTERED by the person's\n"
                          "own rule, or CANCELLED by them.");
  // `result` is bound to the wrapper's own member and the others to members of the base, which is
  // why the table mixes both classes. Binding it to `Resolution::result` would give Python the
  // derived value instead of its own object.
  record<RecordWithResult<Resolution>, RecordError>(
      module, "Resolution",
      "Says why an announced Item gets no file.\n"
      "An Item with neither a file nor a Resolution counts as failed once the run has completed.",
      {{"key", &Resolution::key, "that of its Item"},
       {"result", "qv_sdk.records.ItemResult", &RecordWithResult<Resolution>::result_object, "an ItemResult"},
       {"reason_key", "str | None", &Resolution::reason_key, "the i18n key that says why; a failure needs one",
        OPTIONAL},
       {"params", "dict[str, Any] | None", &Resolution::params, "a dict of that key's parameters", OPTIONAL}})
      .def("to_record", &Resolution::to_record, TO_RECORD);

  enumeration<Result>(module, "Result", "How the plug-in's half of a run ended: COMPLETED, FAILED or STOPPED.");
  record<RecordWithResult<Outcome>, RecordError>(
      module, "Outcome", "The last word of a run. `ctx.finish` sends one, and so does the end of `discover`.",
      {{"result", "qv_sdk.records.Result", &RecordWithResult<Outcome>::result_object, "a Result"},
       {"error_key", "str | None", &Outcome::error_key, "the i18n key of what went wrong; a failure needs one",
        OPTIONAL},
       {"params", "dict[str, Any] | None", &Outcome::params, "a dict of that key's parameters", OPTIONAL}})
      .def("to_record", &Outcome::to_record, TO_RECORD);
}

}  // namespace

void fill_records(py::module_& module) {
  py::module_::import("qv_sdk.paths");  // for its error, which may be the cause of a RecordError
  error_type<RecordError>(module, "RecordError", "A record can't be built or sent. The text says which and why.");
  member_constants<RecordKind>(module);
  // Made from the enumeration's own table of texts, so a kind that is added there needs no change
  // here.
  module.attr("RECORD_KINDS") = frozenset_of(text::TEXTS<RecordKind>);

  add_item(module);
  record<Group, RecordError>(
      module, "Group",
      "A virtual folder, such as a gallery or an album. It is never on the disk.\n"
      "Emit it before what is in it, or its id stands for its name until it comes.",
      {{"id", &Group::id, "what its Items and Groups name as their `parent`"},
       {"name", "str", &Group::name, "what a person reads"},
       {"parent", "str | None", &Group::parent, "the id of the Group that holds this one", OPTIONAL}})
      .def("to_record", &Group::to_record, TO_RECORD);
  record<Checkpoint>(module, "Checkpoint", "The plug-in has saved its state. `ctx.checkpoint` sends one.",
                     {{"resumable", &Checkpoint::resumable, "whether a run can go on from there", OPTIONAL, truth_of}})
      .def("to_record", &Checkpoint::to_record, TO_RECORD);
  add_endings(module);

  // `assume_utc` has to be named: `utc(value, True)` raises TypeError, and `utc(value,
  // assume_utc=True)` is accepted. The documented text is what 1700000000 seconds since 1970 come
  // to.
  module.def(
      "utc", [](const Typed<"Date">& value, bool assume_utc) { return utc(date_of(value), assume_utc); },
      py::arg("value"), py::kw_only(), py::arg("assume_utc") = false,
      "A publication date as it is stored: '2023-11-14T22:13:20+00:00'. Raises RecordError.\n\n"
      "It reads seconds since 1970, a date, a datetime, 'YYYYMMDD' and ISO 8601. A time without a zone is refused,\n"
      "unless you say `assume_utc=True` for a site that documents its times as UTC.");
}

}  // namespace qv_sdk::python
