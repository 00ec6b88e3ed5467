/*
 * Registers both halves of a plug-in's tools: the declarations that offer them, and the results or
 * refusals that answer a call. Python values are largely taken in as unchecked JSON, and the
 * checks of the C++ types then decide on them. `PluginTool` and `PluginTools` keep what was
 * declared and build the strict form anew for each check and each `to_dict`; the parsers go the
 * other way, through `to_plugin_form`. `PluginImage` and `PluginResult` instead fill in their base
 * class during `check`. `resolve_pointer` walks through Python objects directly, one step of
 * `part_of` at a time.
 */
#include "qv_sdk/python/bindings/bindings.hpp"
#include "qv_sdk/python/json.hpp"
#include "qv_sdk/python/record.hpp"
#include "qv_sdk/text/json_pointer.hpp"
#include "qv_sdk/tools/answer.hpp"
#include "qv_sdk/tools/declaration.hpp"

namespace qv_sdk::python {
namespace {

using text::Json;
using namespace tools;

constexpr const char* TO_DICT = "Returns the dict that is sent to the core.";

/// Converts a value without checking its type, since the code that reads it says best what is wrong. Any mapping counts
/// as a dict, and raises TypeError or ValueError if JSON can't hold what is in it.
Json to_unchecked_json(py::handle value) {
  // Only mappings take the strict way below, where a value that JSON can't hold raises. Everything
  // else goes to the lenient conversion, so a wrong type gets as far as the check that names it.
  if (!is_mapping(value)) {
    return to_json_or_repr(value);
  }
  return value.cast<text::JsonObject>();
}

/// Thrown for an answer with a value that JSON can't hold. The worker tells the core so in other words than it does for
/// a failure of the tool.
class UnwritableAnswer : public std::invalid_argument {
 public:
  using std::invalid_argument::invalid_argument;
};

/// Like `to_unchecked_json`, for a part of an answer.
Json to_answer_json(py::handle value) {
  try {
    return to_unchecked_json(value);
  } catch (const py::builtin_exception& error) {
    // Keeps the text and changes only the type. `builtin_exception` is the base of pybind11's
    // type_error, value_error and cast_error, but not of error_already_set, which passes through
    // unchanged.
    throw UnwritableAnswer(error.what());
  }
}

// INDEX is the place in HINTS of the name that the message gives. The numbers 0 to 3 in the record
// of Hints must therefore follow the order of that table, or the message would blame another hint.
template <std::size_t INDEX>
bool hint_in(py::handle value) {
  // `cast<bool>` alone would be too generous: it turns None into false and 1 into true.
  if (!py::isinstance<py::bool_>(value)) {
    throw ToolDeclarationError("hint " + std::string(HINTS[INDEX].name) + " must be true or false");
  }
  return value.cast<bool>();
}

// Anything but a Hints becomes an empty optional instead of an error here, which leaves it to
// ToolDeclaration to judge a tool without hints.
std::optional<Hints> hints_in(py::handle value) {
  return py::isinstance<Hints>(value) ? std::optional(value.cast<Hints>()) : std::nullopt;
}

/// Stores what was declared, so that a plug-in reads its own values back.
struct PluginTool : UncheckedTool {
  // The declaration is built only for the exception that its construction may throw, and is then
  // dropped. Since nothing is kept, `to_dict` builds it again from the current members.
  void check() const { declaration(); }
  ToolDeclaration declaration() const { return ToolDeclaration(*this); }
  text::JsonObject to_dict() const { return declaration().to_dict(); }
};

/// Returns a field for a list of words, which is stored as it was given and read as a tuple.
Field<PluginTool> words(const char* name, Json UncheckedTool::* member, const char* doc) {
  Field<PluginTool> field(name, "tuple[str, ...]", member, doc, OPTIONAL, to_unchecked_json);
  // Replaces the getter, so that Python reads a tuple and not the stored JSON. The lambda outlives
  // this function and so captures the pointer to the member by value. It takes the stored value to
  // be an array.
  field.get = [member](const PluginTool& tool) { return tuple_of((tool.*member).as<text::JsonArray>()); };
  return field;
}

struct PluginTools {
  // Kept as Python objects, so that a plug-in reads back the ones it passed, and so that a wrong
  // one gets as far as `offered`, which can name its type.
  std::vector<py::object> tools{};
  Json instructions = "";

