/*
 * Registers the numbers that govern a download, both as default constants and as the record
 * `DownloadSettings`, and exports the matching form settings as HTTP_SETTINGS. It relies on types
 * that other modules register, so those are imported before anything else.
 */
#include "qv_sdk/transfer/settings.hpp"

#include "qv_sdk/python/bindings/bindings.hpp"
#include "qv_sdk/python/record.hpp"

namespace qv_sdk::python {

void fill_settings(py::module_& module) {
  using namespace transfer;

  // HTTP_SETTINGS is converted to Python while this function runs, and `retry` holds a
  // RetryPolicy. pybind11 can't convert a type that isn't registered yet, so the imports have to
  // stay at the top.
  for (const char* needed : {"qv_sdk.manifest", "qv_sdk.transfer.retry"}) {
    py::module_::import(needed);
  }
  module.attr("DEFAULT_CONNECT_TIMEOUT") = DEFAULT_CONNECT_TIMEOUT;
  module.attr("DEFAULT_READ_TIMEOUT") = DEFAULT_READ_TIMEOUT;
  module.attr("DEFAULT_CHUNK_SIZE") = DEFAULT_CHUNK_SIZE;
  module.attr("DEFAULT_MAX_REDIRECTS") = DEFAULT_MAX_REDIRECTS;
  module.attr("HTTP_SETTINGS") = tuple_of(http_settings());

  using Settings = DownloadSettings;
  record<Settings>(module, "DownloadSettings", "The numbers that every transfer runs on.",
                   {{"connect_timeout", &Settings::connect_timeout, "the seconds to wait for a connection", OPTIONAL},
                    {"read_timeout", &Settings::read_timeout, "the seconds to wait for more of an answer", OPTIONAL},
                    {"chunk_size", &Settings::chunk_size, "a fair size for one read of a body, in bytes", OPTIONAL},
                    {"max_redirects", &Settings::max_redirects, "how many one file may follow", OPTIONAL},
                    {"retry", &Settings::retry, "a RetryPolicy", OPTIONAL}});
}

}  // namespace qv_sdk::python
