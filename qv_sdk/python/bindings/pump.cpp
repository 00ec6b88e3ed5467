/*
 * Lets a plug-in in Python drive the C++ pump that fetches files. Python opens a Pump, submits
 * Wanted records and closes it; in between the pump calls back through up to three hooks, which
 * decide on a response's headers, a finished body and a refusal. Each hook turns a view into
 * keyword arguments and the answer into a C++ verdict. `Pump.gates` lets the plug-in's own
 * requests wait in the same queues. The interpreter's lock matters throughout: calls that may wait
 * release it, and what touches Python objects must hold it.
 */
#include "qv_sdk/transfer/pump.hpp"

#include <algorithm>
#include <iterator>

#include "qv_sdk/python/bindings/bindings.hpp"
#include "qv_sdk/python/hook.hpp"
#include "qv_sdk/python/item.hpp"
#include "qv_sdk/python/json.hpp"
#include "qv_sdk/support/logger.hpp"
#include "qv_sdk/text/quote.hpp"
#include "qv_sdk/text/split.hpp"
#include "qv_sdk/text/trim.hpp"

namespace qv_sdk::python {
namespace {

using namespace py::literals;
using text::JsonArray;
using text::JsonObject;
using transfer::Pump;

constexpr Logger LOG("qv_sdk.transfer.pump");

// An item together with what the pump needs in order to fetch it. `submit` passes on the two
// members here beside the item's form, not as part of it.
struct PluginWanted : PluginItem {
  std::vector<std::string> fallbacks;
  JsonObject known;

