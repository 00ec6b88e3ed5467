// One table of manifests, good and faulty, which the core reads as its plug-ins and a worker through `qv_sdk`.

#include <fmt/core.h>
#include <gtest/gtest.h>

#include <boost/algorithm/string/replace.hpp>
#include <map>

#include "qv_sdk/text/json_reader.hpp"
#include "qv_sdk/text/json_writer.hpp"
#include "tests/end_to_end/running_core.hpp"

namespace {

using namespace qv_sdk::text;

// Each returns a manifest with these members, which is valid without them. If a name occurs twice, the later one
// counts.
std::string top(const std::string& members) {
  // `members` stands last, so it can replace what is before it: with `"version": 1` the text has
  // two versions, and the number counts. It must not be empty, because a comma precedes it. `$ID`
  // becomes the folder's name later.
  return R"({"id": "$ID", "version": "1", "protocol": 1, "entry": "w.py", "addresses": ["*"], )" + members + "}";
}
// Makes a list with a single object under `key`, for the baskets in which each entry is an object.
std::string one(const std::string& key, const std::string& members) {
  return top('"' + key + "\": [{" + members + "}]");
}
std::string section(const std::string& members, const std::string& basket = "settings_schema") {
  // The section is complete before `members`, which can give its id, label or whole list of fields
  // anew. `basket` is either `settings_schema` or `global_settings`.
  return one(basket, R"("id": "s", "label": "l", "fields": [{"id": "f", "type": "text", "label": "l"}], )" + members);
}
std::string field(const std::string& members, const std::string& basket = "settings_schema") {
  // A second `fields` replaces the one from section(). So `"label": "   "` as `members` spoils the
  // label of the field and leaves that of the section as it is.
  return section(R"("fields": [{"id": "f", "type": "string", "label": "l", )" + members + "}]", basket);
}
std::string global(const std::string& members) {
  // Global settings must state `level` and `apply`, so both are given here, and a case can still
  // overwrite them.
  return field(R"("level": "basic", "apply": "live", )" + members, "global_settings");
}
std::string rules(const std::string& members) {
  // Turns the string field into one of type `rules` by a second `type`, with one subject that is
  // valid.
  return field(R"("type": "rules", "subjects": [{"id": "u", "ops": ["eq"]}], )" + members);
}
std::string subject(const std::string& members) {
  // The innermost of these layers: subject() calls rules(), field(), section(), one() and top() in
  // turn, and each puts a valid frame around the members. Thus `"ops": "eq"` is the only fault in
  // its manifest.
  return rules(R"("subjects": [{"id": "u", "ops": ["eq"], )" + members + "}]");
}

// One manifest and what both readers must make of it. An empty `expression` means that it must be
// refused. `$ID` is replaced in `file` and `expected`, but not in `expression`.
struct Case {
  std::string file;
  std::string expected;      ///< the refusal after the file's path, or the repr of what `expression` returns
  std::string expression{};  ///< for a valid one: a Python expression about the manifest `m` and its first field `f`
};

// Cases about the file as a whole and the members at its top. A manifest with several faults is
// refused for one of them: `{}` lacks everything and is told about its id.
std::vector<Case> documents() {
  // The position of a bad byte counts from 0 with the opening quote, so the byte after `"caf` is
  // at 4. `1.0` is no integer, while -3 is a valid protocol. Spaces around an id or a mask are cut
  // off, and equal masks stay. In the last case, the empty English name gives way to the id, but
  // the empty description stays empty; `uk-UA` finds the texts of `uk`.
  return {
      {"", "not valid JSON — Expecting value: line 1 column 1 (char 0)"},
      {"\"caf\xe9\"", "unreadable — byte 0xe9 in position 4 is not UTF-8"},
      {field(R"("default": NaN)"), "not valid JSON — NaN is not JSON"},
      {"[]", "manifest must be an object"},
      {"{}", "id is required and must be a non-empty string"},
      {top(R"("id": "a--b", "entry": null)"), "id must be lowercase words joined by '-', got 'a--b'"},
      {top(R"("id": "My_plugin")"), "id must be lowercase words joined by '-', got 'My_plugin'"},
      {top(R"("id": "other")"), "id 'other' does not match its directory '$ID'"},
      {top(R"("addresses": "*", "version": 1)"), "addresses must be a list of non-empty strings"},
      {top(R"("addresses": ["*", " "])"), "addresses must be a list of non-empty strings"},
      {top(R"("addresses": [])"), "addresses must list at least one mask ('*' for a general-purpose plugin)"},
      {top(R"("version": 1)"), "version is required and must be a non-empty string"},
      {top(R"("protocol": 1.0)"), "protocol is required and must be an integer"},
      {top(R"("entry": "a\\..\\w.py")"), R"(entry must not traverse upwards, got 'a\\..\\w.py')"},
      {top(R"("description": "\u2003")"), "description must be a non-empty string when it is present"},
      {top(R"("offers_tools": 1)"), "offers_tools must be true or false"},
      {top(R"("i18n": [])"), "i18n must be an object keyed by locale"},
      {top(R"("i18n": {"de": {"a": 1}})"), "i18n ['de'] must map keys to strings"},
      {top(R"("id": " $ID ", "addresses": [" a ", "a"], "protocol": -3, "directory": "/", "hosts": null, "new": 1)"),
       "(('a', 'a'), -3, (), False, '$ID', '$ID', None)",
       "m.addresses, m.protocol, m.hosts, m.offers_tools, m.directory.name, m.display_name(), m.display_description()"},
      {top(R"("per_address_settings": true, "offers_searches": null, "offers_tools": true)"), "(True, False, True)",
       "m.per_address_settings, m.offers_searches, m.offers_tools"},
      {top(R"("name": " n ", "description": "d", "i18n": {"en": {"n": "", "d": ""}, "uk": {"n": "Назва"}})"),
       "('$ID', '', 'Назва', None)",
       "m.display_name(), m.display_description(), m.display_name('uk-UA'), m.string('x')"},
  };
}

// Cases about the lists in which a plug-in declares its hosts, needs, journal categories and
// engine updates.
std::vector<Case> declarations() {
  // Null differs from a missing member here: without `connections` a host gets 6, but null is
  // refused. A refusal quotes the mask as it was written, ` a`, although an accepted one is
  // trimmed. A label of a need that is not a text becomes None. Names of packages are compared
  // without case and with a run of `-`, `_` and `.` as one dash, so `A_.B` is `a-b` again, and yet
  // the refusal shows the name as written.
  return {
      {top(R"("hosts": {})"), "hosts must be a list"},
      {top(R"("requires": ["x"])"), "each requires entry must be an object"},
      {one("hosts", R"("mask": " ")"), "hosts entry needs a non-empty mask"},
      {one("hosts", R"("mask": " a", "connections": 0)"), "hosts[ a].connections must be an integer >= 1"},
      {one("hosts", R"("mask": "a", "connections": null)"), "hosts[a].connections must be an integer >= 1"},
      {one("hosts", R"("mask": "a", "min_interval": -1)"), "hosts[a].min_interval must be a non-negative number"},
      {one("hosts", R"("mask": "a", "min_interval": null)"), "hosts[a].min_interval must be a non-negative number"},
      {top(R"("hosts": [{"mask": " a "}, {"mask": "a", "connections": 1, "min_interval": 2}])"),
       "[('a', 6, 0.0), ('a', 1, 2.0)]", "[(h.mask, h.connections, h.min_interval) for h in m.hosts]"},
      {one("requires", R"("kind": ["path"])"),
       "predicate kind must be one of ['executable', 'path', 'python_module', 'setting'], got ['path']"},
      {one("requires", R"("kind": "executable", "path": "a")"), "predicate executable needs a non-empty 'name'"},
      {one("requires", R"("kind": "python_module", "module": " a.b ", "label": 5)"),
       "(Predicate(kind='python_module', subject='a.b', label=None),)", "m.requires"},
      {one("journal_categories", R"("id": 1)"), "journal category needs a non-empty id"},
      {one("journal_categories", R"("id": " a ", "label": " ")"), "(JournalCategory(id='a', label=' '),)",
       "m.journal_categories"},
      {one("engine_updates", R"("package": "a-")"), "engine_updates entry needs a package name, got 'a-'"},
      {one("engine_updates", R"("package": "a b")"), "engine_updates entry needs a package name, got 'a b'"},
      {one("engine_updates", R"("package": "a")"),
       "engine_updates[a].channel must be one of ['nightly', 'stable'], got None"},
      {top(R"("engine_updates": [{"package": "a-b", "channel": "stable"}, {"package": "A_.B", "channel": "stable"}])"),
       "engine_updates names A_.B twice"},
      {one("engine_updates", R"("package": "A_b", "channel": "nightly")"),
       "(EngineUpdate(package='A_b', channel='nightly'),)", "m.engine_updates"},
  };
}

// Cases about sections, both those written out and those which `use` takes from the SDK.
std::vector<Case> sections() {
  const std::string s = "settings_schema section 's'";
  // `sdk:transfer` brings a section with the id `transfer` and the field `on_existing`. Ids of
  // fields must be unique across the sections of a basket, not only within one. For the same
  // reason `visible_when` can name a field of a later section, as in the last case. That case also
  // shows that an `id` beside `use` changes nothing, and that null is a valid value for `equals`.
  return {
      {top(R"("global_settings": {})"), "global_settings must be a list"},
      {top(R"("settings_schema": [1])"), "each settings_schema entry must be an object"},
      {section(R"("id": "")"), "settings_schema section needs a non-empty id"},
      {section(R"("label": 1)"), s + " needs a non-empty label"},
      {section(R"("wizard": null)"), s + ": wizard must be true or false"},
      {section(R"("wizard": true)", "global_settings"), "global_settings section 's' cannot ask for the wizard"},
      {section(R"("fields": [])"), s + " needs a non-empty fields list"},
      {section(R"("fields": ["f"])"), "each field of " + s + " must be an object"},
      {section(R"("fields": [{}])"), s + " has a field with no id"},
      {section(R"("id": " s ", "wizard": true, "help": 1, "use": 5)"), "[('s', None, True)]",
       "[(s.id, s.help, s.wizard) for s in m.settings_schema]"},
      {one("settings_schema", R"("use": "transfer")"),
       "settings_schema no section 'transfer' is shipped with this SDK"},
      {one("global_settings", R"("use": "sdk:transfer")"),
       "global_settings field 'on_existing' must declare level as one of ['advanced', 'basic'], got None"},
      {top(R"("settings_schema": [{"use": "sdk:transfer"}, {"id": " transfer"}])"),
       "settings_schema section 'transfer' declared twice"},
      {top(R"("settings_schema": [{"use": "sdk:transfer"},
                                  {"id": "s", "label": "l", "fields": [{"id": "on_existing"}]}])"),
       "settings_schema field 'on_existing' declared twice"},
      {top(R"("settings_schema": [{"id": "s", "label": "l", "fields": [{"id": "f", "type": "dir", "label": "l",
              "visible_when": {"field": " on_existing ", "equals": null}}]}, {"use": "sdk:transfer", "id": "mine"}])"),
       "(VisibleWhen(field='on_existing', equals=None), 'transfer', [None, 'recognise'])",
       "f.visible_when, m.settings_schema[1].id, [f.default for f in m.settings_fields]"},
  };
}

