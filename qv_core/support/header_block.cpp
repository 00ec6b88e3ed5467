/*
 * Cuts fields off the front of a text one at a time and keeps the values of those with the wanted
 * name. The results are views into the caller's text, so nothing is unfolded: a continued value
 * keeps its inner line breaks.
 */
#include "qv_core/support/header_block.hpp"

#include <algorithm>
#include <string>

#include "qv_sdk/text/trim.hpp"
#include "qv_sdk/text/unicode.hpp"

namespace qv_core {
namespace {

namespace text = qv_sdk::text;

/// Takes the first line off the block, with the lines that continue it.
std::string_view take_field(std::string_view& block) {
  std::size_t end = block.find('\n');
  while (end != std::string_view::npos &&
         (block.substr(end + 1).starts_with(' ') || block.substr(end + 1).starts_with('\t'))) {
    end = block.find('\n', end + 1);
  }
  const std::string_view field = block.substr(0, end);
  // The last field may have no line break after it, and `remove_prefix` must not go past the end.
  block.remove_prefix(std::min(block.size(), field.size() + 1));
  return field;
}

bool is_field_name(std::string_view name) {
  return std::ranges::all_of(name, [](char c) { return c > ' ' && c < '\x7f'; });
}

}  // namespace

std::vector<std::string_view> field_values(std::string_view block, std::string_view name) {
  const std::string wanted = text::lower(name);
  std::vector<std::string_view> values;
  while (!block.empty()) {
    const std::string_view field = take_field(block);
    const std::size_t colon = field.find(':');
    if (colon == std::string_view::npos || !is_field_name(field.substr(0, colon))) {
      break;
    }
    if (text::lower(field.substr(0, colon)) == wanted) {
      values.push_back(text::trim(field.substr(colon + 1)));
    }
  }
  return values;
}

}  // namespace qv_core
