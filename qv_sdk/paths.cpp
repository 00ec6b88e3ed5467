/*
 * Checks relative paths in two steps: first their text, then the real paths that
 * `platform::real_paths` finds for the root and the target, which `is_within` compares. A failed
 * check ends in `refuse`, which throws RelativePathError. Apart from that, NameRules works out
 * which paths a disk takes for the same one, by text alone.
 */
#include "qv_sdk/paths.hpp"

#include <fmt/core.h>

#include <algorithm>

#include "qv_sdk/text/quote.hpp"
#include "qv_sdk/text/split.hpp"
#include "qv_sdk/text/trim.hpp"
#include "qv_sdk/text/unicode.hpp"
#include "qv_sdk/text/utf8.hpp"

namespace qv_sdk {
namespace {

namespace fs = std::filesystem;
using text::quote;

// Both count on every system, so "a\..\b" is found to step upwards on POSIX too.
constexpr std::string_view SEPARATORS = "/\\";

template <class... Values>
[[noreturn]] void refuse(fmt::format_string<Values...> message, Values&&... values) {
  throw RelativePathError(fmt::format(message, std::forward<Values>(values)...));
}

/// Whether a path has a root or a drive. It must not be empty. Windows takes any one character for a drive's letter.
bool is_anchored(std::string_view path) {
  // Takes a whole code point, not a byte, so that a drive's letter outside ASCII is noticed as
  // well. "C:x" is anchored, "ab:c" isn't.
  const char32_t first = text::take_first(path);
  return first == '/' || first == '\\' || path.starts_with(':');
}

}  // namespace

bool steps_upwards(std::string_view path) {
  while (!path.empty()) {
    // Whole parts are compared, so "a..b" and "..a" pass.
    if (text::consume_until(path, SEPARATORS) == "..") {
      return true;
    }
  }
  return false;
}

std::string_view ensure_relative(std::string_view value, std::string_view field) {
  // This must come first, because `is_anchored` needs a character to look at.
  if (text::is_blank(value)) {
    refuse("{} must not be empty", field);
  }
  if (text::has_nul(value)) {
    refuse("{} contains a NUL byte", field);
  }
  if (is_anchored(value)) {
    refuse("{} must be relative, got {}", field, quote(value));
  }
  if (steps_upwards(value)) {
    refuse("{} must not traverse upwards, got {}", field, quote(value));
  }
  return value;
}

fs::path resolve_within(const fs::path& root, std::string_view candidate) {
  ensure_relative(candidate, "path");
  auto [real_root, target] = platform::real_paths(root, text::to_path(candidate));
  // A link below the root can lead out of it without a ".." in the text, so the real target has to
  // be compared.
  if (!is_within(real_root, target)) {
    refuse("path escapes {}: {} -> {}", real_root.string(), quote(candidate), target.string());
  }
  // A structured binding isn't moved implicitly on return; without `std::move`, the path would be
  // copied.
  return std::move(target);
}

fs::path resolve_for_write(const fs::path& root, std::string_view candidate) {
  // The next four checks repeat those of `ensure_relative` with other messages, so a change to the
  // rules belongs in both places.
  if (text::is_blank(candidate)) {
    refuse("empty path");
  }
  if (text::has_nul(candidate)) {
    refuse("path contains a NUL byte");
  }
  if (is_anchored(candidate)) {
    refuse("path must be relative: {}", quote(candidate));
  }
  if (steps_upwards(candidate)) {
    refuse("path may not traverse upwards: {}", quote(candidate));
  }
  // A folder in front doesn't change what a device's name means, so each part is tested:
  // "logs/NUL.txt" is refused.
  for (const std::string_view piece : text::split(candidate, SEPARATORS)) {
    if (names_device(piece)) {
      refuse("path addresses a device, not a file: {}", quote(piece));
    }
  }
  auto [real_root, target] = platform::real_paths(root, text::to_path(candidate));
  if (!is_within(real_root, target)) {
    refuse("path escapes the project root: {} -> {}", quote(candidate), target.string());
  }
  // Each lies in the other only if both are the same folder. A path such as "." passes the checks
  // above and ends here.
  if (is_within(target, real_root)) {
    refuse("path resolves to the project root itself");
  }
  return std::move(target);
}

bool names_device(std::string_view name) {
  // "nul .txt" is cut to "nul ", trimmed and raised to "NUL", which is in the list.
  const std::string stem = text::upper(text::trim(text::before_first(name, ".")));
  return std::ranges::find(WINDOWS_DEVICE_NAMES, stem) != WINDOWS_DEVICE_NAMES.end();
}

bool is_within(const fs::path& root, const fs::path& target, bool ignore_case) {
  const auto is_same = [ignore_case](const fs::path& one, const fs::path& other) {
    return ignore_case ? text::lower(one.string()) == text::lower(other.string()) : one == other;
  };
  // Stops at the first difference or at the end of the shorter path. The target is inside only if
  // all parts of the root were used up by then.
  return std::ranges::mismatch(root, target, is_same).in1 == root.end();
}

std::string NameRules::stored_path(std::string_view path) const {
  if (dropped_endings.empty()) {
    return std::string(path);
  }
  std::string whole;
  for (const std::string_view name : text::split(path, "/")) {
    // If the name has no other characters, as with "..", `npos` + 1 wraps to 0, and the name is
    // kept whole instead of vanishing.
    const std::size_t end = name.find_last_not_of(dropped_endings) + 1;
    whole.append(end == 0 ? name : name.substr(0, end)).append("/");
  }
  whole.pop_back();
  return whole;
}

std::string NameRules::fold(std::string_view path) const {
  return ignore_case ? text::casefold(stored_path(path)) : stored_path(path);
}

std::string extension_of(std::string_view name) {
  const std::size_t dot = name.rfind('.');
  return dot == std::string_view::npos || dot == 0 ? "" : text::lower(name.substr(dot + 1));
}

}  // namespace qv_sdk