// Cases about single fields, in the settings of a project and in the global ones.
std::vector<Case> fields() {
  const std::string f = "settings_schema field 'f'";
  const std::string g = "global_settings field 'f'";
  // Ends in a comma, so that further members can follow. The second option is a list with an
  // object in it, for which comparing texts or references would not do.
  const std::string choice = R"("type": "choice", "options": [{"value": "low"}, {"value": [2, {"a": 1}]}], )";
  // `means` is compared by value: 2.0 equals 2 at any depth, but true does not equal 1, though
  // Python says so. Some optional members of a wrong type are dropped without a refusal, as the
  // case with `"min": "5"` shows, where the field equals a plain one. In the last case `max` is 1
  // with 400 zeros, beyond the range of a double, which ends near 1.8e308, so it becomes None;
  // `min` becomes 10.0.
  return {
      {field(R"("id": "it's", "type": ["text"])"), R"(settings_schema field "it's" has unknown type ['text'])"},
      {field(R"("type": "multi", "label": null)"), f + " of type multi needs options"},
      {field(R"("type": "choice", "options": ["a"])"), "options of 'f' must be objects with a 'value'"},
      {field(R"("link": "javascript:go")"), f + " has a link that is not an http address"},
      {field(R"("link": 1)"), f + " has a link that is not an http address"},
      {field(R"("measures": "size")"),
       f + " measures 'size', which is not a metric; expected one of file.count, file.size, picture.height, "
           "picture.width, video.duration, video.height, video.resolution, video.width"},
      {field(R"("measures": "file.size")"), f + " is of type string and cannot measure anything"},
      {field(R"("remember": null)"), f + ": remember must be true or false"},
      {global(R"("remember": true)"), g + ": remember belongs to project settings"},
      {field(R"("label": "   ")"), f + " needs a non-empty label"},
      {field(R"("computed": "true")"), f + ": computed must be true or false"},
      {field(R"("required": 0)"), f + ": required must be true or false"},
      {field(R"("visible_when": {"field": "g"})"), f + R"(: visible_when must be {"field": <id>, "equals": <value>})"},
      {field(R"("visible_when": {"field": 1, "equals": 1})"), f + ": visible_when.field must be an id"},
      {field(R"("visible_when": {"field": " f", "equals": 1})"), f + ": visible_when points at itself"},
      {field(R"("visible_when": {"field": "F", "equals": 1})"),
       f + ": visible_when names 'F', which no field declares"},
      {global(R"("level": "Basic", "apply": 1)"),
       g + " must declare level as one of ['advanced', 'basic'], got 'Basic'"},
      {global(R"("apply": null)"), g + " must declare apply as one of ['live', 'next_run', 'restart'], got None"},
      {global(R"("wizard": {})"), g + " cannot ask for the wizard"},
      {field(R"("wizard": [])"), f + ": wizard must be an object"},
      {field(R"("wizard": {})"), f + ": wizard needs a 'means'"},
      {field(choice + R"("wizard": {"means": "LOW"})"), f + ": wizard means 'LOW', which is not one of its options"},
      {field(choice + R"("wizard": {"means": [2, {"a": true}]})"),
       f + ": wizard means [2, {'a': True}], which is not one of its options"},
      {field(R"("wizard": {"means": null})"), f + ": wizard needs a non-empty label"},
      {field(choice + R"("wizard": {"means": [2.0, {"a": 1.0}], "label": " w ", "help": 5})"),
       "WizardTick(label='w', help=None, means=[2.0, {'a': 1.0}])", "f.wizard"},
      {global(R"("type": "secret", "level": "advanced", "apply": "next_run")"), "('advanced', 'next_run', True, True)",
       "f.level, f.apply, f.remember, f.is_secret"},
      {field(R"("help": 1, "min": "5", "max": true, "pattern": 1, "options": "a", "subjects": 1, "modes": 1,
                "level": "expert", "link": null)"),
       "True", "f == SettingField('f', 'string', label='l')"},
      {field(R"("type": "integer", "default": "\ud800", "min": 10, "measures": "file.size", "options": [1],
                "remember": false, "required": true, "pattern": "(", "max": 1)" +
             std::string(400, '0')),
       R"(('\ud800', 10.0, None, (1,), False))", "f.default, f.min, f.max, f.options, f.remember"},
  };
}

