#include "qv_sdk/python/bindings.hpp"
#include "qv_sdk/semver.hpp"

namespace qv_sdk::python {
namespace {

namespace py = pybind11;

/// Python's text may hold lone surrogates, which UTF-8 has no place for. They come from file names and broken pages,
/// and a comparison of versions is no place to fail over them.
std::string to_utf8(const py::str& text) { return py::bytes(text.attr("encode")("utf-8", "surrogatepass")); }

}  // namespace

void fill_semver(py::module_& module) {
  module.def(
      "is_newer",
      [](const py::str& candidate, const py::str& current) { return is_newer(to_utf8(candidate), to_utf8(current)); },
      py::arg("candidate"), py::arg("current"),
      "Whether `candidate` is a strictly newer version than `current`, by SemVer 2.0.0. Never fails for any text.");
}

}  // namespace qv_sdk::python
