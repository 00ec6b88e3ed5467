/*
 * Checks how the arguments of a tool call are tidied by sent() and then validated by check()
 * against the tool's JSON Schema. The helpers build a schema from fragments of JSON and reduce a
 * refusal to a text of paths and rules, so that an expectation covers the faults, their number and
 * their order. The last test is about schemas and arguments that are costly to check.
 */
#include "qv_core/mcp/arguments.hpp"

#include <fmt/core.h>
#include <gtest/gtest.h>

#include "qv_core/mcp/outcome.hpp"
#include "qv_sdk/text/json_reader.hpp"
#include "qv_sdk/text/json_writer.hpp"
#include "tests/refusal.hpp"

namespace qv_core::mcp {
namespace {

using namespace qv_sdk::text;

JsonObject object(const std::string& json) { return read_json(json).as<JsonObject>(); }

/// Returns the schema of a tool with these properties.
JsonObject tool_schema(const std::string& properties, const std::string& more = "") {
  // Doubled braces are literal ones for fmt. `more` follows the closed "properties" object, so it
  // must begin with a comma.
  return object(
      fmt::format(R"({{"type": "object", "additionalProperties": false, "properties": {{{}}}{}}})", properties, more));
}

/// Returns the path and the broken rule of each fault; "" for arguments that pass.
std::string check_errors(const JsonObject& schema, const std::string& arguments) {
  try {
    check(ArgumentSchema(schema), object(arguments));
    return "";
  } catch (const Refused& refusal) {
    const CallOutcome outcome = refusal.outcome();
    EXPECT_EQ(outcome.code, "INVALID_ARGUMENTS");
    std::string found;
    for (const Json& error : outcome.structured["error"]["details"]["errors"].as<JsonArray>()) {
      found += fmt::format("{} {}, ", to_text(error["path"]), to_text(error["rule"]));
    }
    return found;
  }
}

TEST(ToolArguments, EmptyOptionalValuesDropped) {
  const JsonObject schema = tool_schema(R"(
      "text": {"type": "string", "minLength": 1}, "or_null": {"type": ["string", "null"]}, "needed": {"type": "string"},
      "one_of": {"enum": ["", 1]}, "constant": {"const": null}, "elsewhere": {"$ref": "#/x"}, "any": true,
      "several": {"anyOf": [{"type": "string"}, {"oneOf": [{"type": "null"}]}]}, "all": {"allOf": [{"type": "null"}]})",
                                        R"(, "required": ["needed"])");
  // Gives the same value to every property and to the unknown "x", and returns the names that
  // sent() keeps.
  const auto kept = [&](const char* value) {
    JsonObject arguments;
    for (const char* name :
         {"text", "or_null", "needed", "one_of", "constant", "elsewhere", "any", "several", "all", "x"}) {
      arguments.set(name, read_json(value));
    }
    std::string names;
    for (const auto& [name, unused] : sent(schema, arguments)) {
      names += name + ' ';
    }
    return names;
  };
  // Null stays where the schema names it, also within nested anyOf and oneOf, but "all" shows that
  // allOf isn't searched. Required and unknown properties and those behind a $ref are kept
  // whatever they hold.
  EXPECT_EQ(kept("null"), "or_null needed constant elsewhere several x ");
  // An empty string is dropped even where the type allows strings. Only the enum that lists it
  // saves "one_of".
  EXPECT_EQ(kept("\"\""), "needed one_of elsewhere x ");
  EXPECT_EQ(kept("0"), "text or_null needed one_of constant elsewhere any several all x ");
}

TEST(ToolArguments, ErrorsSortedByPath) {
  const JsonObject schema = tool_schema(
      R"("list": {"type": "array", "items": {"type": "integer"}}, "tags": {"type": "object"}, "n": {"maximum": 9})",
      R"(, "required": ["list"])");
  const std::string cases[][2] = {
      {R"({"list": [1, 2.0, 12345678901234567890, 1e20]})", ""},
      {R"({})", "(arguments) required, "},
      {R"({"list": [], "more": 1, "n": 10})", "(arguments) additionalProperties, n maximum, "},
      {R"({"list": [0, 0, "", 0, 0, 0, 0, 0, 0, 0, "", "", "", "", ""]})",
       "list/10 type, list/11 type, list/12 type, list/13 type, list/14 type, "},
      {R"({"list": [0.5], "tags": {"a": [0, "\ud800"]}})", "tags/a/1 encoding, "},
      {R"({"tags": {"\udfff": 1}})", "tags/\xef\xbf\xbd\xef\xbf\xbd\xef\xbf\xbd encoding, "},
  };
  // Whole numbers such as 2.0 and 1e20 pass as integers. The long list has six faults, but five
  // are reported: paths are sorted as text, which puts list/2 after list/14 and so beyond the
  // limit. A lone surrogate is reported alone, without the faults of type or the missing list.
  for (const auto& [arguments, expected] : cases) {
    EXPECT_EQ(check_errors(schema, arguments), expected) << arguments;
  }

  const std::string long_name(400, 'x');
  const std::string message = refusal<Refused>(
      [&] { check(ArgumentSchema(schema), object(fmt::format(R"({{"list": [], "{}": 1}})", long_name))); });
  // The name alone has 400 characters, so the fault's text is cut to 300 after its path.
  EXPECT_EQ(message.size(), std::string("(arguments): ").size() + 300);
}

TEST(ToolArguments, JsonSchemaKeywords) {
  const JsonObject schema = tool_schema(R"(
      "tree": {"$ref": "#/$defs/node"}, "when": {"format": "date"}, "name": {"pattern": "^\\p{Lu}\\w+$"},
      "tags": {"patternProperties": {"^x-": {"type": "string"}, "é$": {}}, "additionalProperties": false})",
                                        R"(, "$schema": "http://json-schema.org/draft-04/schema#",
       "dependentRequired": {"tree": ["name"]}, "dependentSchemas": {"when": {"required": ["name"]}},
       "$defs": {"node": {"type": "array", "prefixItems": [{"type": "string"}], "items": {"$ref": "#/$defs/node"}}})");
  const std::string cases[][2] = {
      {R"({"tree": ["a", ["b", ["c"]]], "when": "never", "name": "Émile", "tags": {"x-a": "", "x-é": "b", "é": 0}})",
       ""},
      {R"({"tree": ["a", ["b", [3]]], "name": "émile"})", "name pattern, tree/1/1/0 type, "},
      {R"({"tags": {"x-a": 1, "y": 2}})", "tags additionalProperties, tags/x-a type, "},
      {R"({"tree": ["a"], "when": 1})", "(arguments) required, (arguments) required, "},
  };
  // Newer keywords such as prefixItems work although the schema declares draft 4, and "format"
  // isn't enforced. Patterns know Unicode, so "É" is an upper-case letter. In the last case "tree"
  // and "when" each demand the missing name, which gives two faults.
  for (const auto& [arguments, expected] : cases) {
    EXPECT_EQ(check_errors(schema, arguments), expected) << arguments;
  }
}

