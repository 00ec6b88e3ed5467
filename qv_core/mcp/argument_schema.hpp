#pragma once

#include <memory>
#include <stdexcept>
#include <string>
#include <vector>

#include "qv_sdk/text/json.hpp"

namespace qv_core::mcp {

/// Thrown if a tool's declared schema isn't valid JSON Schema, or can't be applied. `what()` says why.
class SchemaError : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
};

/// One value in a call's arguments that breaks the schema.
struct ArgumentFault {
  std::vector<std::string> path;  ///< names and indices from the root to the value; empty for the arguments as a whole
  std::string rule;               ///< the schema's keyword that the value breaks
  std::string message;
};

/// The compiled schema of a tool's arguments: JSON Schema, draft 2020-12, with `format` as a mere annotation. No `$ref`
/// leads out of it. Thread-safe; copies share the compiled schema.
class ArgumentSchema {
 public:
  /// Throws SchemaError if `schema` isn't valid.
  explicit ArgumentSchema(const qv_sdk::text::JsonObject& schema);

  /// Returns every fault, in no particular order. Throws SchemaError if the schema refers to itself without end, or if
  /// the check takes too long.
  std::vector<ArgumentFault> faults_in(const qv_sdk::text::JsonObject& arguments) const;

 private:
  struct Compiled;

  std::shared_ptr<const Compiled> compiled_;
};

}  // namespace qv_core::mcp
