/*
 * Binds two checks on hosts and addresses to Python. The lookup waits for the system's resolver,
 * so it gives up the interpreter's lock while it runs; the network check keeps it.
 */
#include "qv_sdk/addresses.hpp"

#include "qv_sdk/python/bindings/bindings.hpp"
#include "qv_sdk/python/convert.hpp"

namespace qv_sdk::python {

void fill_addresses(py::module_& module) {
  module.def("addresses_of", wrap(addresses_of), py::arg("host"), py::call_guard<WithoutGil>(),
             "Every address that `host` resolves to, sorted as text. An empty list means unknown, never public.\n"
             "It blocks for as long as the system's resolver takes.");
  module.def("in_own_network", wrap(in_own_network), py::arg("address"),
             "Whether `address` is inside somebody's own network: not global, or multicast. A name is not.");
}

}  // namespace qv_sdk::python