  void check() const { offered(); }

  // Builds the strict form or throws at the first fault: first each tool in turn, then the tools
  // as a whole, and the instructions last. With no tools the loop does nothing, and the check of
  // `Tools` still runs.
  Tools offered() const {
    Tools offered;
    for (const py::object& tool : tools) {
      // Without this test, the cast below would fail with pybind11's cast_error, and not with a
      // ToolDeclarationError that names the type.
      if (!py::isinstance<PluginTool>(tool)) {
        throw ToolDeclarationError("tools must be ToolDeclaration, got " + type_name_of(tool));
      }
      offered.tools.push_back(tool.cast<const PluginTool&>().declaration());
    }
    // Needs the complete list of tools, so it can't move into the loop.
    offered.check();
    // The instructions were taken in unchecked, so their type has to be settled before they are
    // read as a string.
    if (!instructions.is<std::string>()) {
      throw ToolDeclarationError("instructions must be a string");
    }
    offered.instructions = instructions.as<std::string>();
    return offered;
  }

  text::JsonObject to_dict() const { return offered().to_dict(); }
};

PluginTool to_plugin_form(ToolDeclaration tool) {
  // The inner braces initialize the base UncheckedTool, whose members can't be named from the
  // outer ones. `audience` and `requirements` go back from typed lists to JSON arrays, the form in
  // which `words` reads them.
  return {{.name = std::move(tool.name),
           .description = std::move(tool.description),
           .input_schema = std::move(tool.input_schema),
           .hints = tool.hints,
           .audience = text::array_of(tool.audience),
           .timeout_s = std::move(tool.timeout_s),
           .requirements = text::array_of(tool.requirements)}};
}

PluginTools to_plugin_form(Tools offered) {
  PluginTools form{.instructions = std::move(offered.instructions)};
  for (ToolDeclaration& tool : offered.tools) {
    // Each tool becomes a Python object of the registered class, just as if a plug-in had
    // constructed it, and so passes the test of type in `offered`.
    form.tools.push_back(py::cast(to_plugin_form(std::move(tool))));
  }
  return form;
}

void add_declarations(py::module_& module) {
  module.attr("NAME_PATTERN") = NAME_PATTERN;
  module.attr("DEFAULT_TIMEOUT_S") = DEFAULT_TIMEOUT_S;
  module.attr("MAX_TIMEOUT_S") = MAX_TIMEOUT_S;
  module.attr("AUDIENCES") = frozenset_of(text::TEXTS<Audience>);
  module.attr("REQUIREMENTS") = frozenset_of(text::TEXTS<Requirement>);
  module.attr("HINT_NAMES") = tuple_of(HINT_NAMES);
  error_type<ToolDeclarationError>(module, "ToolDeclarationError", "A declaration that the core would refuse.",
                                   PyExc_ValueError);

  // Each hint has a converter with its own index, so a new hint needs its place in HINTS and the
  // same number here.
  record<Hints>(module, "Hints",
                "What a call does to the world. An AI app decides by it whether to ask the person first.",
                {{"read_only", &Hints::read_only, "it only reads", OPTIONAL, hint_in<0>},
                 {"destructive", &Hints::destructive, "it leaves a lasting change behind", OPTIONAL, hint_in<1>},
                 {"idempotent", &Hints::idempotent, "the same call again changes nothing more", OPTIONAL, hint_in<2>},
                 {"open_world", &Hints::open_world, "it goes out to the network", OPTIONAL, hint_in<3>}})
      .def("to_dict", &Hints::to_dict, TO_DICT);
  // `requires` is a keyword in C++20, so the member behind it is called `requirements`. The
  // unchecked converters let a wrong type through to `check`, so that the plug-in gets the message
  // of the declaration and not one of pybind11.
  record<PluginTool>(
      module, "ToolDeclaration", "One tool. An AI model reads all of it, so leave nothing to guess.",
      {{"name", "str", &PluginTool::name, "small letters, digits and underscores; no other plug-in's tool may have it",
        REQUIRED, to_unchecked_json},
       {"description", "str", &PluginTool::description, "what it does, and when to use it", REQUIRED,
        to_unchecked_json},
       {"input_schema", "dict[str, Any]", &PluginTool::input_schema,
        "the JSON Schema of the arguments: an object with `additionalProperties` false, and for each property a type "
        "and a description",
        REQUIRED, to_unchecked_json},
       {"hints", "qv_sdk.tools.Hints", &PluginTool::hints, "its Hints", REQUIRED, hints_in},
       words("audience", &PluginTool::audience, "who may call it: \"agent\", \"ui\" or \"core\""),
       {"timeout_s", "float", &PluginTool::timeout_s, "the seconds that a call may take, 120 at most", OPTIONAL,
        to_unchecked_json},
       words("requires", &PluginTool::requirements, "(\"browser\",) if it needs one")})
      .def("to_dict", &PluginTool::to_dict, TO_DICT);
  record<PluginTools>(module, "Tools", "The answer of `Plugin.tools`.",
                      {{"tools", "tuple[qv_sdk.tools.ToolDeclaration, ...]", &PluginTools::tools,
                        "a ToolDeclaration of each", OPTIONAL},
                       {"instructions", "str", &PluginTools::instructions, "a paragraph about them, for the agent",
                        OPTIONAL, to_unchecked_json}})
      .def("to_dict", &PluginTools::to_dict, TO_DICT);

  // Returns the same class that a plug-in constructs, so a parsed tool can be put into a `Tools`
  // like any other.
  module.def(
      "parse_tool", [](const Json& raw, const Text& where) { return to_plugin_form(parse_tool(raw, where)); },
      py::arg("raw"), py::arg("where") = "tool",
      "Reads the dict of a ToolDeclaration, as the core does. Raises ToolDeclarationError.");
  module.def(
      "parse_tools", [](const Json& raw, const Text& where) { return to_plugin_form(parse_tools(raw, where)); },
      py::arg("raw"), py::arg("where") = "tools",
      "Reads the dict of a Tools. Raises ToolDeclarationError even if only one of the tools is invalid.");
}

struct PluginImage : Image {
  // What the attribute `data` is bound to in Python. The `data` of the base is a copy of its
  // contents, made by `check`.
  py::object bytes;

