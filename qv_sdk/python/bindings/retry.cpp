/*
 * Registers the rules for repeating a failed transfer: the default numbers, the statuses that are
 * worth another attempt, and `RetryPolicy`, which answers whether and when to try again. No field
 * of the policy counts attempts, so the caller keeps the count and passes it in with each
 * question. Three names are taken over from `qv_sdk.manners`, which is therefore imported during
 * the setup.
 */
#include "qv_sdk/transfer/retry.hpp"

#include <pybind11/functional.h>

#include "qv_sdk/python/bindings/bindings.hpp"
#include "qv_sdk/python/record.hpp"

namespace qv_sdk::python {

void fill_retry(py::module_& module) {
  using namespace transfer;
  using namespace py::literals;

  module.attr("DEFAULT_ATTEMPTS") = DEFAULT_ATTEMPTS;
  module.attr("DEFAULT_BASE_DELAY") = DEFAULT_BASE_DELAY;
  module.attr("DEFAULT_FACTOR") = DEFAULT_FACTOR;
  module.attr("DEFAULT_MAX_DELAY") = DEFAULT_MAX_DELAY;
  module.attr("DEFAULT_JITTER") = DEFAULT_JITTER;
  module.attr("TRANSIENT_STATUSES") = frozenset_of(TRANSIENT_STATUSES);

  const py::module_ manners = py::module_::import("qv_sdk.manners");
  for (const char* shared : {"DEFAULT_RATE_LIMIT_PAUSE", "RATE_LIMITED", "parse_retry_after"}) {
    // Binds the very objects of the other module, so both modules agree on them. If one were
    // missing there, the AttributeError would end the setup of this module.
    module.attr(shared) = manners.attr(shared);
  }
  const py::object number = py::type::of(py::float_());
  // `Callable` is defined in this module, and `collections.abc` only passes it on.
  const py::object callable = py::module_::import("_collections_abc").attr("Callable");
  // Builds the annotation `Callable[[float, float], float]`: the list holds the types of the two
  // arguments, and the second element of the tuple is the type of the result.
  module.attr("Jitter") = callable[py::make_tuple(list_of(std::array{number, number}), number)];

  // `worth_waiting` takes None but has no default, so the caller must say what the server asked
  // for: `worth_waiting(None)` is accepted, and `worth_waiting()` raises TypeError.
  record<RetryPolicy>(
      module, "RetryPolicy", "When a failed attempt at a file is made again. It only answers: the caller waits.",
      {{"attempts", &RetryPolicy::attempts, "how many there are in all, with the first", OPTIONAL},
       {"base_delay", &RetryPolicy::base_delay, "the seconds before the second attempt", OPTIONAL},
       {"factor", &RetryPolicy::factor, "by which each further delay grows", OPTIONAL},
       {"max_delay", &RetryPolicy::max_delay, "the seconds at which it stops growing", OPTIONAL},
       {"jitter", &RetryPolicy::jitter, "the share of a delay by which it is spread, down and up", OPTIONAL},
       {"max_retry_after", &RetryPolicy::max_retry_after,
        "the longest wait in seconds that a server may ask for; None for any", OPTIONAL}})
      .def(
          "delay_before",
          [](const RetryPolicy& self, std::int64_t attempt, std::optional<double> retry_after,
             const std::optional<transfer::Jitter>& jitter) {
            // None from Python arrives as an empty optional and goes on as an empty function,
            // which stands for the random pick. A callable from Python is converted by
            // `pybind11/functional.h`.
            return self.delay_before(attempt, retry_after, jitter.value_or(nullptr));
          },
          "attempt"_a, "retry_after"_a = py::none(), "jitter"_a = py::none(),
          "The seconds to wait before that attempt, from 2 on. `retry_after` is what the server has asked for, which\n"
          "holds as it is. `jitter` picks a number between two; without one the pick is random.")
      .def("exhausted", &RetryPolicy::exhausted, "attempt"_a, "Whether the attempt that has just failed was the last.")
      .def("worth_waiting", &RetryPolicy::worth_waiting, "retry_after"_a.none(true),
           "Whether to sit out a wait that the server has asked for, or to give up at once.");
  module.def("is_transient_status", is_transient_status, "status"_a,
             "Whether a failing HTTP status is worth another attempt.");

  // The other defaults, such as DEFAULT_ATTEMPTS, and TRANSIENT_STATUSES are set on the module
  // above but aren't in this list. A new name has to be added here as well if it is to be public.
  set_public_names(module, {"DEFAULT_RATE_LIMIT_PAUSE", "Jitter", "RATE_LIMITED", "RetryPolicy", "is_transient_status",
                            "parse_retry_after"});
}

}  // namespace qv_sdk::python
