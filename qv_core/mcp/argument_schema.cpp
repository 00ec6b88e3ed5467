#include "qv_core/mcp/argument_schema.hpp"

#include <fmt/core.h>

#include <cmath>
#include <jsoncons/json.hpp>
#include <jsoncons_ext/jsonschema/jsonschema.hpp>
#include <map>
#include <optional>
#include <set>

#include "qv_core/platform/process.hpp"
#include "qv_core/support/loop.hpp"
#include "qv_core/support/pattern.hpp"
#include "qv_sdk/text/quote.hpp"

namespace {

using Document = jsoncons::json;

/// Limits for one check. A schema can refer to itself without end, or take minutes for a few kilobytes.
constexpr int MAX_DEPTH = 4000;  ///< levels of recursion, which fit on a thread's stack
constexpr qv_core::RealSeconds MAX_CPU_TIME{1.0};

struct Check {
  int depth = 0;
  unsigned steps = 0;
  qv_core::RealSeconds start_time = qv_core::platform::thread_cpu_time();
};
thread_local Check check;  ///< the one that this thread is running

/// One level of recursion into the schema. Throws SchemaError beyond the limits.
class RecursionGuard {
 public:
  RecursionGuard() {
    constexpr unsigned STEPS_BETWEEN_TIME_CHECKS = 1000;
    if (check.depth == 0) {
      check = {};
    }
    if (check.depth == MAX_DEPTH) {
      throw qv_core::mcp::SchemaError("the schema refers to itself without end");
    }
    if (++check.steps % STEPS_BETWEEN_TIME_CHECKS == 0) {
      check_time();
    }
    ++check.depth;
  }
  RecursionGuard(const RecursionGuard&) = delete;
  RecursionGuard& operator=(const RecursionGuard&) = delete;
  ~RecursionGuard() { --check.depth; }

  static void check_time() {
    if (qv_core::platform::thread_cpu_time() - check.start_time > MAX_CPU_TIME) {
      throw qv_core::mcp::SchemaError("the arguments take too long to check");
    }
  }
};

/// Like `matches_part`, but throws SchemaError if the check's time is up.
bool matches(const std::string& pattern, const std::string& value) {
  RecursionGuard::check_time();
  return qv_core::matches_part(pattern, value);
}

/// Returns the message for a text that can't be matched with the pattern in the time and memory allowed for that.
std::string pattern_limit_message(const std::string& pattern, const qv_core::PatternError& error) {
  return "The text is too much for the pattern '" + pattern + "': " + error.what() + ".";
}

}  // namespace