// Cases about fields of type `rules`, with their modes, subjects and parts.
std::vector<Case> rule_fields() {
  const std::string f = "settings_schema field 'f'";
  // Ids are trimmed before they are compared, so `u` and `u ` are the same subject. Unknown modes
  // or operators are all named in one refusal. The last case shows what is let through: of the
  // options, the text `a` is dropped and the empty object kept, and `"named": "no"` counts as true
  // because it is not a boolean.
  return {
      {rules(R"("subjects": null)"), f + " of type rules needs subjects"},
      {rules(R"("subjects": [])"), f + ": subjects must be a non-empty list"},
      {rules(R"("subjects": ["u"])"), f + ": each subject must be an object"},
      {rules(R"("subjects": [{"id": "u", "ops": ["eq"]}, {"id": "u "}])"), f + ": subject 'u' declared twice"},
      {rules(R"("modes": [])"), f + ": modes must be a non-empty list"},
      {rules(R"("modes": ["all", "only_listed", 3])"), f + ": unknown modes all, 3"},
      {subject(R"("id": " ")"), f + ": a subject with no id"},
      {subject(R"("value": null)"), f + ": subject 'u' has unknown value kind None"},
      {subject(R"("ops": "eq")"), f + ": subject 'u' offers no operators"},
      {subject(R"("ops": ["eq", "like", ["x"]])"), f + ": subject 'u' names operators nothing can draw: like, ['x']"},
      {subject(R"("value": "choice")"), f + ": subject 'u' picks from a list and offers none"},
      {subject(R"("parts": false)"), f + ": parts of 'u' must be a list"},
      {subject(R"("parts": ["host"])"), f + ": a part of 'u' with no id"},
      {rules(R"("modes": ["only_listed", "only_listed"])"), "('only_listed', 'only_listed')", "f.modes"},
      {subject(R"("value": "choice", "options": ["a", {}], "label": "", "parts": [{"id": " p", "named": "no"}])"),
       "RuleSubject(id='u', label='', value='choice', parts=(RulePart(id='p', label=None, named=True),), ops=('eq',), "
       "options=({},))",
       "f.subjects[0]"},
  };
}

