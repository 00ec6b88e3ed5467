/*
 * Registers the types that describe a settings form, and a parser that builds them from JSON. They
 * nest: a section holds fields, a field may hold the subjects of its rules, and a subject may hold
 * its parts. `fill_schema` registers them from the inside out, so that each type is known before
 * the one that contains it, and adds the parser last. The sets of permitted texts are exported
 * beside them, for plug-ins that want to look a value up.
 */
#include "qv_sdk/manifest/schema.hpp"

#include "qv_sdk/python/bindings/bindings.hpp"
#include "qv_sdk/python/json.hpp"
#include "qv_sdk/python/record.hpp"

namespace qv_sdk::python {
namespace {

using text::TEXTS;

void add_rules(py::module_& module) {
  // A tuple keeps the order of the enumeration's table, which the two frozensets below don't. Code
  // that shows the modes in sequence can rely on it.
  module.attr("RULE_MODES") = tuple_of(TEXTS<RuleMode>);
  module.attr("RULE_VALUES") = frozenset_of(TEXTS<RuleValue>);
  module.attr("RULE_OPS") = frozenset_of(TEXTS<RuleOp>);

  // Registered ahead of RuleSubject, whose `parts` are made of it.
  record<RulePart>(module, "RulePart", "One way in which a subject comes apart, such as the host of an address.",
                   {{"id", &RulePart::id, "names it in a rule"},
                    {"label", &RulePart::label, "the key of its caption", OPTIONAL},
                    {"named", &RulePart::named, "whether a rule must also say which one it means", OPTIONAL}});
  // `options` spells out its Python type, since its dicts have no record of their own that could
  // name it, unlike the RulePart objects in `parts`.
  record<RuleSubject>(module, "RuleSubject", "Something that the rules of a 'rules' field may be about.",
                      {{"id", &RuleSubject::id, "names it in a rule"},
                       {"label", &RuleSubject::label, "the key of its caption", OPTIONAL},
                       {"value", &RuleSubject::value, "what it is compared with: one of RULE_VALUES", OPTIONAL},
                       {"parts", &RuleSubject::parts, "a RulePart for each way in which it comes apart", OPTIONAL},
                       {"ops", &RuleSubject::ops, "at least one of RULE_OPS", OPTIONAL},
                       {"options", "tuple[dict[str, Any], ...]", &RuleSubject::options,
                        "the dicts that a 'choice' picks from", OPTIONAL}});
}

// Converts by way of double: 5 arrives as 5.0 and True as 1.0, while None becomes an empty
// optional. A text such as "5" isn't converted but raises pybind11's cast_error. Whole numbers
// beyond 2^53 are rounded, so 9007199254740993 arrives as 9007199254740992.
text::Json bound(py::handle value) { return value.cast<std::optional<double>>(); }

void add_field(py::module_& module) {
  module.attr("SETTING_TYPES") = frozenset_of(TEXTS<SettingType>);
  module.attr("SETTING_LEVELS") = frozenset_of(TEXTS<SettingLevel>);
  module.attr("SETTING_APPLIES") = frozenset_of(TEXTS<SettingApply>);
  // Comes from a list of its own, not from the texts of an enumeration as the three sets above do,
  // so a new setting type doesn't get in by itself.
  module.attr("MEASURABLE") = frozenset_of(MEASURABLE);
  module.attr("CONSENT") = SettingType::CONSENT;
  module.attr("RULES") = SettingType::RULES;

  // This type and WizardTick come before SettingField, which holds them in `visible_when` and
  // `wizard`.
  record<VisibleWhen>(module, "VisibleWhen", "Shows a field only while another holds a value.",
                      {{"field", &VisibleWhen::field, "the id of the other field, in the same form"},
                       {"equals", "Any", &VisibleWhen::equals, "the value"}});
  record<WizardTick>(module, "WizardTick", "A field's offer to stand on the wizard's last page as one tick.",
                     {{"label", &WizardTick::label, "the key of a statement about the site"},
                      {"help", &WizardTick::help, "the key of its explanation", OPTIONAL},
                      {"means", "Any", &WizardTick::means, "what the tick sets the field to", OPTIONAL}});

  using Setting = SettingField;
  // `default` is a keyword in C++, so the member behind it is called `default_value`. `min` and
  // `max` share the converter `bound`, which keeps the two comparable as numbers. `is_secret` is
  // worked out by a method and can only be read; it isn't in the table, since it is no value that
  // a plug-in passes in.
  record<Setting>(
      module, "SettingField",
      "One field of a settings form.\n\n"
      "The core drops a project's value that isn't of the `type` or among the `options`. It checks `min`, `max` and\n"
      "`pattern` for installation-wide values alone, and leaves `required` to the form.",
      {{"id", &Setting::id, "the key of its value; unique in the form"},
       {"type", &Setting::type, "one of SETTING_TYPES"},
       {"default", "Any", &Setting::default_value,
        "its value until a person chooses another; without one, `ctx.settings` may lack the field", OPTIONAL},
       {"label", &Setting::label, "the key of its caption, without which a form is refused", OPTIONAL},
       {"help", &Setting::help, "the key of its explanation", OPTIONAL},
       {"options", "tuple[dict[str, Any], ...]", &Setting::options,
        "for 'choice' and 'multi': dicts with a 'value' and a 'label'", OPTIONAL},
       {"computed", &Setting::computed, "a flag for the form", OPTIONAL},
       {"modes", &Setting::modes, "for 'rules': which of RULE_MODES it offers", OPTIONAL},
       {"deny_label", &Setting::deny_label, "the key of the caption of the refusing answer", OPTIONAL},
       {"allow_label", &Setting::allow_label, "the key of the caption of the allowing answer", OPTIONAL},
       {"subjects", &Setting::subjects, "for 'rules': a RuleSubject for each thing they may be about", OPTIONAL},
       {"min", "float | None", &Setting::min, "the least number that it takes", OPTIONAL, bound},
       {"max", "float | None", &Setting::max, "the greatest", OPTIONAL, bound},
       {"pattern", &Setting::pattern, "a regular expression that the whole text must match", OPTIONAL},
       {"required", &Setting::required, "whether it must be filled in", OPTIONAL},
       {"link", &Setting::link, "an http or https address that goes with it", OPTIONAL},
       {"visible_when", &Setting::visible_when, "a VisibleWhen", OPTIONAL},
       {"level", &Setting::level, "for an installation-wide field: one of SETTING_LEVELS", OPTIONAL},
       {"apply", &Setting::apply, "for an installation-wide field: one of SETTING_APPLIES", OPTIONAL},
       {"wizard", &Setting::wizard, "for a project's field: a WizardTick", OPTIONAL},
       {"measures", &Setting::measures, "what its number is: one of qv_sdk.metrics.METRICS", OPTIONAL},
       {"remember", &Setting::remember, "whether an answer may be offered to the next project", OPTIONAL}})
      .def_property_readonly("is_secret", &Setting::is_secret,
                             "Whether its value is masked in forms, and kept out of exports, journals and logs.");
}

}  // namespace

void fill_schema(py::module_& module) {
  add_rules(module);
  add_field(module);
  // `label` and `fields` are marked OPTIONAL although their texts ask for both, so this table
  // alone doesn't say what a complete section needs.
  record<SettingSection>(
      module, "SettingSection", "One page of a settings form.",
      {{"id", &SettingSection::id, "unique in the form"},
       {"label", &SettingSection::label, "the key of its caption, without which a form is refused", OPTIONAL},
       {"help", &SettingSection::help, "the key of its explanation", OPTIONAL},
       {"wizard", &SettingSection::wizard, "whether the wizard that creates a project shows it too", OPTIONAL},
       {"fields", &SettingSection::fields, "at least one SettingField", OPTIONAL}});
  // pybind11 converts the default of `basket` to a Python object while `def` runs, not at the
  // first call, so Basket must be convertible by then. `basket` has to be named in a call, while
  // `where` may also be given by position.
  module.def(
      "parse_sections",
      [](text::Json value, const Typed<"str">& where, Basket basket) {
        // `value` is this call's own JSON, made from the Python argument, so it can be moved into
        // the parser without a copy and without an effect on the caller's objects.
        return tuple_of(parse_sections(std::move(value), from_str(py::str(where)), basket));
      },
      py::arg("value"), py::arg("where") = "settings", py::kw_only(), py::arg("basket") = Basket::PROJECT,
      "Reads sections in the form that a manifest has them in, and as strictly.\n"
      "`where` begins the message of the ManifestError; `basket` may also be 'global_settings'.");
}

}  // namespace qv_sdk::python
