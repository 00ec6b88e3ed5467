/*
 * Binds the rules for how hard a plug-in may press on each host. HostRules say it for masks of
 * hosts, a HostPolicy holds them in order with the overall ceiling, and `limits_for` gives the
 * HostLimits that result for one host. A rule may leave its numbers open, while the limits have
 * them filled in.
 */
#include "qv_sdk/transfer/hosts.hpp"

#include "qv_sdk/python/bindings/bindings.hpp"
#include "qv_sdk/python/record.hpp"

namespace qv_sdk::python {

void fill_hosts(py::module_& module) {
  using transfer::HostLimits, transfer::HostPolicy, transfer::HostRule;

  module.attr("DEFAULT_HOST_CONNECTIONS") = DEFAULT_HOST_CONNECTIONS;
  module.attr("DEFAULT_OVERALL_CONNECTIONS") = transfer::DEFAULT_OVERALL_CONNECTIONS;
  error_type<transfer::InvalidHostPolicy>(module, "InvalidHostPolicy",
                                          "A rule for hosts is invalid, or an address has no host.");

  record<HostRule>(module, "HostRule", "How politely some hosts are to be asked.",
                   {{"mask", &HostRule::mask, "the hosts, with * and ? as wildcards; they are counted together"},
                    {"connections", &HostRule::connections, "the most at once; None for the default", OPTIONAL},
                    {"min_interval", &HostRule::min_interval, "the least seconds between two starts", OPTIONAL},
                    {"bucket", &HostRule::bucket, "a name under which to count with other masks", OPTIONAL}});
  record<HostLimits>(module, "HostLimits", "The limits for a host, shared by all hosts that are counted with it.",
                     {{"bucket", &HostLimits::bucket, "what they are counted under"},
                      {"connections", &HostLimits::connections, "the most at once"},
                      {"min_interval", &HostLimits::min_interval, "the least seconds between two starts"}});
  // The order of the rules matters: with `*` ahead of `img.*`, the second never applies, so the
  // narrower mask has to come first.
  record<HostPolicy>(
      module, "HostPolicy", "A plug-in's rules under a person's ceiling, which no rule can raise.",
      {{"rules", &HostPolicy::rules, "HostRules; the first that matches a host holds", OPTIONAL},
       {"overall", &HostPolicy::overall, "the most at once, to all hosts together", OPTIONAL},
       {"default_connections", &HostPolicy::default_connections, "the most to a host without a number", OPTIONAL}})
      .def(
          "limits_for", [](const HostPolicy& policy, const Text& host) { return policy.limits_for(host); },
          py::arg("host"), "The HostLimits of a host, however it is written.");

  module.def("normalise_host", wrap(transfer::normalise_host), py::arg("host"),
             "A host in small letters, without blanks around it and without its port.");
  // Differs from the `host_of` of the module for domains: that one returns None for an address
  // without a host, and this one raises.
  module.def("host_of", wrap(transfer::host_of), py::arg("url"),
             "The host that a request for the address goes to. Raises InvalidHostPolicy when it has none.");
}

}  // namespace qv_sdk::python