/// Prints for each folder's manifest the refusal or the value of the expression, and for a valid one also the part of
/// it that the core lists unchanged.
constexpr const char* SCRIPT = R"(
import json, sys
from qv_sdk import ManifestError, SettingField, load_manifest

def members(record, names):
    return {name: getattr(record, name) for name in names.split()}

def read(folder, expression):
    try:
        m = load_manifest(folder)
    except ManifestError as error:
        return {"result": str(error)}
    f = next(iter(m.settings_fields + m.global_fields), None)
    names = "id type default computed modes min max pattern required link level apply measures"
    listed = members(m, "id version protocol addresses") | {
        "name": m.display_name(),
        "description": m.display_description(),
        "settings_schema": [
            members(s, "id wizard") | {"fields": [members(f, names) for f in s.fields]} for s in m.settings_schema
        ],
    }
    return {"result": repr(eval(expression or "'(not refused)'")), "listed": listed}

print(json.dumps({folder: read(folder, expression) for folder, expression in json.loads(sys.argv[1]).items()}))
)";

/// Returns `whole` without the members that `part` lacks, at any depth.
Json cut_to(const Json& whole, const Json& part) {
  if (whole.is<JsonObject>() && part.is<JsonObject>()) {
    JsonObject kept;
    // Goes through the members of `part`, so the result also has their order, which matters when
    // the two are compared as texts. For example, `{"id": "s", "help": null}` cut to `{"id": "s"}`
    // is `{"id": "s"}`.
    for (const auto& [name, value] : part.as<JsonObject>()) {
      kept.set(name, cut_to(whole[name], value));
    }
    return kept;
  }
  if (whole.is<JsonArray>() && part.is<JsonArray>()) {
    // Elements are paired by their position. If `whole` has fewer, the result is shorter than
    // `part`, and the comparison of the two fails.
    std::size_t i = 0;
    return array_of(whole.as<JsonArray>(),
                    [&](const Json& each) { return cut_to(each, part.as<JsonArray>().at(i++)); });
  }
  // Simple values and pairs of different kinds come back uncut, so that a difference between them
  // stays visible.
  return whole;
}

