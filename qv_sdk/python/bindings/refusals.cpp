/*
 * Lets a rule written in Python judge a server's refusal. `RefusalView` is what the rule is shown,
 * HoldHost, RetryLater and GiveUp are verdicts, and `standard` applies the SDK's own judgement to
 * the same view, so that a rule can fall back on it.
 */
#include "qv_sdk/refusals.hpp"

#include "qv_sdk/python/bindings/bindings.hpp"
#include "qv_sdk/python/record.hpp"

namespace qv_sdk::python {
namespace {

struct RefusalView {
  std::string url;
  int status = 0;
  // The initializer runs for each new view, so a dict that is changed through one view doesn't
  // show up in another. It creates a Python object, so a view may only be constructed while the
  // GIL is held.
  py::object headers = py::dict();
  std::optional<double> retry_after;
  int attempt = 1;
  bool last = true;
  bool answering = false;
  std::string key;
  py::object known = py::dict();
};

}  // namespace

void fill_refusals(py::module_& module) {
  record<RefusalView>(
      module, "RefusalView", "One refusal by a server, as a plug-in's rule is shown it.",
      {{"url", &RefusalView::url, "the address that was refused"},
       {"status", &RefusalView::status, "the HTTP status"},
       {"headers", "Mapping[str, str]", &RefusalView::headers, "all of them, with names in small letters", OPTIONAL},
       {"retry_after", &RefusalView::retry_after, "the seconds that the server asked for, or None", OPTIONAL},
       {"attempt", &RefusalView::attempt, "which attempt at this address it was, from 1", OPTIONAL},
       {"last", &RefusalView::last, "whether the file has no address after this one", OPTIONAL},
       {"answering", &RefusalView::answering, "whether the host has served something else lately", OPTIONAL},
       {"key", &RefusalView::key, "the file's key; empty for a page", OPTIONAL},
       {"known", "dict[str, Any]", &RefusalView::known, "what the plug-in said it knew about the file", OPTIONAL}});
  record<HoldHost>(module, "HoldHost", "Hold every request to this host, then ask for this address again.",
                   {{"seconds", &HoldHost::seconds, "for how long"}});
  record<RetryLater>(module, "RetryLater", "Ask for this address again, and leave the host open to everything else.",
                     {{"seconds", &RetryLater::seconds, "after how long; None for the usual back-off", OPTIONAL}});
  record<GiveUp>(module, "GiveUp", "This address will not be served: go on to the next, or end the file.", {});

  module.def(
      "standard",
      [](const RefusalView& view) {
        // Only these three values reach the judgement; `attempt`, `headers` and `known` have no
        // part in it. The initializers must keep the order in which the members are declared.
        return standard({.status = view.status, .retry_after = view.retry_after, .last = view.last});
      },
      py::arg("view"), "The verdict of plain HTTP: step down if there is another address, hold on 429, else retry.");
}

}  // namespace qv_sdk::python
