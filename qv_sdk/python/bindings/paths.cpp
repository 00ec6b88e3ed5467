/*
 * Gives Python the checks that keep a path inside a folder. `ensure_relative` judges the text
 * alone, while `resolve_within` and `resolve_for_write` also take a root and look at the disk.
 * None is accepted as an argument everywhere a candidate is, and is then refused like an empty
 * path.
 */
#include "qv_sdk/paths.hpp"

#include "qv_sdk/python/bindings/bindings.hpp"
#include "qv_sdk/python/convert.hpp"

namespace qv_sdk::python {
namespace {

namespace fs = std::filesystem;

/// Treats None as the empty path, which the checks refuse.
std::string_view or_empty(const std::optional<Text>& path) { return path ? std::string_view(*path) : ""; }

/// Releases the interpreter's lock meanwhile, since the disk may be slow.
auto resolving(fs::path (*resolve)(const fs::path&, std::string_view)) {
  // Captures just the function pointer, so one wrapper serves both resolvers.
  return [resolve](const fs::path& root, const std::optional<Text>& candidate) {
    // The arguments are C++ values by now. The lock is taken again when this goes out of scope,
    // also when `resolve` throws, so pybind11 holds it while it raises the error.
    const WithoutGil released;
    return resolve(root, or_empty(candidate));
  };
}

}  // namespace

void fill_paths(py::module_& module) {
  error_type<RelativePathError>(module, "RelativePathError", "A path that was refused. Also named PathEscapeError.");
  // Has to follow `error_type`, which creates the class that both names share.
  module.attr("PathEscapeError") = python_class<PathEscapeError>;
  module.attr("WINDOWS_DEVICE_NAMES") = frozenset_of(WINDOWS_DEVICE_NAMES);

  module.def(
      "ensure_relative",
      [](const std::optional<Text>& value, const Text& field) { return Text(ensure_relative(or_empty(value), field)); },
      py::arg("value"), py::kw_only(), py::arg("field"),
      "`value` as it is, unless it is blank, absolute or steps upwards, on Windows or elsewhere.\n"
      "`field`, your name for the value, begins the message of the RelativePathError.");
  module.def("resolve_within", resolving(resolve_within), py::arg("root"), py::arg("candidate"),
             "For reading: the real place of `candidate`, which must be `root` or lie in it once links are followed.");
  module.def("resolve_for_write", resolving(resolve_for_write), py::arg("root"), py::arg("candidate"),
             "For writing: as `resolve_within`, but it also refuses `root` itself and the names of Windows devices.");
}

}  // namespace qv_sdk::python
