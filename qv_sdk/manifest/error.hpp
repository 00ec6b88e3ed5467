#pragma once

#include <stdexcept>
#include <string_view>

namespace qv_sdk {

/// Where a manifest or a schema came from: the path of a file, or the caller's name for it.
using Where = std::string_view;

/// Thrown for the first fault of a manifest or a schema, which is then rejected whole. `what()` is "where: what is
/// wrong".
class ManifestError : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
};

}  // namespace qv_sdk
