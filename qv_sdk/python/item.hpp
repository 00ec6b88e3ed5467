#pragma once

#include "qv_sdk/python/record.hpp"
#include "qv_sdk/records.hpp"

namespace qv_sdk::python {

/// Converts a date for `utc`, and any other value as `to_json_or_repr` does. `cmake/write_stubs.py` says which types a
/// `Date` may have.
text::Json date_of(py::handle value);

/// An Item as a plug-in builds it, with the `transport` that was passed as its `payload`. A dict is copied at once. An
/// object is asked for its form by `to_transport()`, each time that the item is sent, and may refuse then.
struct PluginItem : Item {
  py::object payload = py::none();

  void check();
  text::JsonObject form() const;

 private:
  bool is_dict_or_none() const { return payload.is_none() || py::isinstance<py::dict>(payload); }
  text::Json payload_json() const;
};

/// The fields that an Item and a Wanted have in common, but for key, address and path. `T` is PluginItem or derives
/// from it.
template <class T>
std::vector<Field<T>> details_of_item() {
  return {{"transport", "qv_sdk.records.Transport | dict[str, Any] | None", &T::payload,
           "what else it takes to fetch it, such as an HttpTransport", OPTIONAL},
          {"name_hint", "str | None", &T::name_hint, "a name to suggest for it", OPTIONAL},
          {"size_hint", "int | None", &T::size_hint, "the bytes that the site announces; only shown", OPTIONAL},
          {"mime_hint", "str | None", &T::mime_hint, "the media type that the site claims; only shown", OPTIONAL},
          {"parent", "str | None", &T::parent, "the id of its Group", OPTIONAL},
          {"position", "int | None", &T::position, "its place in the site's order, if there is one", OPTIONAL},
          {"source_ref", "dict[str, Any] | None", &T::source_ref,
           "a dict of your own, which is stored and handed back unread", OPTIONAL},
          {"source_page", "str | None", &T::source_page, "the address of the page on which it was found", OPTIONAL},
          {"description", "str | None", &T::description, "a text about it", OPTIONAL},
          {"published_at", "Date | None", &T::published_at, "anything that `utc` reads", OPTIONAL, date_of},
          {"meta", "dict[str, Any] | None", &T::meta,
           "a dict of what the site says about it, the most important first; see `sift`", OPTIONAL},
          {"outside", &T::outside, "whether it lies beyond the project's bounds, so that losing it is no fault",
           OPTIONAL, truth_of}};
}

}  // namespace qv_sdk::python
