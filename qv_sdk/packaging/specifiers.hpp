#pragma once

#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

#include "qv_sdk/packaging/version.hpp"

namespace qv_sdk::packaging {

class InvalidSpecifier : public std::invalid_argument {
 public:
  using std::invalid_argument::invalid_argument;
};

/// Takes a comparison such as ">=" off the front of the text. Nothing when none stands there.
std::string_view take_operation(std::string_view& text);

/// Which versions will do (PEP 440): ">=1.2, !=1.5.*". Pre-releases will, where they lie in the range.
class Specifiers {
 public:
  struct Clause {
    /// Throws InvalidSpecifier.
    Clause(std::string_view operation, std::string_view version);

    bool admits(const Version& candidate) const;

    std::string operation;  ///< "=="
    std::string version;    ///< "1.2.*", as it is written
  };

  /// Without any clause every version will do. Throws InvalidSpecifier.
  explicit Specifiers(std::string_view text = "");

  const std::vector<Clause>& clauses() const { return clauses_; }

  bool contain(const Version& version) const;

  /// The clauses as they were written, but for white space: ">=1.2,!=1.5.*".
  std::string text() const;

 private:
  std::vector<Clause> clauses_;
};

}  // namespace qv_sdk::packaging
