/*
 * Makes the native modules and the frozen ones known to Python before it starts.
 * `register_modules` enters each row of `MODULES` in Python's table of built-in modules, together
 * with its own instance of `load`. Nothing is filled at that point: Python calls `load` when a
 * module is first imported, and that creates the module, lets the row's `fill` define its
 * contents, and guards them.
 */
#include "qv_sdk/python/modules.hpp"

#include <pybind11/pybind11.h>

#include <array>
#include <string>
#include <utility>

#include "qv_sdk/python/bindings/bindings.hpp"
#include "qv_sdk/python/frozen_modules.hpp"
#include "qv_sdk/python/guard.hpp"

namespace qv_sdk::python {
namespace {

// One row of the table below. Python keeps the pointer to the name, so it must last as long as the
// process, as a string literal does.
struct NativeModule {
  const char* name;
  void (*fill)(pybind11::module_&);
  const char* doc;
};

// A new row is all that registration needs, since the indices are made from the table's size. The
// name is the full dotted one, by which the import system looks a built-in module up.
constexpr auto MODULES = std::to_array<NativeModule>({
    {"_qv_packaging", fill_packaging, "Requirements and versions of packages, for the core's own checks of them."},
    {"_qv_types", fill_types, "What the fields of records hold, for whoever writes down what the package has."},
    {"qv_sdk._clock", fill_clock, "The native half of qv_sdk.clock."},
    {"qv_sdk._context", fill_context, "The native half of qv_sdk.context."},
    {"qv_sdk._plugin", fill_plugin, "The native half of qv_sdk.plugin."},
    {"qv_sdk._records", fill_records, "The native half of qv_sdk.records."},
    {"qv_sdk._refusals", fill_refusals, "The native half of qv_sdk.refusals."},
    {"qv_sdk._tools", fill_tools, "The native half of qv_sdk.tools."},
    {"qv_sdk._work", fill_work, "The native half of qv_sdk.work."},
    {"qv_sdk.addresses", fill_addresses, "Whether an address is on the internet or inside somebody's own network."},
    {"qv_sdk.ask_about", fill_ask_about, "What a plug-in wants to ask a person about one address."},
    {"qv_sdk.board", fill_board, "What a plug-in shows a person of its own work."},
    {"qv_sdk.body", fill_body, "The last look at a file once its bytes are on disk."},
    {"qv_sdk.categories", fill_categories, "The one taxonomy of files, which the core uses too."},
    {"qv_sdk.channel", fill_channel, "Where frames wait on their way to the core."},
    {"qv_sdk.domains", fill_domains, "Where a host stops being a subdomain and starts being a site."},
    {"qv_sdk.engine", fill_engine, "Where a plug-in's engine is imported from."},
    {"qv_sdk.headers", fill_headers, "Whether to fetch a file, and under which name, from the headers of its answer."},
    {"qv_sdk.i18n", fill_i18n, "How a key and its parameters become words in a reader's language."},
    {"qv_sdk.manifest", fill_manifest, "A plug-in's plugin.json and its settings forms, read as the core reads them."},
    {"qv_sdk.manners", fill_manners, "How every client behaves towards a site."},
    {"qv_sdk.messages", fill_messages, "What a frame between the core and a worker means."},
    {"qv_sdk.metrics", fill_metrics, "What the number in a settings field may measure."},
    {"qv_sdk.paths", fill_paths, "The checks that a relative path passes before it touches the disk."},
    {"qv_sdk.probe", fill_probe, "A plug-in's answer to whether an address is its own."},
    {"qv_sdk.protocol", fill_protocol, "The limits and the errors of the pipe between the core and a worker."},
    {"qv_sdk.searches", fill_searches, "The sites on which a project may start from a phrase."},
    {"qv_sdk.sections", fill_sections, "The settings sections that the SDK ships ready-made."},
    {"qv_sdk.semver", fill_semver, "Which of two versions is newer."},
    {"qv_sdk.transfer._pump", fill_pump, "The native half of qv_sdk.transfer.pump."},
    {"qv_sdk.transfer.gates", fill_gates, "Why a transfer waits."},
    {"qv_sdk.transfer.hosts", fill_hosts, "How many files may come from a host at once, and how quickly."},
    {"qv_sdk.transfer.retry", fill_retry, "When a failed attempt at a file is made again, and after how long."},
    {"qv_sdk.transfer.settings", fill_settings, "The numbers that every transfer runs on."},
    {"qv_sdk.transport", fill_transport, "The request headers that an item is fetched with."},
    {"qv_sdk.version", fill_version, "Which version of Quivane this is."},
    {"qv_sdk.worker", fill_worker, "A worker's connection to the core."},
});

/// Returns the name of the public module to which a native half belongs. Tracebacks and `help()` show its classes under
/// that name.
std::string public_name(std::string name) {
  // In "qv_sdk._clock" the mark is found at 6 and the character at 7 is erased, which leaves
  // "qv_sdk.clock". "_qv_types" has no underscore after a dot and stays as it is.
  const std::size_t mark = name.find("._");
  return mark == std::string::npos ? name : name.erase(mark + 1, 1);
}

// Python calls an init function without arguments, so the function can't be told which module is
// meant. The index is therefore a template parameter, and each module gets a function of its own,
// with a static definition that outlives the call.
template <std::size_t INDEX>
PyObject* load() {
  constexpr NativeModule MODULE = MODULES[INDEX];
  static PyModuleDef definition;
  try {
    auto module = pybind11::module_::create_extension_module(MODULE.name, MODULE.doc, &definition);
    // pybind11 copies the `__name__` of the scope into the `__module__` of a class at the moment
    // it is defined. So the public name has to be in place before `fill` runs, and the real one is
    // put back afterwards.
    module.attr("__name__") = public_name(MODULE.name);
    MODULE.fill(module);
    // Looks through the module's contents as they are now, so anything defined later would stay
    // unguarded.
    guard_calls(module);
    module.attr("__name__") = MODULE.name;
    return module.release().ptr();
  }
  // Turns a C++ exception into a Python error, so that the import fails and nothing is thrown
  // through Python's C code.
  PYBIND11_CATCH_INIT_EXCEPTIONS
  return nullptr;
}

template <std::size_t... INDEX>
void append_all(std::index_sequence<INDEX...> /*indices*/) {
  (PyImport_AppendInittab(MODULES[INDEX].name, load<INDEX>), ...);
}

}  // namespace

// Call it once, before Python initialises: the table of built-in modules may not be extended after
// that, and a second call would append every row again.
void register_modules() {
  PyImport_FrozenModules = FROZEN_MODULES;
  append_all(std::make_index_sequence<MODULES.size()>());
}

}  // namespace qv_sdk::python
