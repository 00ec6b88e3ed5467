/*
 * Defines what a plug-in's hook for answers is given and may decide, and binds the functions that
 * find a file's name in the headers. A HeadersView goes in, and a Download or an Abort comes out.
 * The two naming functions work in C++ but are given `decoded`, which hands bytes to Python's
 * codecs, so they run with the interpreter's lock held.
 */
#include "qv_sdk/headers.hpp"

#include "qv_sdk/python/bindings/bindings.hpp"
#include "qv_sdk/python/record.hpp"

namespace qv_sdk::python {
namespace {

struct HeadersView {
  std::string key;
  std::string url;
  std::string relative_path;
  int status = 0;
  // Has no default, unlike `known`: until it is set it is a null handle and not an empty mapping.
  py::object headers;
  std::optional<std::int64_t> content_length;
  std::optional<std::string> content_type;
  py::object known = py::dict();
};

struct Download {
  std::optional<std::string> relative_path;
};

struct Abort {
  std::optional<std::string> reason_key;
};

/// Python knows more character sets than anybody has to list here.
std::optional<std::string> decoded(std::string_view bytes, const std::string& charset) {
  try {
    // Python looks the codec up by its name, so any alias that it knows will do, such as `latin-1`
    // or `iso-8859-1`.
    return from_str(py::bytes(bytes).attr("decode")(to_str(charset)));
  } catch (const py::error_already_set& error) {
    // An unknown character set raises LookupError, and bytes that don't fit it raise
    // UnicodeDecodeError, which is a ValueError. Both mean that there is no text. Anything else,
    // such as MemoryError, isn't about the header and goes on to the caller.
    if (!error.matches(PyExc_LookupError) && !error.matches(PyExc_ValueError)) {
      throw;
    }
    return std::nullopt;
  }
}

// Fixes the decoder, so that Python passes the header's value alone.
std::string name_in(std::string_view disposition) { return offered_name(disposition, decoded); }

std::optional<std::string> named_by(std::string_view current, std::optional<std::string_view> kind,
                                    std::string_view disposition) {
  return named_by_type(current, kind, disposition, decoded);
}

}  // namespace

void fill_headers(py::module_& module) {
  record<HeadersView>(
      module, "HeadersView", "An answer whose body isn't read yet. Decide from this alone: the server is waiting.",
      {{"key", &HeadersView::key, "the item's identity"},
       {"url", &HeadersView::url, "the address that this answer came from"},
       {"relative_path", &HeadersView::relative_path, "what is about to be written, from the destination folder"},
       {"status", &HeadersView::status, "the HTTP status"},
       {"headers", "Mapping[str, str]", &HeadersView::headers, "all of them; ask by names in small letters"},
       {"content_length", &HeadersView::content_length, "the whole file's size as declared; None when it isn't"},
       {"content_type", &HeadersView::content_type, "exactly as sent, or None"},
       {"known", "dict[str, Any]", &HeadersView::known, "what the plug-in said it knew about the file", OPTIONAL}});
  const py::object download = record<Download>(
      module, "Download", "Fetch the file.",
      {{"relative_path", &Download::relative_path, "another path for it, from the same folder", OPTIONAL}});
  const py::object abort = record<Abort>(module, "Abort", "Don't fetch the file, now or in a later run.",
                                         {{"reason_key", &Abort::reason_key, "the i18n key that says why", OPTIONAL}});
  // The same as `Download | Abort` in Python.
  module.attr("HeadersVerdict") = download | abort;

  module.attr("EXTENSIONS") = mapping_of(EXTENSIONS);
  module.attr("KNOWN_EXTENSIONS") = frozenset_of(KNOWN_EXTENSIONS);
  module.def("offered_name", wrap(name_in), py::arg("disposition"),
             "The file name that a Content-Disposition value offers, or ''. Clean it: it may be any path.");
  module.def("named_by_type", wrap(named_by), py::arg("current"), py::arg("kind"), py::arg("disposition") = "",
             "`current` with the extension that the media type names, or else the Content-Disposition value.\n"
             "None when it has a known extension already, or neither names one.");
}

}  // namespace qv_sdk::python
