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

/// Removes a comparison such as ">=" from the front of the text, and returns it. Returns an empty text if there is
/// none.
std::string_view take_operation(std::string_view& text);

/// The versions that a requirement accepts (PEP 440): ">=1.2, !=1.5.*". Pre-releases in the range are accepted too.
class Specifiers {
 public:
  struct Clause {
    /// Throws InvalidSpecifier.
    Clause(std::string_view operation, std::string_view version);

    bool accepts(const Version& candidate) const;

    std::string operation;  ///< "=="
    std::string version;    ///< "1.2.*", as written
  };

  /// Without any clause, every version is accepted. Throws InvalidSpecifier.
  explicit Specifiers(std::string_view text = "");

  const std::vector<Clause>& clauses() const { return clauses_; }

  bool contain(const Version& version) const;

  /// Returns the clauses as written, but without white space: ">=1.2,!=1.5.*".
  std::string text() const;

 private:
  std::vector<Clause> clauses_;
};

}  // namespace qv_sdk::packaging
