#pragma once

#include <memory>
#include <stdexcept>
#include <string>
#include <vector>

#include "qv_sdk/text/json.hpp"

namespace qv_core::mcp {

/// What was declared is no JSON Schema. The text says why.
class SchemaError : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
};

/// What is wrong with one of the values in a call's arguments.
struct ArgumentFault {
  std::vector<std::string> path;  ///< the names and indices that lead to it; empty for the arguments as a whole
  std::string rule;               ///< the keyword of the schema that it breaks
  std::string message;
};

/// The schema of a tool's arguments, ready for use: JSON Schema, draft 2020-12, with `format` as a mere remark. No
/// reference leads out of it. Copies share what they hold, and any thread may use them.
class ArgumentSchema {
 public:
  /// Throws SchemaError.
  explicit ArgumentSchema(const qv_sdk::text::JsonObject& schema);

  /// All that is wrong, in no particular order. Throws SchemaError when the schema runs in circles or takes too long.
  std::vector<ArgumentFault> faults_in(const qv_sdk::text::JsonObject& arguments) const;

 private:
  struct Compiled;

  std::shared_ptr<const Compiled> compiled_;
};

}  // namespace qv_core::mcp
