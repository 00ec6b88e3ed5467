/*
 * Gives Python the SDK's manners towards servers: how it names itself, how long it waits, which
 * statuses are worth another try, and how a refusal's headers turn into a pause. The constants are
 * set once, when the module is filled. `server_pause` calls back into Python for the headers and
 * the clock, so it keeps the interpreter's lock throughout.
 */
#include "qv_sdk/manners.hpp"

#include "qv_sdk/python/bindings/bindings.hpp"
#include "qv_sdk/python/convert.hpp"

namespace qv_sdk::python {

void fill_manners(py::module_& module) {
  module.attr("USER_AGENT") = USER_AGENT;
  module.attr("PROGRAM_AGENT") = PROGRAM_AGENT;
  module.attr("IMPERSONATE") = IMPERSONATE;
  module.attr("RATE_LIMITED") = RATE_LIMITED;
  module.attr("WORTH_RETRYING") = frozenset_of(WORTH_RETRYING);
  module.attr("DEFAULT_RATE_LIMIT_PAUSE") = DEFAULT_RATE_LIMIT_PAUSE;
  module.attr("MAX_RATE_LIMIT_PAUSE") = MAX_RATE_LIMIT_PAUSE;
  module.attr("CONNECT_TIMEOUT") = CONNECT_TIMEOUT;
  module.attr("READ_TIMEOUT") = READ_TIMEOUT;
  module.attr("RATE_LIMIT_RESET_HEADERS") = tuple_of(RATE_LIMIT_RESET_HEADERS);

  // The + turns the lambda into a plain function pointer, from whose type `wrap` can tell the
  // parameters.
  module.def("parse_retry_after", wrap(+[](std::optional<std::string_view> value) { return parse_retry_after(value); }),
             py::arg("value"),
             "The seconds that a Retry-After value names, as a number or a date. None when it can't be read.");
  // `time.time` is looked up here, once, so replacing it in the `time` module later doesn't change
  // this default. Pass `now` instead, as a test would.
  module.def(
      "server_pause",
      [](const Typed<"Mapping[str, str]">& headers, const Typed<"Callable[[], float]", py::function>& now) {
        // `get` has to answer None for a missing header, which becomes an empty optional. A value
        // that is neither None nor a text fails in the cast.
        return server_pause(
            [&](std::string_view name) { return headers.attr("get")(name).cast<std::optional<Text>>(); },
            [&] { return now().cast<double>(); });
      },
      py::arg("headers"), py::kw_only(), py::arg_v("now", py::module_::import("time").attr("time"), "time.time"),
      "The seconds for which a server that refused asked to be left alone, or None. `headers` is asked by names in\n"
      "small letters; its \"date\" counts before `now`. Not for an answer that succeeded, on which the same headers\n"
      "tell a budget.");
}

}  // namespace qv_sdk::python