// The library matches patterns with `std::regex`, which overflows the stack on a long text, and may take forever. It
// has no hook for another engine, so these functions of its templates are specialized here. `std::regex` also rejects
// valid patterns, so it never gets one.
namespace jsoncons::jsonschema {

// These leave out the path through the schema: nobody reads it, and the library would copy all of it at each step.
template <>
eval_context<Document>::eval_context(const eval_context& parent, const std::string& /*name*/)
    : dynamic_scope_(parent.dynamic_scope_), flags_(parent.flags_) {}
template <>
eval_context<Document>::eval_context(const eval_context& parent, std::size_t /*index*/)
    : dynamic_scope_(parent.dynamic_scope_), flags_(parent.flags_) {}
template <>
eval_context<Document>::eval_context(const eval_context& parent, const std::string& /*name*/, evaluation_flags flags)
    : dynamic_scope_(parent.dynamic_scope_), flags_(flags) {}
template <>
eval_context<Document>::eval_context(const eval_context& parent, std::size_t /*index*/, evaluation_flags flags)
    : dynamic_scope_(parent.dynamic_scope_), flags_(flags) {}

template <>
walk_result validator_base<Document>::validate(const eval_context<Document>& context, const Document& instance,
                                               const jsonpointer::json_pointer& location, evaluation_results& results,
                                               error_reporter& reporter, Document& patch) const {
  const RecursionGuard guard;
  return do_validate(context, instance, location, results, reporter, patch);
}

template <>
std::unique_ptr<pattern_validator<Document>> keyword_validator_factory<Document>::make_pattern_validator(
    const compilation_context<Document>& context, const Document& pattern, const Document& parent) {
  auto pattern_text = pattern.as<std::string>();
  qv_core::matches_part(pattern_text, "");
  return std::make_unique<pattern_validator<Document>>(parent, context.make_schema_location("pattern"), "",
                                                       pattern_text, std::regex());
}

template <>
walk_result pattern_validator<Document>::do_validate(const eval_context<Document>& context, const Document& instance,
                                                     const jsonpointer::json_pointer& location,
                                                     evaluation_results& /*results*/, error_reporter& reporter,
                                                     Document& /*patch*/) const {
  if (!instance.is_string()) {
    return walk_result::advance;
  }
  std::string message = "The text does not match the pattern '" + pattern_string_ + "'.";
  try {
    if (matches(pattern_string_, instance.as<std::string>())) {
      return walk_result::advance;
    }
  } catch (const qv_core::PatternError& error) {
    message = pattern_limit_message(pattern_string_, error);
  }
  return reporter.error(make_validation_message(context.eval_path(), location, message));
}

template <>
std::unique_ptr<pattern_properties_validator<Document>>
keyword_validator_factory<Document>::make_pattern_properties_validator(const compilation_context<Document>& context,
                                                                       const Document& patterns, const Document& parent,
                                                                       anchor_uri_map_type& anchors) {
  std::vector<std::pair<std::regex, schema_validator_ptr_type>> schemas;
  for (const auto& pattern : patterns.object_range()) {
    qv_core::matches_part(pattern.key(), "");
    schemas.emplace_back(std::regex(),
                         factory_->make_cross_draft_schema_validator(context, pattern.value(), {}, anchors));
  }
  return std::make_unique<pattern_properties_validator<Document>>(parent, context.get_base_uri(), "",
                                                                  std::move(schemas));
}

template <>
walk_result pattern_properties_validator<Document>::validate(const eval_context<Document>& context,
                                                             const Document& instance,
                                                             const jsonpointer::json_pointer& location,
                                                             evaluation_results& results, error_reporter& reporter,
                                                             Document& patch,
                                                             std::unordered_set<std::string>& allowed) const {
  if (!instance.is_object()) {
    return walk_result::advance;
  }
  for (const auto& member : instance.object_range()) {
    auto schema_of = pattern_properties_.begin();  // in the same order as the patterns
    for (const auto& pattern : schema().at("patternProperties").object_range()) {
      const auto& [unused, member_schema] = *schema_of++;
      const std::size_t errors = reporter.error_count();
      try {
        if (!matches(pattern.key(), member.key())) {
          continue;
        }
      } catch (const qv_core::PatternError& error) {
        reporter.error(
            make_validation_message(context.eval_path(), location, pattern_limit_message(pattern.key(), error)));
      }
      allowed.insert(member.key());
      member_schema->validate({context, member.key(), {}}, member.value(), location / member.key(), results, reporter,
                              patch);
      if (errors == reporter.error_count()) {
        results.evaluated_properties.insert(member.key());
      }
    }
  }
  return walk_result::advance;
}

/// The library compares each element with every other, which takes minutes for as many as a request may bring.
template <>
bool unique_items_validator<Document>::array_has_unique_items(const Document& array) {
  const auto less = [](const Document* left, const Document* right) { return left->compare(*right) < 0; };
  std::set<const Document*, decltype(less)> seen(less);
  return std::ranges::all_of(array.array_range(), [&](const Document& item) { return seen.insert(&item).second; });
}

// The library reports these faults at the member that requires something of the others. They belong to the object that
// has the member.
template <>
walk_result dependent_required_validator<Document>::do_validate(const eval_context<Document>& context,
                                                                const Document& instance,
                                                                const jsonpointer::json_pointer& location,
                                                                evaluation_results& results, error_reporter& reporter,
                                                                Document& patch) const {
  for (const auto& [name, required] : dependent_required_) {
    if (instance.is_object() && instance.contains(name)) {
      required->validate(context, instance, location, results, reporter, patch);
    }
  }
  return walk_result::advance;
}
template <>
walk_result dependent_schemas_validator<Document>::do_validate(const eval_context<Document>& context,
                                                               const Document& instance,
                                                               const jsonpointer::json_pointer& location,
                                                               evaluation_results& results, error_reporter& reporter,
                                                               Document& patch) const {
  for (const auto& [name, schema] : dependent_schemas_) {
    if (instance.is_object() && instance.contains(name)) {
      schema->validate(context, instance, location, results, reporter, patch);
    }
  }
  return walk_result::advance;
}

}  // namespace jsoncons::jsonschema

