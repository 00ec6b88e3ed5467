#include "qv_sdk/packaging/specifiers.hpp"

#include <algorithm>
#include <array>

#include "qv_sdk/text/digits.hpp"
#include "qv_sdk/text/quote.hpp"
#include "qv_sdk/text/split.hpp"
#include "qv_sdk/text/trim.hpp"
#include "qv_sdk/text/unicode.hpp"

namespace qv_sdk::packaging {
namespace {

/// The characters of a version in the grammar of requirements. With "===", a text of these needn't be a valid version.
constexpr std::string_view VERSION_CHARACTERS = "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz-_.*+!";

/// Removes ".*" from the end of the text. Returns false if the text doesn't end in it.
bool take_wildcard(std::string_view& version) {
  const bool is_prefix = version.ends_with(".*");
  version.remove_suffix(is_prefix ? 2 : 0);
  return is_prefix;
}

/// Returns what all versions begin with that are compatible with "1.4.5": "1.4". Returns an empty text for "1", with
/// which no version is compatible.
std::string series_of(const Version& version) {
  const std::string base = version.base().text();
  return base.substr(0, text::contains(base, ".") ? base.find_last_of('.') : 0);
}

bool is_valid(std::string_view operation, std::string_view text) try {
  if (operation == "===") {
    return !text.empty() && text.find_first_not_of(VERSION_CHARACTERS) == std::string_view::npos;
  }
  const bool is_prefix = take_wildcard(text);
  const Version version(text);
  if (operation == "==" || operation == "!=") {
    return !is_prefix || (version == version.base() && text::is_digit(text.back()));
  }
  return !is_prefix && !version.is_local() && (operation != "~=" || !series_of(version).empty());
} catch (const InvalidVersion&) {
  return false;
}

}  // namespace

std::string_view take_operation(std::string_view& text) {
  constexpr auto OPERATIONS = std::to_array<std::string_view>({"===", "==", "~=", "!=", "<=", ">=", "<", ">"});
  const auto* const found = std::ranges::find_if(OPERATIONS, [&](auto one) { return text::consume_prefix(text, one); });
  return found == OPERATIONS.end() ? "" : *found;
}

Specifiers::Clause::Clause(std::string_view operation, std::string_view version)
    : operation(operation), version(text::trim(version)) {
  if (operation.empty() || !is_valid(operation, this->version)) {
    throw InvalidSpecifier(text::quote(this->operation + this->version) + " doesn't say which versions will do");
  }
}

bool Specifiers::Clause::accepts(const Version& candidate) const {
  if (operation == "===") {
    return candidate.text() == text::lower(version);
  }
  std::string_view text = version;
  const bool is_prefix = take_wildcard(text);
  const Version wanted(text);
  const Version plain = wanted.is_local() ? candidate : candidate.without_local();
  if (operation == "==" || operation == "!=") {
    return (operation == "==") == (is_prefix ? plain.begins_with(wanted) : plain == wanted);
  }
  if (operation == "~=") {
    return plain >= wanted && plain.begins_with(Version(series_of(wanted)));
  }
  if (operation == ">=") {
    return plain >= wanted;
  }
  if (operation == "<=") {
    return plain <= wanted;
  }
  // "<2" also excludes 2rc1, and ">2" excludes 2.post1: the author of such a clause means the whole release.
  const bool is_same_release = plain.base() == wanted.base();
  if (operation == "<") {
    return plain < wanted && (!is_same_release || !plain.is_prerelease() || wanted.is_prerelease());
  }
  return plain > wanted && (!is_same_release || !plain.is_postrelease() || wanted.is_postrelease());
}

Specifiers::Specifiers(std::string_view text) {
  for (const std::string_view piece : text::split(text, ",")) {
    if (std::string_view clause = text::trim(piece); !clause.empty()) {
      const std::string_view operation = take_operation(clause);
      clauses_.emplace_back(operation, clause);
    }
  }
}

bool Specifiers::contain(const Version& version) const {
  return std::ranges::all_of(clauses_, [&](const Clause& clause) { return clause.accepts(version); });
}

std::string Specifiers::text() const {
  std::string text;
  for (const Clause& clause : clauses_) {
    text += (text.empty() ? "" : ",") + clause.operation + clause.version;
  }
  return text;
}

}  // namespace qv_sdk::packaging