  void check() {
    // Optional in a PluginItem but required here, since the pump has to write the file somewhere.
    // It is tested first, so this message comes before any other complaint about the item.
    if (!relative_path) {
      throw RecordError("item " + text::repr(key) + ": relative_path must say where the file is to be written");
    }
    PluginItem::check();
    // The result is dropped. The call is made for its error, so that a value that can't be encoded
    // is reported where the plug-in creates the record and not later in the pump.
    encode_plugin_value(known);
  }
};

using transfer::Abort;
using transfer::Download;

/// Returns a hook that calls `function`, from `package/transfer/pump.py`, which handles the faults of a plug-in's code.
/// If it fails all the same, that is logged, and `fallback` decides as it would without a plug-in. During a stop, the
/// hook throws Stopped instead.
template <class Verdict, class View>
std::function<Verdict(const View&)> make_hook(std::shared_ptr<const RunContext> context,
                                              std::optional<py::function> function,
                                              Verdict (*ask)(const py::function&, const View&),
                                              Verdict (*fallback)(const View&)) {
  // An empty function tells the pump that there is no hook.
  if (!function) {
    return nullptr;
  }
  return [context = std::move(context), hook = Hook(*std::move(function)), ask, fallback](const View& view) {
    // Empty until `ask` has returned. For `on_body` the verdict is itself an optional, so there
    // are two levels: the outer one says whether anything was decided, the inner one whether the
    // file is to be aborted.
    std::optional<Verdict> verdict;
    const auto failure = hook.failure_of([&](const py::function& call) { verdict = ask(call, view); });
    if (failure) {
      // Comes before the log line, so that a call which failed because of a stop isn't reported as
      // a fault.
      context->raise_if_stopping();
      // Cuts the address at its query, which may carry a key or a session: "page?id=7" is logged
      // as "page".
      LOG.error("nothing was decided on {}: {}", text::quote(text::before_first(view.url, "?")), *failure);
    }
    // Without a verdict the transfer goes on by the standard rule, so a failing hook costs no
    // file.
    return verdict ? *std::move(verdict) : fallback(view);
  };
}

// If a name occurs twice, the later value replaces the earlier one.
py::dict mapping_of_headers(const work::Headers& headers) {
  py::dict mapping;
  for (const auto& [name, value] : headers) {
    mapping[to_str(name)] = to_str(value);
  }
  return mapping;
}

/// `call` returns a pair: True and the path to fetch the file under, or None for the planned one; or False and the key
/// of the reason not to fetch it, or None.
std::variant<Download, Abort> ask_on_headers(const py::function& call, const transfer::HeadersView& view) {
  // The keywords are the parameter names of the function in `pump.py`. Change them in both places,
  // or the call fails and the fallback decides.
  const py::tuple answer =
      call("key"_a = to_str(view.key), "url"_a = to_str(view.url), "relative_path"_a = to_str(view.relative_path),
           "status"_a = view.status, "headers"_a = mapping_of_headers(view.headers),
           "content_length"_a = view.content_length, "content_type"_a = to_python(view.content_type),
           "known"_a = view.known);
  // Read before the branch, since both outcomes carry an optional text, but with different
  // meanings: (True, None) fetches under the planned path, (True, "b.txt") under that one, and
  // (False, "key") aborts with "key" as the reason.
  const auto text = answer[1].cast<std::optional<Text>>();
  if (answer[0].cast<bool>()) {
    return Download{text};
  }
  return Abort{text};
}

// The answer has the same form as that of `ask_on_headers`, but accepting a body means returning
// nothing. With True the second value isn't looked at; (False, None) aborts without a reason.
std::optional<Abort> ask_on_body(const py::function& call, const transfer::BodyView& view) {
  const py::tuple answer = call("key"_a = to_str(view.key), "url"_a = to_str(view.url), "path"_a = view.path,
                                "size"_a = view.size, "known"_a = view.known);
  return answer[0].cast<bool>() ? std::nullopt : std::optional(Abort{answer[1].cast<std::optional<Text>>()});
}

// Returns the verdict as one object rather than a pair. The cast fails for an object of another
// class, None included, and then `standard` decides.
RefusalVerdict ask_on_refusal(const py::function& call, const transfer::RefusalView& view) {
  const py::object answer =
      call("url"_a = to_str(view.url), "status"_a = view.status, "headers"_a = mapping_of_headers(view.headers),
           "retry_after"_a = view.retry_after, "attempt"_a = view.attempt, "last"_a = view.last,
           "answering"_a = view.answering, "key"_a = to_str(view.key), "known"_a = view.known);
  return answer.cast<RefusalVerdict>();
}

// Gathers the arguments of the Python constructor into the options of a Pump. An `on_existing`
// that names no member counts as RECOGNISE. The fallbacks of the hooks are what happens without a
// plug-in's word: the file is fetched under its planned path, the body is accepted, and `standard`
// judges a refusal by its status, its Retry-After and whether this was the last attempt.
std::shared_ptr<Pump> open_pump(const std::shared_ptr<RunContext>& context, const std::filesystem::path& state_dir,
                                const std::filesystem::path& destination_root, bool resume, const Text& on_existing,
                                JsonObject settings, JsonArray host_rules, std::optional<std::int64_t> connections,
                                std::optional<py::function> on_headers, std::optional<py::function> on_body,
                                std::optional<py::function> on_refusal) {
  Pump::Options options{
      .context = context,
      .state_dir = state_dir,
      .destination_root = destination_root,
      .resume = resume,
      .on_existing = text::member_of<transfer::OnExisting>(on_existing).value_or(transfer::OnExisting::RECOGNISE),
      .settings = std::move(settings),
      .host_rules = std::move(host_rules),
      .connections = connections,
      .hooks = {
          .on_headers = make_hook<std::variant<Download, Abort>, transfer::HeadersView>(
              context, std::move(on_headers), ask_on_headers,
              [](const auto&) -> std::variant<Download, Abort> { return Download(); }),
          .on_body = make_hook<std::optional<Abort>, transfer::BodyView>(
              context, std::move(on_body), ask_on_body, [](const auto&) { return std::optional<Abort>(); }),
          .on_refusal = make_hook<RefusalVerdict, transfer::RefusalView>(
              context, std::move(on_refusal), ask_on_refusal,
              [](const auto& view) { return standard({view.status, view.retry_after, view.last}); }),
      }};
  // Declared after `options`, which hold Python functions, and so destroyed before them: the lock
  // is back by the time what is left of them is cleaned up.
  const WithoutGil released;
  return std::make_shared<Pump>(std::move(options));
}

void submit(Pump& pump, const PluginWanted& wanted) {
  // Copied while the lock is held, so the plug-in may change or reuse its Wanted as soon as
  // `submit` returns.
  transfer::Wanted file{.item = wanted.form(), .fallbacks = wanted.fallbacks, .known = wanted.known};
  file.item.set("key", text::trim(wanted.key));  // the core stores it so, and names it so in its answers
  // The hooks need the lock to call Python. If `submit` waits for room while it holds the lock, a
  // transfer that has to ask its hook can't finish and make that room.
  const WithoutGil released;
  pump.submit(std::move(file));
}

void add_wanted(py::module_& module) {
  // "str" is spelled out for `relative_path` because the C++ member is optional, which the
  // signature would otherwise show, although `check` insists on a value.
  std::vector<Field<PluginWanted>> fields{
      {"key", &PluginWanted::key, "its identity in the project: the same key is the same file, in every run"},
      {"url", &PluginWanted::url, "where it comes from"},
      {"relative_path", "str", &PluginWanted::relative_path,
       "the name it is to get, from the destination folder; the second file with one name gets 'name (2)'"},
      {"fallbacks", &PluginWanted::fallbacks, "further addresses, for when that one doesn't serve it", OPTIONAL},
      {"known", &PluginWanted::known, "a dict of what you know about it, for your own decisions on it", OPTIONAL}};
  // The details that an item may have are appended, so they come after the fields that a file to
  // fetch needs and aren't listed a second time here.
  std::ranges::move(details_of_item<PluginWanted>(), std::back_inserter(fields));
  record<PluginWanted, RecordError>(
      module, "Wanted",
      "A file to fetch: hand it to `Pump.submit`. Its dicts may hold what JSON can, and are copied.\n\n"
      "A title has to be cleaned before it is a `relative_path`, as `file_name` in PLUGINS.md does: 'AC/DC' would\n"
      "be a folder, and 'Q: why' raises RecordError. The pump cuts names that are too long for the disk.",
      fields);
}

/// A context manager that keeps `resource` until its `with` block ends. The block's `as` gets `value`.
struct KeepAlive {
  // A pointer to void can hold a resource of any type, since a shared pointer remembers how to
  // destroy what it was made from. Dropping the last reference is what ends the effect.
  std::shared_ptr<const void> resource;
  py::object value = py::none();
};

/// The gates of a pump, for the plug-in's own requests.
struct PumpGates {
  // Shares ownership, so the gates stay usable for as long as Python holds them, even if it has
  // dropped the Pump itself.
  std::shared_ptr<Pump> pump;
};

// The wait takes place in this call, before the `with` block is entered, and the slot is already
// taken when it returns. Call it in the `with` line itself, so that the slot isn't held longer
// than the request needs.
Typed<"contextlib.AbstractContextManager[qv_sdk.transfer.hosts.HostLimits]"> slot(const PumpGates& gates,
                                                                                  const Text& host) {
  // Declared outside the inner block, which ends before the casts below: these create Python
  // objects and need the lock again.
  std::shared_ptr<const transfer::TransferGates::Slot> taken;
  {
    const WithoutGil released;
    taken = gates.pump->slot(host);
  }
  return py::cast(KeepAlive{taken, py::cast(taken->limits)});
}

void add_gates(py::module_& module) {
  using transfer::HostLimits;

  // `__exit__` returns None, so an exception from the block goes on to the caller, and the
  // resource is released in that case too. A second exit finds the pointer empty and does nothing.
  py::class_<KeepAlive>(
      module, "Held",
      "The context manager that `slot` and `resting` of TransferGates return. Its effect ends with its `with` block.")
      .def("__enter__", [](const KeepAlive& self) { return self.value; })
      .def("__exit__", [](KeepAlive& self, const py::args& /*error*/) { self.resource.reset(); });

  const py::call_guard<WithoutGil> without_gil;
  // The methods take a host and pass it to the pump that the gates belong to. `slot`, `back_off`
  // and `tighten` release the lock while they work; the others answer with it held.
  py::class_<PumpGates>(
      module, "TransferGates",
      "Where all requests to a host wait for their turn. If you read pages with a client of your own,\n"
      "pace it here: what a host has to bear is counted together. See `Pump.gates`.")
      .def("slot", slot, "host"_a,
           "Waits for the right to make one request, which a `with` block then holds. It is given the HostLimits.")
      .def(
          "back_off",
          [](const PumpGates& gates, const Text& host, double seconds) { return gates.pump->back_off(host, seconds); },
          "host"_a, py::kw_only(), "seconds"_a, without_gil,
          "Holds all requests to the host for that long, and answers for how long they are held in fact.")
      .def(
          "tighten",
          [](const PumpGates& gates, const Text& host, std::optional<std::int64_t> connections,
             std::optional<double> min_interval) { return gates.pump->tighten(host, connections, min_interval); },
          "host"_a, py::kw_only(), "connections"_a = py::none(), "min_interval"_a = py::none(), without_gil,
          "Allows the host less for the rest of the run, never more. Answers with the HostLimits from now on.")
      .def(
          "resting",
          [](const PumpGates& gates, const Text& host,
             double seconds) -> Typed<"contextlib.AbstractContextManager[None]"> {
            // No value is given, so the `as` of the block gets None. The note for the person
            // disappears when the block ends and the resource is dropped.
            return py::cast(KeepAlive{gates.pump->gates().resting(host, seconds)});
          },
          "host"_a, "seconds"_a,
          "Shows the person, during a `with` block, that you wait out a time the host has named.")
      .def(
          "limits_for", [](const PumpGates& gates, const Text& host) { return gates.pump->gates().limits_for(host); },
          "host"_a, "The HostLimits in force.")
      .def(
          "snapshot", [](const PumpGates& gates) { return gates.pump->gates().snapshot(); },
          "What every gate is doing.");
}

}  // namespace

void fill_pump(py::module_& module) {
  // Imported for what they register: pybind11 can convert a class such as HostLimits, or name it
  // in a signature, only once it has been bound. They therefore come before the classes below.
  for (const char* needed : {"qv_sdk._context", "qv_sdk._refusals", "qv_sdk.transfer.hosts", "qv_sdk.transfer.gates"}) {
    py::module_::import(needed);
  }
  add_wanted(module);
  add_gates(module);

  const py::call_guard<WithoutGil> without_gil;
  // Held by a shared pointer, because `gates` hands a share of the pump to PumpGates. The
  // constructor refuses None for the context, which the hooks use without a test.
  py::class_<Pump, std::shared_ptr<Pump>>(module, "Pump")
      .def(py::init(&open_pump), "context"_a.none(false), "state_dir"_a, "destination_root"_a, "resume"_a,
           "on_existing"_a, "settings"_a, "host_rules"_a, "connections"_a, "on_headers"_a, "on_body"_a, "on_refusal"_a)
      .def("submit", submit, "file"_a)
      .def(
          "close",
          [](Pump& pump, bool has_failed, bool was_stopped) {
            // A stop outweighs a failure, since work that was interrupted often fails as a
            // consequence: with both flags set the end is STOPPED, with `has_failed` alone FAILED,
            // and with neither COMPLETE.
            pump.close(was_stopped ? Pump::End::STOPPED : has_failed ? Pump::End::FAILED : Pump::End::COMPLETE);
          },
          "has_failed"_a, "was_stopped"_a, without_gil)
      .def_property_readonly("gates", [](std::shared_ptr<Pump> pump) { return PumpGates{std::move(pump)}; });
}

}  // namespace qv_sdk::python