TEST(ToolArguments, InvalidSchemas) {
  EXPECT_EQ(refusal<SchemaError>([] { ArgumentSchema(tool_schema(R"("a": {"items": {"type": "strnig"}})")); }),
            "property 'a'/items/type: 'strnig' is not a valid enum value.");

  // Each of these must fail while the schema is being built, before there are any arguments. That
  // includes references to other documents.
  for (const char* property :
       {R"("type": "strnig")", R"("minimum": "1")", R"("pattern": "(")", R"("patternProperties": {"[": {}})",
        R"("$ref": "#/$defs/none")", R"("$ref": "http://127.0.0.1:9/schema")", R"("$ref": "file:///etc/passwd")"}) {
    EXPECT_THROW(ArgumentSchema(tool_schema(fmt::format(R"("a": {{{}}})", property))), SchemaError) << property;
  }
}

TEST(ToolArguments, LimitsOnTimeAndRecursion) {
  const std::string a_million(1'000'000, 'a');
  const JsonObject slow = tool_schema(R"("a": {"pattern": "^(a+)+$"}, "b": {"pattern": "^(a|b)*$"},
                                    "c": {"patternProperties": {"^(a|b)*$": {"type": "string"}}})");
  // The final "!" rules out a match, and a backtracking engine would try exponentially many ways
  // to split the run of letters.
  EXPECT_EQ(check_errors(slow, fmt::format(R"({{"a": "{}!"}})", a_million)), "a pattern, ");
  // Here the text does fit the pattern, and so does the property's name. Both are expected as
  // faults all the same, so a match that costs too much counts as failed.
  EXPECT_EQ(check_errors(slow, fmt::format(R"({{"b": "{0}", "c": {{"{0}": ""}}}})", a_million)),
            "b pattern, c patternProperties, ");

  // Comparing each pair of 100,000 numbers would take about 5 billion steps, so uniqueness has to
  // be found in another way. It must still see that 7.0 equals 7.
  std::string numbers = "0";
  for (int i = 1; i < 100'000; ++i) {
    numbers += fmt::format(",{}", i);
  }
  const JsonObject unique = tool_schema(R"("a": {"uniqueItems": true})");
  EXPECT_EQ(check_errors(unique, fmt::format(R"({{"a": [{}]}})", numbers)), "");
  EXPECT_EQ(check_errors(unique, fmt::format(R"({{"a": [{}, 7.0]}})", numbers)), "a uniqueItems, ");

  // The reference leads back to itself without going deeper into the value. Building the schema
  // succeeds, and the loop is reported only when arguments are checked.
  const ArgumentSchema endless(
      tool_schema(R"("a": {"$ref": "#/$defs/a"})", R"(, "$defs": {"a": {"anyOf": [{"$ref": "#/$defs/a"}]}})"));
  EXPECT_EQ(refusal<SchemaError>([&] { endless.faults_in(object(R"({"a": 1})")); }),
            "the schema refers to itself without end");

  // This recursion does end, but each level of nesting triples the work: ten levels already mean
  // 3^10 = 59049 visits to the innermost value.
  const ArgumentSchema branching(tool_schema(R"("a": {"$ref": "#/$defs/a"})", R"(, "$defs": {"a": {"allOf": [
      {"items": {"$ref": "#/$defs/a"}}, {"items": {"$ref": "#/$defs/a"}}, {"items": {"$ref": "#/$defs/a"}}]}})"));
  EXPECT_EQ(
      refusal<SchemaError>([&] { branching.faults_in(object(R"({"a": [[[[[[[[[[[[[[[[[[[[1]]]]]]]]]]]]]]]]]]]]})")); }),
      "the arguments take too long to check");

  // Each round of the reference goes one array deeper here, so 250 levels are legitimate and
  // mustn't be taken for an endless schema.
  const std::string deep = std::string(250, '[') + '1' + std::string(250, ']');
  const JsonObject nested = tool_schema(R"("a": {"$ref": "#/$defs/a"})", R"(, "$defs": {"a": {"anyOf": [
      {"type": "integer"}, {"allOf": [{"type": "array", "items": {"$ref": "#/$defs/a"}}]}]}})");
  EXPECT_EQ(check_errors(nested, fmt::format(R"({{"a": {}}})", deep)), "");
}

}  // namespace
}  // namespace qv_core::mcp
