#pragma once

#include <optional>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

#include "qv_sdk/packaging/marker.hpp"
#include "qv_sdk/packaging/specifiers.hpp"

namespace qv_sdk::packaging {

class InvalidRequirement : public std::invalid_argument {
 public:
  using std::invalid_argument::invalid_argument;
};

/// What one package needs of another (PEP 508): "name[extra]>=1.2; python_version < '3.14'".
class Requirement {
 public:
  /// Throws InvalidRequirement.
  explicit Requirement(std::string_view line);

  const std::string& name() const { return name_; }                   ///< as written
  const std::vector<std::string>& extras() const { return extras_; }  ///< each once, sorted by code point
  const Specifiers& specifiers() const { return specifiers_; }        ///< none for a direct reference, "name @ address"

  /// Returns whether the requirement has no marker, or one that holds if this extra is asked for.
  bool applies(std::string_view extra = "", const Environment& environment = shipped_environment()) const;

  /// Returns the whole requirement as text.
  std::string text() const;

 private:
  std::string name_;
  std::vector<std::string> extras_;
  Specifiers specifiers_;
  std::string address_;
  std::optional<Marker> marker_;
};

}  // namespace qv_sdk::packaging
