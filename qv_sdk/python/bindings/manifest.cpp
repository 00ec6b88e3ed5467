/*
 * Exposes the manifest of a plug-in to Python: the record classes that make it up, the functions
 * that read and check one, and the constants and patterns that go with them. `load_manifest` and
 * `parse_manifest` lead to a Manifest, whose methods then look up its words in a locale.
 * `check_protocol` is a separate step that takes the finished Manifest. The small records are
 * registered before the Manifest whose fields hold them.
 */
#include "qv_sdk/manifest.hpp"

#include "qv_sdk/packaging/name.hpp"
#include "qv_sdk/python/bindings/bindings.hpp"
#include "qv_sdk/python/record.hpp"
#include "qv_sdk/python/tables.hpp"

namespace qv_sdk::python {
namespace {

// Registers what the fields of a Manifest are made of, together with the sets of texts that some
// of these fields accept. It runs before `add_manifest`, because pybind11 writes a function's
// signature when the function is defined and can name only the Python classes that it knows by
// then.
void add_declarations(py::module_& module) {
  module.attr("DEFAULT_HOST_CONNECTIONS") = DEFAULT_HOST_CONNECTIONS;
  // Built from the texts of the C++ enumeration, as ENGINE_CHANNELS is below, so a kind that is
  // added there appears in Python without a change here.
  module.attr("PREDICATE_KINDS") = frozenset_of(text::TEXTS<PredicateKind>);
  module.attr("PREDICATE_SUBJECT") = mapping_of(PREDICATE_SUBJECT);
  module.attr("ENGINE_CHANNELS") = frozenset_of(text::TEXTS<EngineChannel>);

  // In each record the fields marked OPTIONAL come after the others. Keep that order when you add
  // one: Python doesn't let a parameter without a default follow one that has a default.
  record<HostDeclaration>(module, "HostDeclaration", "How politely some hosts are to be asked.",
                          {{"mask", &HostDeclaration::mask, "the hosts, with * and ? as wildcards"},
                           {"connections", &HostDeclaration::connections, "the most at once, to all of them", OPTIONAL},
                           {"min_interval", &HostDeclaration::min_interval, "seconds between requests", OPTIONAL}});
  record<Predicate>(module, "Predicate", "Something without which the plug-in can't run.",
                    {{"kind", &Predicate::kind, "one of PREDICATE_KINDS"},
                     {"subject", &Predicate::subject,
                      "the program, path, module or setting; a manifest calls it 'name', 'path', 'module' or 'id'"},
                     {"label", &Predicate::label, "the key of a caption that says why", OPTIONAL}});
  record<JournalCategory>(module, "JournalCategory", "A category of the plug-in's lines in a project's journal.",
                          {{"id", &JournalCategory::id, "names it in a line"},
                           {"label", &JournalCategory::label, "the key of its caption", OPTIONAL}});
  record<EngineUpdate>(
      module, "EngineUpdate", "A package that the core keeps fresh for the plug-in.",
      {{"package", &EngineUpdate::package, "its name"}, {"channel", &EngineUpdate::channel, "one of ENGINE_CHANNELS"}});
}

void add_manifest(py::module_& module) {
  // One default for the three methods below that take a locale, so that a Manifest answers in the
  // same language whichever of them is asked.
  const py::arg_v locale = py::arg("locale") = i18n::ENGLISH;
  // The texts on the left are the names that Python sees, and they needn't match the C++ members:
  // `requires` is a keyword since C++20, so that member is called `requirements`. `record` hands
  // back the class, which is why the properties and methods can be chained to it.
  record<Manifest>(
      module, "Manifest", "What a plug-in's plugin.json says. `load_manifest` reads one.",
      {{"id", &Manifest::id, "the plug-in's id, and the name of its folder"},
       {"version", &Manifest::version, "the plug-in's own"},
       {"protocol", &Manifest::protocol, "the version of the protocol that it speaks"},
       {"entry", &Manifest::entry, "the worker's script, inside `directory`"},
       {"directory", &Manifest::directory, "the plug-in's folder"},
       {"name", &Manifest::name, "the key of its name", OPTIONAL},
       {"description", &Manifest::description, "the key of one line about it", OPTIONAL},
       {"addresses", &Manifest::addresses, "masks of the addresses that it may handle", OPTIONAL},
       {"hosts", &Manifest::hosts, "HostDeclarations; the first that matches a host holds", OPTIONAL},
       {"requires", &Manifest::requirements, "Predicates", OPTIONAL},
       {"settings_schema", &Manifest::settings_schema, "the SettingSections of each project", OPTIONAL},
       {"global_settings", &Manifest::global_settings, "those of the whole installation", OPTIONAL},
       {"journal_categories", &Manifest::journal_categories, "a JournalCategory for each", OPTIONAL},
       {"per_address_settings", &Manifest::per_address_settings, "whether to call its `ask_about`", OPTIONAL},
       {"offers_searches", &Manifest::offers_searches, "whether it has search tiles", OPTIONAL},
       {"offers_tools", &Manifest::offers_tools, "whether it has tools for agents", OPTIONAL},
       {"engine_updates", &Manifest::engine_updates, "EngineUpdates", OPTIONAL},
       {"i18n", &Manifest::i18n, "its words, by locale and then by key", OPTIONAL}})
      .def_property_readonly(
          "settings_fields", [](const Manifest& self) { return tuple_of(self.settings_fields()); },
          "The fields of all sections of `settings_schema`.")
      .def_property_readonly(
          "global_fields", [](const Manifest& self) { return tuple_of(self.global_fields()); },
          "The fields of all sections of `global_settings`.")
      .def_property_readonly("entry_path", &Manifest::entry_path, "The path of the worker's script.")
      .def(
          "string",
          [](const Manifest& self, const Text& key, const Text& wanted) {
            // Empty, and so None in Python, when neither the plug-in nor the SDK has the key.
            return std::optional<Text>(self.string(key, wanted));
          },
          py::arg("key"), locale, "The plug-in's words for a key, or the SDK's, or None.")
      .def(
          "display_name", [](const Manifest& self, const Text& wanted) { return Text(self.display_name(wanted)); },
          locale, "Its name in words, or else its id.")
      .def(
          "display_description",
          [](const Manifest& self, const Text& wanted) {
            // Optional, unlike the result of `display_name`: a name can fall back on the id, but
            // nothing can take the place of a description.
            return std::optional<Text>(self.display_description(wanted));
          },
          locale, "Its description in words, or None.");
}

}  // namespace

// Fills the module in the order of dependence: first the error and the schema, then the small
// records, then the Manifest, and last the functions that take or return one.
void fill_manifest(py::module_& module) {
  module.attr("MANIFEST_NAME") = MANIFEST_NAME;
  // Patterns are handed over as text. The third value names a flag of Python's `re`: package names
  // match in either case, while a plug-in's id is matched exactly as the pattern spells it.
  lazy_patterns(
      module, {{"PLUGIN_ID_PATTERN", PLUGIN_ID_PATTERN}, {"PACKAGE_NAME_PATTERN", PACKAGE_NAME_PATTERN, "IGNORECASE"}});
  error_type<ManifestError>(module, "ManifestError",
                            "A manifest or a form can't be used. The text says which and why.");
  fill_schema(module);
  add_declarations(module);
  add_manifest(module);

  // The guard covers the C++ call alone. pybind11 converts the arguments before it and the result
  // or the exception after it, with the interpreter's lock held, so other Python threads can run
  // while the file is read.
  module.def("load_manifest", load_manifest, py::arg("directory"), py::call_guard<WithoutGil>(),
             "Reads the plugin.json in a folder, exactly as the core does. Raises ManifestError for its first fault.");
  // `directory` is needed although no file is read: it becomes the manifest's folder, in which
  // `entry` is looked for.
  module.def("parse_manifest", parse_manifest, py::arg("raw"), py::arg("directory"),
             "As `load_manifest`, for a dict in the place of the file.");
  // `expected` can be passed only by name, so a call can't mistake it for a part of the manifest.
  // Left out, it is the protocol of this SDK.
  module.def("check_protocol", check_protocol, py::arg("manifest"), py::kw_only(),
             py::arg("expected") = PROTOCOL_VERSION, "Raises ManifestError when the plug-in speaks another protocol.");
  // The same C++ function stands behind `canonical` in the packaging bindings, so both modules
  // agree on when two names are one package.
  module.def("canonical_package", wrap(packaging::canonical_package), py::arg("name"),
             "A package's name as a package index compares it.");
}

}  // namespace qv_sdk::python
