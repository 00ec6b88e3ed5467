/*
 * Holds the character and device rules for names on disk, and turns a project's name into a folder
 * name by repairing it instead of refusing it.
 */
#include "qv_core/foldername.hpp"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>

#include "qv_sdk/text/trim.hpp"
#include "qv_sdk/text/unicode.hpp"
#include "qv_sdk/text/utf8.hpp"

namespace qv_core::foldername {

namespace text = qv_sdk::text;

bool is_forbidden(char character) {
  // Without the cast, a signed `char` would make each byte of a non-ASCII character negative, and
  // so forbidden.
  return static_cast<unsigned char>(character) < 0x20 || FORBIDDEN.find(character) != std::string_view::npos;
}

bool is_reserved(std::string_view name) {
  // Without a dot, `rfind` gives npos and the whole name is compared. "CON.txt" is reserved,
  // "nul.tar.gz" is not.
  return std::ranges::find(RESERVED, text::lower(name.substr(0, name.rfind('.')))) != RESERVED.end();
}

std::string folder_name_for(std::string_view name, std::string_view fallback) {
  std::string allowed(name);
  std::ranges::replace_if(allowed, is_forbidden, ' ');
  const std::string spaced = fmt::to_string(fmt::join(text::words(allowed), " "));
  std::string_view shortened = text::truncated(spaced, MAX_LENGTH);
  // Dropping whole code points never splits a character: 80 emoji have 320 bytes and are cut to
  // 63, which have 252.
  while (shortened.size() > MAX_BYTES) {
    shortened = text::truncated(shortened, text::length(shortened) - 1);
  }
  const std::string folder(text::trim_end(shortened, ". "));  // Windows would drop them silently
  if (folder.empty()) {
    return std::string(fallback);
  }
  return is_reserved(folder) ? folder + '_' : folder;
}

}  // namespace qv_core::foldername
