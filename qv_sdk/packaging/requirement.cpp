/*
 * Reads one dependency line from left to right, and writes it back in a uniform form. The readers
 * share one view of what is left and remove what they have read, so the order of the calls is the
 * grammar: name, extras, an address or version clauses, then a marker. Errors from the parsers of
 * clauses and markers leave the constructor as InvalidRequirement.
 */
#include "qv_sdk/packaging/requirement.hpp"

#include <fmt/format.h>

#include <set>

#include "qv_sdk/packaging/name.hpp"
#include "qv_sdk/text/quote.hpp"
#include "qv_sdk/text/split.hpp"
#include "qv_sdk/text/trim.hpp"

namespace qv_sdk::packaging {
namespace {

constexpr std::string_view BLANKS = " \t";

/// Removes the name of a package or an extra from the front of the text, with the blanks around it, and returns it.
std::string read_name(std::string_view& rest) {
  text::consume_any(rest, BLANKS);
  const std::string_view name = leading_word(rest);
  // The word was cut by its characters alone, so it may be empty or end badly: "lib.>=1" gives
  // "lib.", which is refused here.
  if (!is_package_name(name)) {
    throw InvalidRequirement("no name at " + text::quote(rest));
  }
  rest.remove_prefix(name.size());
  text::consume_any(rest, BLANKS);
  return std::string(name);
}

/// Removes the extras in brackets from the front of the text, and returns them. Returns none if there are no brackets.
std::vector<std::string> read_extras(std::string_view& rest) {
  std::set<std::string> extras;
  if (text::consume_prefix(rest, "[")) {
    text::consume_any(rest, BLANKS);
    while (!text::consume_prefix(rest, "]")) {
      // Only the first extra needs no comma before it. "[]" gives no extras, while "[a,]" throws,
      // since `read_name` finds no name at the "]".
      if (!extras.empty() && !text::consume_prefix(rest, ",")) {
        throw InvalidRequirement("no end of the extras at " + text::quote(rest));
      }
      extras.insert(read_name(rest));
    }
    text::consume_any(rest, BLANKS);
  }
  return {extras.begin(), extras.end()};
}

Specifiers read_specifiers(std::string_view text) {
  text = text::trim(text);
  // A lone "(" fails the second test, so the text has at least two characters and the subtraction
  // can't wrap.
  if (text.starts_with('(') && text.ends_with(')')) {
    text = text.substr(1, text.size() - 2);
  }
  return Specifiers(text);
}

}  // namespace

Requirement::Requirement(std::string_view line) try {
  std::string_view rest = line;
  name_ = read_name(rest);
  extras_ = read_extras(rest);
  if (text::consume_prefix(rest, "@")) {
    text::consume_any(rest, BLANKS);
    // The address runs to the first blank, so a semicolon within it is kept, and a marker needs a
    // blank before its own.
    address_ = text::before_first(rest, BLANKS);
    if (address_.empty()) {
      throw InvalidRequirement("no address after the @");
    }
    rest.remove_prefix(address_.size());
    text::consume_any(rest, BLANKS);
  } else {
    // Kept untrimmed, because its size is what must be removed from `rest` below.
    const std::string_view specifiers = text::before_first(rest, ";");
    specifiers_ = read_specifiers(specifiers);
    rest.remove_prefix(specifiers.size());
  }
  if (text::consume_prefix(rest, ";")) {
    marker_.emplace(rest);
  } else if (!rest.empty()) {
    // Only an address can lead here, as in "lib @ a b": the clauses take everything up to a
    // semicolon or the end.
    throw InvalidRequirement("no end at " + text::quote(rest));
  }
} catch (const InvalidSpecifier& error) {
  throw InvalidRequirement(error.what());
} catch (const InvalidMarker& error) {
  throw InvalidRequirement(error.what());
}

bool Requirement::applies(std::string_view extra, const Environment& environment) const {
  return !marker_ || marker_->holds(environment, extra);
}

std::string Requirement::text() const {
  std::string text = name_;
  if (!extras_.empty()) {
    text += fmt::format("[{}]", fmt::join(extras_, ","));
  }
  text += address_.empty() ? specifiers_.text() : " @ " + address_;
  if (marker_) {
    text += (address_.empty() ? "; " : " ; ") + marker_->text();  // an address may hold a semicolon
  }
  return text;
}

}  // namespace qv_sdk::packaging