  void check() {
    // A str would also pass `cast<std::string>`, as its UTF-8 text, so the type is tested first.
    // Whatever isn't bytes counts as empty data, and the check of the base decides about that.
    data = py::isinstance<py::bytes>(bytes) ? bytes.cast<std::string>() : "";
    Image::check();
  }
};

struct PluginResult : ToolResult {
  std::vector<PluginImage> pictures;

  void check() {
    // Fills the list of the base before the base checks it. `assign` replaces what was there, so a
    // second check doesn't double the images. Each picture must have had its own check by now,
    // since that is what fills in its data.
    images.assign(pictures.begin(), pictures.end());
    ToolResult::check();
  }
};

void add_answers(py::module_& module) {
  module.attr("CODE_PATTERN") = CODE_PATTERN;
  module.attr("STOPPED_CODE") = STOPPED_CODE;
  module.attr("INTERNAL_CODE") = INTERNAL_CODE;
  error_type<UnwritableAnswer>(module, "UnwritableAnswer", "An answer with a value that JSON can't hold.",
                               PyExc_ValueError);

  record<PluginImage>(
      module, "Image", "A picture beside a result.",
      {{"mime", "str", &PluginImage::mime, "its media type, such as \"image/png\"", REQUIRED, to_unchecked_json},
       {"data", "bytes", &PluginImage::bytes, "its bytes"}})
      .def("to_dict", &PluginImage::to_dict, TO_DICT);
  // `params` alone goes through `to_answer_json`, so that a value in it that JSON can't hold
  // raises UnwritableAnswer.
  record<Activity>(
      module, "Activity", "The line about a call that a person reads in the agent's window. It is stored.",
      {{"key", "str", &Activity::key, "the i18n key of the sentence, from your plugin.json", REQUIRED,
        to_unchecked_json},
       {"params", "dict[str, Any]", &Activity::params,
        "a dict of its parameters: an address or a count, but never a secret", OPTIONAL, to_answer_json},
       {"site", "str | None", &Activity::site, "the site that it was about", OPTIONAL, to_unchecked_json},
       {"off_site", &Activity::off_site, "whether it went beyond that site", OPTIONAL, truth_of},
       {"page", "str | None", &Activity::page, "the page that it was about", OPTIONAL, to_unchecked_json},
       {"ask", "Any", &Activity::ask, "what the person is asked, if anything", OPTIONAL, to_unchecked_json}})
      .def("to_dict", &Activity::to_dict, TO_DICT);
  // `images` is bound to `pictures`, the Images as Python knows them, and not to the list of the
  // base that `check` derives from it. `result` goes through `to_answer_json`, which keeps an
  // unwritable value apart from other faults.
  record<PluginResult, py::value_error>(
      module, "ToolResult", "The answer to a call that worked.",
      {{"result", "dict[str, Any]", &PluginResult::result, "a dict of what JSON can hold", OPTIONAL, to_answer_json},
       {"images", &PluginResult::pictures, "Images beside it", OPTIONAL},
       {"activity", &PluginResult::activity, "an Activity", OPTIONAL},
       {"untrusted", "tuple[str, ...]", &PluginResult::untrusted,
        "a JSON Pointer, such as \"/rows/0/title\", to each value whose text is from somebody else's page", OPTIONAL}})
      .def("to_dict", &PluginResult::to_dict, TO_DICT);
  // `details` is converted like the `result` of a ToolResult, so an unwritable value is reported
  // in the same way whether a call worked or not.
  record<Refusal, py::value_error>(
      module, "Refusal", "What a ToolError says.",
      {{"code", "str", &Refusal::code, "", REQUIRED, to_unchecked_json},
       {"message", "str", &Refusal::message, "", REQUIRED, to_unchecked_json},
       {"hint", "str | None", &Refusal::hint, "", OPTIONAL, to_unchecked_json},
       {"details", "dict[str, Any] | None", &Refusal::details, "", OPTIONAL, to_answer_json},
       {"activity", &Refusal::activity, "", OPTIONAL},
       {"untrusted", "tuple[str, ...]", &Refusal::untrusted, "", OPTIONAL}})
      .def("to_dict", &Refusal::to_dict)
      .def("to_answer", &Refusal::to_answer);
}

// Takes one step of a JSON Pointer and says what kind of container it met, with the part if it is
// there. For "/rows/0/title" in {"rows": [{"title": "A"}]}, "rows" gives NAMED and the list, "0"
// gives NUMBERED and the inner dict, and "title" gives NAMED and "A". One more token would give
// NONE, as a text has no parts.
std::pair<text::Parts, std::optional<py::object>> part_of(const py::object& value, const std::string& token) {
  if (is_mapping(value)) {
    const py::str name = to_str(token);
    // Asked before the lookup, so that a missing name gives an empty part and no KeyError. It also
    // keeps a defaultdict from adding the name merely because it was looked up.
    const bool is_there = value.contains(name);
    return {text::Parts::NAMED, is_there ? std::optional<py::object>(value[name]) : std::nullopt};
  }
  // Only lists and tuples count. Python can index a str or bytes too, but in JSON a text is a
  // single value.
  if (py::isinstance<py::list>(value) || py::isinstance<py::tuple>(value)) {
    const auto index = text::index_in(py::len(value), token);
    return {text::Parts::NUMBERED, index ? std::optional<py::object>(value[py::int_(*index)]) : std::nullopt};
  }
  return {text::Parts::NONE, std::nullopt};
}

}  // namespace

void fill_tools(py::module_& module) {
  add_declarations(module);
  add_answers(module);
  error_type<text::PointerError>(module, "PointerError", "A JSON Pointer that names nothing in its document.",
                                 PyExc_ValueError);
  // The document isn't converted to JSON: `part_of` hands on the objects that it finds, so the
  // pointer can also lead to a value that JSON couldn't hold.
  module.def(
      "resolve_pointer",
      [](const py::object& document, const Typed<"str">& pointer) {
        return text::follow_pointer(document, to_unchecked_json(pointer), part_of);
      },
      py::arg("document"), py::arg("pointer"),
      "The value that a JSON Pointer such as \"/rows/0/title\" names. Raises PointerError.");
}

}  // namespace qv_sdk::python
