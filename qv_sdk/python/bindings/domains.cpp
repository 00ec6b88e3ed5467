/*
 * Binds the functions that take addresses apart: from an address to its host, from a host to its
 * registrable domain, and from there to its brand. What can't be found is None or, for `site_of`
 * and `brands_of`, the host itself.
 */
#include "qv_sdk/domains.hpp"

#include "qv_sdk/python/bindings/bindings.hpp"
#include "qv_sdk/python/convert.hpp"

namespace qv_sdk::python {

void fill_domains(py::module_& module) {
  module.def("host_of", wrap(host_of), py::arg("source"),
             "The host in an address, in small letters. None for a magnet link, a local path or a bare name.");
  module.def("is_address", wrap(is_address), py::arg("host"), "Whether `host` is an address rather than a name.");
  module.def("site_of", wrap(site_of), py::arg("host"),
             "The registrable domain of `host`, or the host itself when it has none.");
  module.def("brand_of", wrap(brand_of), py::arg("host"),
             "The first label of the registrable domain of `host`, or None when it has none.");
  module.def("domain_of", wrap(domain_of), py::arg("source"),
             "The domain to file an address under, or None when it names no host.");
  // Python's texts are copied into the container that the C++ function takes, and the result
  // becomes a tuple.
  module.def(
      "brands_of",
      [](const std::vector<Text>& sources) { return tuple_of(brands_of({sources.begin(), sources.end()})); },
      py::arg("sources"),
      "Returns the brands of these addresses, sorted and without duplicates. A host without a brand is its own.");
}

}  // namespace qv_sdk::python