namespace qv_core::mcp {
namespace {

namespace jsonschema = jsoncons::jsonschema;
namespace text = qv_sdk::text;
using Schema = jsonschema::json_schema<Document>;
using Fault = jsonschema::validation_message;

struct DocumentConverter {
  Document operator()(std::nullptr_t) const { return Document::null(); }
  Document operator()(const text::BigInteger& number) const { return {number.digits, jsoncons::semantic_tag::bigint}; }
  /// The library converts every whole number to an integer type, which can't hold one such as 1e20.
  Document operator()(double number) const {
    const bool is_huge = std::isfinite(number) && std::abs(number) >= 0x1p63;
    return is_huge ? Document(fmt::format("{:.0f}", number), jsoncons::semantic_tag::bigint) : Document(number);
  }
  Document operator()(const text::JsonArray& elements) const {
    Document array(jsoncons::json_array_arg);
    array.reserve(elements.size());
    for (const text::Json& element : elements) {
      array.push_back(std::visit(*this, element.variant()));
    }
    return array;
  }
  Document operator()(const text::JsonObject& members) const {
    std::map<std::string_view, const text::Json*> in_order;  // sorted, so that each insertion below is at the end
    for (const auto& [name, value] : members) {
      in_order.emplace(name, &value);
    }
    Document object(jsoncons::json_object_arg);
    object.reserve(members.size());
    for (const auto& [name, value] : in_order) {
      object.try_emplace(name, std::visit(*this, value->variant()));
    }
    return object;
  }
  Document operator()(const auto& scalar) const { return Document(scalar); }
};

ArgumentFault to_argument_fault(const Fault& fault) {
  std::vector<std::string> path(fault.instance_location().begin(), fault.instance_location().end());
  if (fault.keyword() == "additionalProperties" && fault.message().ends_with("not allowed by schema.")) {
    path.pop_back();  // the fault is the object's, which has a member too many
  }
  return {std::move(path), fault.keyword(), fault.message()};
}

const Schema& meta_schema() {
  static const Schema schema =
      jsonschema::make_json_schema(jsonschema::draft202012::schema_draft202012<Document>::get_schema());
  return schema;
}

/// The library nests messages. The innermost one is specific.
std::string innermost_message(const Fault& fault) {
  return fault.details().empty() ? fault.instance_location().string() + ": " + fault.message()
                                 : innermost_message(fault.details().front());
}

/// Returns what is wrong with the schema, or `std::nullopt` if it is valid.
std::optional<std::string> find_schema_fault(const text::Json& schema) {
  std::optional<std::string> message;
  meta_schema().validate(std::visit(DocumentConverter(), schema.variant()), [&](const Fault& fault) {
    message = innermost_message(fault);
    return jsonschema::walk_result::abort;
  });
  return message;
}

/// Like `find_schema_fault`, for the first invalid property. Asked about the whole schema, the library only names the
/// property.
std::optional<std::string> find_property_fault(const text::JsonObject& schema) {
  for (const auto& [name, property] : text::or_empty<text::JsonObject>(schema["properties"])) {
    if (const auto fault = find_schema_fault(property)) {
      return fmt::format("property {}{}", text::quote(name), *fault);
    }
  }
  return std::nullopt;
}

}  // namespace

struct ArgumentSchema::Compiled {
  Schema schema;
};

ArgumentSchema::ArgumentSchema(const text::JsonObject& schema) {
  if (const auto fault = find_schema_fault(schema)) {
    throw SchemaError(find_property_fault(schema).value_or(*fault));
  }
  text::JsonObject without_dialect = schema;
  without_dialect.erase("$schema");  // every schema is read as draft 2020-12, whatever it declares
  try {
    compiled_ = std::make_shared<const Compiled>(jsonschema::make_json_schema(DocumentConverter()(without_dialect)));
  } catch (const std::exception& error) {  // for an invalid pattern, or a reference that can't be resolved
    throw SchemaError(error.what());
  }
}

std::vector<ArgumentFault> ArgumentSchema::faults_in(const text::JsonObject& arguments) const {
  std::vector<ArgumentFault> faults;
  compiled_->schema.validate(DocumentConverter()(arguments), [&](const Fault& fault) {
    faults.push_back(to_argument_fault(fault));
    return jsonschema::walk_result::advance;
  });
  return faults;
}

}  // namespace qv_core::mcp
