/*
 * Keeps a message's headers as a plain list in their order, so a lookup is a linear search, and
 * duplicates stay, with the first one found.
 */
#include "qv_core/http/headers.hpp"

#include <algorithm>
#include <stdexcept>

#include "qv_sdk/text/digits.hpp"
#include "qv_sdk/text/quote.hpp"

namespace qv_core::http {

namespace text = qv_sdk::text;

Headers::Headers(std::initializer_list<Header> headers) {
  for (const Header& header : headers) {
    // Goes through `add`, so a listed value is checked like one added later.
    add(header.name, header.value);
  }
}

std::optional<std::string_view> Headers::find(std::string_view name) const {
  const auto found = std::ranges::find_if(headers_, [&](const Header& header) { return same_word(header.name, name); });
  return found == headers_.end() ? std::nullopt : std::optional<std::string_view>(found->value);
}

void Headers::add(std::string name, std::string value) {
  if (std::ranges::any_of(value, [](char c) { return c == '\r' || c == '\n' || c == '\0'; })) {
    throw std::invalid_argument("no header can carry the value for " + text::quote(name));
  }
  headers_.push_back({std::move(name), std::move(value)});
}

// Needs no check of its own, since the values of `others` passed the one above.
void Headers::add(const Headers& others) { headers_.insert(headers_.end(), others.begin(), others.end()); }

bool same_word(std::string_view one, std::string_view other) {
  // Sets the bit that turns "A" (0x41) into "a" (0x61). Other characters stay as they are, or "@"
  // (0x40) would equal "`" (0x60).
  const auto small = [](char c) { return text::is_letter(c) ? c | 0x20 : c; };
  return std::ranges::equal(one, other, {}, small, small);
}

}  // namespace qv_core::http
