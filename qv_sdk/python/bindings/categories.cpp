/*
 * Binds the sorting of files into categories, by name, by address or by media type, with the
 * tables of categories and groups that go with it. The tables become tuples of pairs, each of a
 * key and a frozen set, so Python code can't change them in place.
 */
#include "qv_sdk/categories.hpp"

#include "qv_sdk/python/bindings/bindings.hpp"
#include "qv_sdk/python/convert.hpp"

namespace qv_sdk::python {

// Gives the Python name of the class for use in signatures. A specialisation has to be declared
// before its first use, so it stands ahead of the functions.
template <>
inline constexpr auto SIGNATURE_TYPE<FileCategory> = py::detail::const_name("qv_sdk.categories.FileCategory");

namespace {

/// Returns a pair of the key and a set of the members for each row.
py::tuple pairs_of(const auto& rows) {
  py::list pairs;
  for (const auto& [key, members] : rows) {
    pairs.append(py::make_tuple(to_python(key), frozenset_of(members)));
  }
  // The return type turns the list into a tuple, which keeps the order of the rows.
  return pairs;
}

}  // namespace

void fill_categories(py::module_& module) {
  // Comes before the tables, since a FileCategory in them needs the class to become a Python
  // object.
  enumeration<FileCategory>(module, "FileCategory", "What a file is, whether or not it can be shown.");
  module.attr("CATEGORIES") = pairs_of(CATEGORIES);
  module.attr("GROUPS") = pairs_of(GROUPS);

  module.def("category_of_name", wrap(category_of_name), py::arg("name"),
             "The category of a file with this name or relative path. Not for an address.");
  module.def("category_of_address", wrap(category_of_address), py::arg("url"),
             "The category that an address suggests, without its query and fragment.");
  module.def("category_of_type", wrap(category_of_type), py::arg("kind"),
             "What the family of a media type says. For filtering only: `OTHER` means unknown, not unwanted.");
  module.def("group_holds", wrap(group_holds), py::arg("group"), py::arg("category"),
             "Whether one of `GROUPS` covers the category. An unknown group holds nothing.");
  set_public_names(module, {"CATEGORIES", "GROUPS", "FileCategory", "category_of_address", "category_of_name",
                            "category_of_type", "group_holds"});
}

}  // namespace qv_sdk::python
