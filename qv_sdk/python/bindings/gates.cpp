/*
 * Gives Python a picture of how busy a run's transfers are. A GateSnapshot holds the figures for
 * the whole run and a BucketState for each group of hosts that is counted together. `waits_from`
 * turns such a snapshot into dicts that explain why transfers wait.
 */
#include "qv_sdk/transfer/gates.hpp"

#include "qv_sdk/python/bindings/bindings.hpp"
#include "qv_sdk/python/json.hpp"
#include "qv_sdk/python/record.hpp"

namespace qv_sdk::python {

void fill_gates(py::module_& module) {
  using transfer::BucketState, transfer::GateSnapshot;

  module.attr("ANSWERING_WINDOW") = transfer::ANSWERING_WINDOW;

  // Registered before GateSnapshot, whose `buckets` hold objects of this class.
  record<BucketState>(
      module, "BucketState", "What the transfers of some hosts, which are counted together, are doing.",
      {{"bucket", &BucketState::bucket, "what they are counted under"},
       {"limit", &BucketState::limit, "the most at once for now"},
       {"active", &BucketState::active, "how many are under way"},
       {"waiting", &BucketState::waiting, "how many wait for one of those to end"},
       {"paused_for", &BucketState::paused_for, "the seconds until the hosts want to be asked again", OPTIONAL}});
  record<GateSnapshot>(module, "GateSnapshot", "What all transfers of a run are doing.",
                       {{"overall_limit", &GateSnapshot::overall_limit, "the most at once"},
                        {"overall_active", &GateSnapshot::overall_active, "how many are under way"},
                        {"overall_waiting", &GateSnapshot::overall_waiting, "how many wait for one of those to end"},
                        {"buckets", &GateSnapshot::buckets, "a BucketState for each group of hosts, by their names"}});

  // The C++ function returns rows of JSON values, and `list_of` makes Python dicts of them, so the
  // interpreter's lock stays held for the whole call.
  module.def(
      "waits_from", [](const GateSnapshot& snapshot) -> Dicts { return list_of(transfer::waits_from(snapshot)); },
      py::arg("snapshot"),
      "Why nothing moves: a dict for each group of hosts that keeps a transfer waiting, and one for the whole.");
}

}  // namespace qv_sdk::python
