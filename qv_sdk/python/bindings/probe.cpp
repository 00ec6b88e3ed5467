/*
 * Exposes the answer of a plug-in that was asked whether an address is its own. The plug-in fills
 * in a Probe, `check` validates it, and `to_dict` makes of it what the core is sent. The verdict
 * exists twice: as the Python object that was passed, and as the C++ member that the check and
 * `to_dict` work with.
 */
#include "qv_sdk/probe.hpp"

#include "qv_sdk/python/bindings/bindings.hpp"
#include "qv_sdk/python/json.hpp"
#include "qv_sdk/python/record.hpp"

namespace qv_sdk::python {
namespace {

/// Its `verdict` reads back as it was passed, whether as a Verdict or as a text.
struct PluginProbe : Answer<Probe> {
  // The field that Python reads. Probe knows nothing of it, so it has no effect on `to_dict` until
  // `check` has copied it.
  py::object verdict_object;

  // Copies the verdict before the inherited check, which would otherwise judge the old value of
  // the member. Going through `str` lets a Verdict and its plain text take the same way.
  void check() {
    verdict = from_str(py::str(verdict_object));
    Answer::check();
  }
};

}  // namespace

void fill_probe(py::module_& module) {
  enumeration<Verdict>(module, "Verdict",
                       "Whether an address is the plug-in's: MINE, NOT_MINE, AUTH_REQUIRED when it can't tell before\n"
                       "the person signs in, or UNREACHABLE.");
  // The types are spelled out because the C++ members would not show them: `verdict_object` is any
  // Python object to the compiler, but a Verdict to the reader of the signature. `to_dict` is
  // taken from Probe and so never sees the Python object.
  record<PluginProbe>(
      module, "Probe", "The answer of `Plugin.probe` for one address. Add what you have learnt of it on the way.",
      {{"url", "str", &Probe::url, "the address, exactly as it was asked about"},
       {"verdict", "qv_sdk.probe.Verdict", &PluginProbe::verdict_object, "a Verdict"},
       {"suggested_name", "str | None", &Probe::suggested_name, "a name for a project made from it", OPTIONAL},
       {"item_count", "int | None", &Probe::item_count, "how many files it leads to", OPTIONAL},
       {"content_type", "str | None", &Probe::content_type, "the media type that it answered with", OPTIONAL},
       {"size", "int | None", &Probe::size, "the bytes that it leads to", OPTIONAL},
       {"error_key", "str | None", &Probe::error_key, "the i18n key of the reason, or of a caveat", OPTIONAL},
       {"params", "dict[str, Any] | None", &Probe::params, "a dict of that key's parameters", OPTIONAL},
       {"preview_url", "str | None", &Probe::preview_url, "the address of a picture of it", OPTIONAL},
       {"weight", "float | None", &Probe::weight,
        "of several plug-ins that claim it, the heaviest is preselected. Below 0: it takes any address", OPTIONAL},
       {"available_values", "Mapping[str, Sequence[Any]] | None", &Probe::available_values,
        "by a setting's id, those of its values that it has", OPTIONAL},
       {"catalog", "dict[str, Any] | None", &Probe::catalog, "a dict about the catalogue's recipe behind this answer",
        OPTIONAL}})
      .def("to_dict", &Probe::to_dict, "Returns the dict that is sent to the core, without the fields that are None.");
}

}  // namespace qv_sdk::python
