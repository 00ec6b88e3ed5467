/*
 * Lists the functions that bind the C++ library to Python, so that the code that creates the
 * modules needs none of the library's own headers. Each takes a module that already exists and
 * adds to it. Where one relies on the classes of another module, it imports that module by its
 * Python name, so the order of these declarations doesn't matter.
 */
#pragma once

#include <pybind11/pybind11.h>

/// Each function fills one native module; `modules.cpp` gives it its name.
namespace qv_sdk::python {

void fill_addresses(pybind11::module_& module);
// Imports `qv_sdk.manifest` before it defines anything, for the section classes that its functions
// take.
void fill_ask_about(pybind11::module_& module);
void fill_board(pybind11::module_& module);
void fill_body(pybind11::module_& module);
void fill_categories(pybind11::module_& module);
void fill_channel(pybind11::module_& module);
void fill_clock(pybind11::module_& module);
// Imports the modules of the board, the channel and the records first, as its methods take or
// return their objects.
void fill_context(pybind11::module_& module);
void fill_domains(pybind11::module_& module);
void fill_engine(pybind11::module_& module);
void fill_gates(pybind11::module_& module);
void fill_headers(pybind11::module_& module);
void fill_hosts(pybind11::module_& module);
void fill_i18n(pybind11::module_& module);
void fill_manifest(pybind11::module_& module);
void fill_manners(pybind11::module_& module);
void fill_messages(pybind11::module_& module);
void fill_metrics(pybind11::module_& module);
void fill_packaging(pybind11::module_& module);
void fill_paths(pybind11::module_& module);
void fill_plugin(pybind11::module_& module);
void fill_probe(pybind11::module_& module);
void fill_protocol(pybind11::module_& module);
void fill_pump(pybind11::module_& module);
void fill_records(pybind11::module_& module);
void fill_refusals(pybind11::module_& module);
void fill_retry(pybind11::module_& module);
void fill_searches(pybind11::module_& module);
void fill_sections(pybind11::module_& module);
void fill_semver(pybind11::module_& module);
void fill_settings(pybind11::module_& module);
void fill_tools(pybind11::module_& module);
void fill_transport(pybind11::module_& module);
void fill_types(pybind11::module_& module);
void fill_version(pybind11::module_& module);
void fill_work(pybind11::module_& module);
void fill_worker(pybind11::module_& module);

/// Adds the settings forms to the module of `fill_manifest`, which calls it.
void fill_schema(pybind11::module_& module);

}  // namespace qv_sdk::python
