/*
 * Puts a plug-in's own packages at the front of Python's module search path.
 */
#include "qv_sdk/engine.hpp"

#include "qv_sdk/python/bindings/bindings.hpp"
#include "qv_sdk/python/convert.hpp"

namespace qv_sdk::python {
namespace {

void mount(const std::filesystem::path& libs) {
  py::list mounted;
  for (const std::filesystem::path& entry : mounted_entries(libs)) {
    mounted.append(to_str(entry.native()));
  }
  // Collects the entries that aren't being mounted, in their order. With `a` and `b` to mount and
  // a search path of `x`, `b`, `y`, the path becomes `a`, `b`, `x`, `y`: `b` moves up and isn't
  // listed twice, and mounting the same entries again changes nothing.
  py::list rest;
  const py::list search_path = py::module_::import("sys").attr("path");
  for (const py::handle entry : search_path) {
    if (!mounted.contains(entry)) {
      rest.append(entry);
    }
  }
  search_path[py::slice(py::none(), py::none(), py::none())] = mounted + rest;  // in place: others may hold the list
}

}  // namespace

void fill_engine(py::module_& module) {
  module.attr("ENGINE_PATHS_ENV") = ENGINE_PATHS_ENV;
  module.def("engine_paths", engine_paths,
             "Returns the paths of the newer packages that the core keeps for this plug-in, in search order.");
  module.def(
      "mount", mount, py::arg("libs"),
      "Puts a plug-in's packages first on the module search path. Call it before anything imports one of them.\n"
      "First come the newer copies that the core keeps, then the folder `libs`, and then the .zip archives in it.");
}

}  // namespace qv_sdk::python