// Writes the whole table as plug-ins of one home, has a single worker and then a core read them,
// and compares the answers by folder. The path of the folder is the key in all four maps.
TEST(Manifests, SameResultInCoreAndPlugin) {
  const TemporaryFolder home;
  std::map<std::string, Case> by_folder;
  JsonObject questions;
  for (const auto& cases : {documents(), declarations(), sections(), fields(), rule_fields()}) {
    // A copy, because `$ID` is replaced in it.
    for (Case each : cases) {
      // The map grows by one with each case, so the ids are case-0, case-1 and so on through all
      // five groups. This holds only as long as each folder is put into the map below.
      const std::string id = fmt::format("case-{}", by_folder.size());
      boost::replace_all(each.file, "$ID", id);
      boost::replace_all(each.expected, "$ID", id);
      const std::string folder = home.write("install/plugins/" + id + "/plugin.json", each.file).parent_path();
      questions.set(folder, each.expression);
      by_folder.emplace(folder, each);
    }
  }

  // One process answers for all folders, as starting a worker for each case would take long. The
  // script lies outside the plug-ins' folder, and the questions are its only argument.
  const ProcessResult worker =
      run_program({PROGRAM, "--run-worker", home.write("read.py", SCRIPT), write_json(questions, COMPACT)});
  ASSERT_EQ(worker.code, 0) << worker.err;
  const Json in_plug_in = read_json(worker.out);

  // Started only now, when all the manifests are on the disk.
  RunningCore core(home.path());
  const Json listing = read_json(core.client().ask("GET /api/plugins").body, STRICT_JSON);
  JsonObject in_core;
  for (const Json& broken : listing["broken"].as<JsonArray>()) {
    // A refused plug-in is listed with its directory, which is already the key that is needed.
    in_core.set(to_text(broken["directory"]), broken["error"]);
  }
  for (const Json& plugin : listing["plugins"].as<JsonArray>()) {
    // A valid one is found by its id, which is the name of its folder, so the path is put together
    // again.
    in_core.set((core.install_dir / "plugins" / to_text(plugin["id"])).string(), plugin);
  }

  for (const auto& [folder, each] : by_folder) {
    // The expected text alone would not tell which manifest has failed.
    SCOPED_TRACE(each.file);
    const Json& in_worker = in_plug_in[folder];
    if (each.expression.empty()) {
      // An accepted manifest would give `(not refused)` here, as the script puts that in place of
      // an empty expression.
      EXPECT_EQ(to_text(in_worker["result"]), folder + "/plugin.json: " + each.expected);
      // The core must refuse it with the same words as the SDK, path included.
      EXPECT_EQ(repr(in_core[folder]), repr(in_worker["result"]));
    } else {
      EXPECT_EQ(to_text(in_worker["result"]), each.expected);
      // The core lists more members than the worker prints, so its entry is cut down first.
      // Comparing the texts also tells 1 from 1.0 and shows a different order.
      EXPECT_EQ(repr(cut_to(in_core[folder], in_worker["listed"])), repr(in_worker["listed"]));
    }
  }
  // Even after reading so many faulty manifests, the core must end in good order.
  EXPECT_EQ(core.stop().code, 0);
}

}  // namespace
