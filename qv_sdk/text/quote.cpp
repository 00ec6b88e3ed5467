/*
 * Builds the quoted text one code point at a time, copying what can be printed and leaving the
 * rest to `escape`.
 */
#include "qv_sdk/text/quote.hpp"

#include <fmt/core.h>

#include "qv_sdk/text/split.hpp"
#include "qv_sdk/text/unicode.hpp"
#include "qv_sdk/text/utf8.hpp"

namespace qv_sdk::text {

std::string escape(char32_t point) {
  const unsigned number = point;
  switch (number) {
    case '\t':
      return "\\t";
    case '\n':
      return "\\n";
    case '\r':
      return "\\r";
    default:
      return number <= 0xff     ? fmt::format("\\x{:02x}", number)
             : number <= 0xffff ? fmt::format("\\u{:04x}", number)
                                : fmt::format("\\U{:08x}", number);
  }
}

std::string quote(std::string_view text) {
  // Double quotes are used only where they save an escape: it's becomes "it's", but a text with
  // both marks gets single quotes and \'.
  const char32_t mark = contains(text, "'") && !contains(text, "\"") ? '"' : '\'';

  std::string result;
  append(result, mark);
  while (!text.empty()) {
    const char32_t point = take_first(text);
    if (point == mark || point == '\\') {
      result += '\\';
    }
    if (is_printable(point)) {
      append(result, point);
    } else {
      result += escape(point);
    }
  }
  append(result, mark);
  return result;
}

}  // namespace qv_sdk::text
