/*
 * Trims a typed name and puts it through a chain of checks, each of which throws BadFileName with
 * its own reason; the first that fails decides what the person reads. The character and device
 * rules come from `foldername`.
 */
#include "qv_core/filename.hpp"

#include <fmt/core.h>

#include <algorithm>

#include "qv_core/foldername.hpp"
#include "qv_sdk/paths.hpp"
#include "qv_sdk/text/quote.hpp"
#include "qv_sdk/text/trim.hpp"
#include "qv_sdk/text/utf8.hpp"

namespace qv_core::filename {

namespace text = qv_sdk::text;

std::string check_file_name(std::string_view typed) {
  const std::string_view name = text::trim(typed);
  if (name.empty()) {
    throw BadFileName("a file name cannot be empty");
  }
  if (name == "." || name == "..") {
    throw BadFileName("a file name cannot be '.' or '..'");
  }
  // Both separators are in `FORBIDDEN` too, so this has to come before that check to give the more
  // helpful reason.
  if (name.find_first_of("/\\") != std::string_view::npos) {
    throw BadFileName("a file name cannot contain a path separator — renaming does not move files");
  }
  if (const auto* const forbidden = std::ranges::find_if(name, foldername::is_forbidden); forbidden != name.end()) {
    throw BadFileName("a file name cannot contain " + text::quote({forbidden, 1}));
  }
  if (name.ends_with('.')) {
    throw BadFileName("a file name cannot end with a dot");
  }
  // `names_device` is the wider rule of the path checks, which would refuse to open a file under such a name.
  if (foldername::is_reserved(name) || qv_sdk::names_device(name)) {
    throw BadFileName(text::quote(name) + " is a name Windows reserves for a device");
  }
  if (text::length(name) > MAX_LENGTH) {
    throw BadFileName(fmt::format("a file name cannot be longer than {} characters", MAX_LENGTH));
  }
  // The limit in code points doesn't cover this: 64 emoji of four bytes are well below 120, but
  // take 256 bytes.
  if (name.size() > foldername::MAX_BYTES) {
    throw BadFileName(fmt::format("a file name cannot be longer than {} bytes", foldername::MAX_BYTES));
  }
  return std::string(name);
}

}  // namespace qv_core::filename
