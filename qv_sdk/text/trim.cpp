#include "qv_sdk/text/trim.hpp"

#include <algorithm>
#include <array>

namespace qv_sdk::text {
namespace {

constexpr std::array<std::string_view, 29> WHITE_SPACE = {
    " ",      "\t",     "\n",     "\v",     "\f",     "\r",     "\x1c",   "\x1d",   "\x1e",   "\x1f",
    "\u0085", "\u00a0", "\u1680", "\u2000", "\u2001", "\u2002", "\u2003", "\u2004", "\u2005", "\u2006",
    "\u2007", "\u2008", "\u2009", "\u200a", "\u2028", "\u2029", "\u202f", "\u205f", "\u3000",
};

/// The length of the white space that `touches` the text, or 0 when there is none.
template <class Touches>
std::size_t length_where(Touches touches) {
  const auto* const space = std::ranges::find_if(WHITE_SPACE, touches);
  return space == WHITE_SPACE.end() ? 0 : space->size();
}

}  // namespace

std::string_view trim(std::string_view text) {
  while (const std::size_t size = length_where([&](std::string_view space) { return text.starts_with(space); })) {
    text.remove_prefix(size);
  }
  while (const std::size_t size = length_where([&](std::string_view space) { return text.ends_with(space); })) {
    text.remove_suffix(size);
  }
  return text;
}

}  // namespace qv_sdk::text
