#include "qv_sdk/python/modules.hpp"

#include <pybind11/pybind11.h>

#include "qv_sdk/python/bindings.hpp"
#include "qv_sdk/python/frozen_modules.hpp"

namespace qv_sdk::python {
namespace {

struct NativeModule {
  const char* name;
  const char* doc;
  void (*fill)(pybind11::module_&);
};

constexpr NativeModule SEMVER{"qv_sdk.semver", "Which of two versions is newer.", fill_semver};
constexpr NativeModule VERSION{"qv_sdk.version", "Which version of Quivane this is.", fill_version};

template <const NativeModule& MODULE>
PyObject* load() {
  static PyModuleDef definition;
  try {
    auto module = pybind11::module_::create_extension_module(MODULE.name, MODULE.doc, &definition);
    MODULE.fill(module);
    return module.release().ptr();
  }
  PYBIND11_CATCH_INIT_EXCEPTIONS
  return nullptr;
}

}  // namespace

void register_modules() {
  PyImport_FrozenModules = FROZEN_MODULES;
  PyImport_AppendInittab(SEMVER.name, load<SEMVER>);
  PyImport_AppendInittab(VERSION.name, load<VERSION>);
}

}  // namespace qv_sdk::python
