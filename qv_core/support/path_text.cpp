/*
 * Rewrites paths as plain text, in the grammar of either system on any host. `normalised` sets the
 * drive apart, then keeps the remaining steps on a stack, and `same_folder` compares two such
 * results, without regard to case for Windows.
 */
#include "qv_core/support/path_text.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <vector>

#include "qv_sdk/text/split.hpp"
#include "qv_sdk/text/unicode.hpp"

namespace qv_core {
namespace {

namespace text = qv_sdk::text;

/// Returns the "C:" or "\\server\share" that a Windows path begins with, which no ".." removes.
std::string_view drive_of(std::string_view path) {
  if (path.starts_with(R"(\\)")) {
    // In `\\server\share\x`, this finds the backslash before "share", and the next search the one
    // after it.
    const std::size_t share = path.find('\\', 2);
    return share == std::string_view::npos ? path : path.substr(0, path.find('\\', share + 1));
  }
  return path.size() >= 2 && path[1] == ':' ? path.substr(0, 2) : "";
}

}  // namespace

std::string normalised(std::string_view path, PathGrammar grammar) {
  const bool is_windows = grammar == PathGrammar::WINDOWS;
  const std::string_view separator = is_windows ? "\\" : "/";
  std::string whole(path);
  std::ranges::replace(whole, '/', separator.front());

  const std::string_view drive = is_windows ? drive_of(whole) : "";
  const std::string_view rest = std::string_view(whole).substr(drive.size());
  // A share is a root even with nothing after it, while "C:a" has none and stays apart from
  // "C:\a".
  const bool has_root = rest.starts_with(separator) || drive.starts_with(separator);
  std::vector<std::string_view> steps;
  for (const std::string_view step : text::split(rest, separator)) {
    // "a/../../b" becomes "../b": the first ".." removes "a", the second has nothing to remove and
    // stays. After a root it is dropped, so "/../b" becomes "/b".
    if (step == ".." && !steps.empty() && steps.back() != "..") {
      steps.pop_back();
    } else if (!step.empty() && step != "." && (step != ".." || !has_root)) {
      steps.push_back(step);
    }
  }
  const std::string result = fmt::format("{}{}{}", drive, has_root ? separator : "", fmt::join(steps, separator));
  return result.empty() ? "." : result;
}

bool same_folder(const std::filesystem::path& one, const std::filesystem::path& other, PathGrammar grammar) {
  const auto comparable = [grammar](const std::filesystem::path& path) {
    const std::string text = normalised(path.string(), grammar);
    return grammar == PathGrammar::WINDOWS ? text::lower(text) : text;
  };
  return comparable(one) == comparable(other);
}

}  // namespace qv_core
