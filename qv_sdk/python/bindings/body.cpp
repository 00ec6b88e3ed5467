/*
 * Defines what a plug-in's hook for landed files is given and may answer, as Python classes and as
 * type aliases for annotations. The hook gets a BodyView and answers with Keep or Drop.
 */
#include "qv_sdk/python/bindings/bindings.hpp"
#include "qv_sdk/python/record.hpp"

namespace qv_sdk::python {
namespace {

struct BodyView {
  std::string key;
  std::string url;
  std::filesystem::path path;
  std::int64_t size = 0;
  // A view made without this field gets a dict of its own. Making it calls into Python, so the
  // interpreter's lock must be held.
  py::object known = py::dict();
};

struct Keep {};

struct Drop {
  std::optional<std::string> reason_key;
};

}  // namespace

void fill_body(py::module_& module) {
  const py::object view = record<BodyView>(
      module, "BodyView", "A file that has landed, before it is reported. Read its start at most: transfers wait.",
      {{"key", &BodyView::key, "the item's identity"},
       {"url", &BodyView::url, "the address that the file was handed over with"},
       {"path", &BodyView::path, "where the file lies; while it would replace an older one, its name ends in .part"},
       {"size", &BodyView::size, "its bytes as they were counted, not as a header claimed"},
       {"known", "dict[str, Any]", &BodyView::known, "what the plug-in said it knew about the file", OPTIONAL}});
  const py::object keep = record<Keep>(module, "Keep", "Leave the file.", {});
  const py::object drop = record<Drop>(module, "Drop", "Delete the file, and report it as filtered.",
                                       {{"reason_key", &Drop::reason_key, "the i18n key that says why", OPTIONAL}});

  // The same as `Keep | Drop` in Python.
  const py::object verdict = keep | drop;
  const py::object callable = py::module_::import("_collections_abc").attr("Callable");
  module.attr("BodyVerdict") = verdict;
  // This is `type[Keep | Drop]`, so a hook that returns the bare class, as in `return Keep`, also
  // fits the annotation.
  const py::object without_parentheses = py::module_::import("builtins").attr("type")[verdict];
  // In Python this reads `Callable[[BodyView], Keep | Drop | type[Keep | Drop] | None]`: the
  // subscript is a tuple whose first part is the list of arguments.
  module.attr("OnBody") =
      callable[py::make_tuple(list_of(std::array{view}), verdict | without_parentheses | py::none())];
  set_public_names(module, {"BodyVerdict", "BodyView", "Drop", "Keep", "OnBody"});
}

}  // namespace qv_sdk::python
