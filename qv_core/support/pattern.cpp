#include "qv_core/support/pattern.hpp"

#define PCRE2_CODE_UNIT_WIDTH 8
#include <fmt/core.h>
#include <pcre2.h>

#include <array>
#include <memory>

#include "qv_sdk/text/digits.hpp"
#include "qv_sdk/text/split.hpp"
#include "qv_sdk/text/utf8.hpp"

namespace qv_core {
namespace {

namespace text = qv_sdk::text;
using text::consume_prefix;

constexpr int MAX_STEPS = 1'000'000;
constexpr int MAX_KIB = 16 * 1024;

// These remove a piece from the front of the pattern, and return it in PCRE2's spelling.

/// What follows a backslash.
std::string escape(std::string_view& pattern) {
  if (consume_prefix(pattern, "Z")) {
    return "\\z";
  }
  if (consume_prefix(pattern, "v")) {
    return "\\x0b";
  }
  const std::size_t digits = pattern.starts_with('u') ? 4 : pattern.starts_with('U') ? 8 : 0;
  const std::string_view escaped = pattern.substr(0, 1 + digits);
  pattern.remove_prefix(escaped.size());
  const auto point = digits > 0 ? text::hex_prefix(escaped.substr(1), digits) : std::nullopt;
  return point ? fmt::format("\\x{{{:x}}}", *point) : fmt::format("\\{}", escaped);
}

/// What follows the bracket that opens a set. Python knows no classes like "[:alpha:]" there.
std::string set(std::string_view& pattern) {
  std::string converted = consume_prefix(pattern, "^") ? "[^" : "[";
  for (bool first = true; !pattern.empty() && (first || !pattern.starts_with(']')); first = false) {
    const char c = pattern.front();
    pattern.remove_prefix(1);
    converted += c == '\\' ? escape(pattern) : std::string(text::contains("[]:.=", {&c, 1}) ? "\\" : "") + c;
  }
  return converted;
}

/// Returns whether the pattern, of which the brace is removed, goes on as a count like "{,3}". Older versions of PCRE2
/// take that for plain text.
bool lacks_minimum(std::string_view pattern) {
  const std::size_t end = pattern.find_first_not_of("0123456789", 1);
  return pattern.starts_with(',') && end != std::string_view::npos && pattern[end] == '}';
}

/// The flags that a pattern may begin with, of which PCRE2 writes "a" and "u" in another way.
std::string flags(std::string_view& pattern) {
  const std::size_t end = pattern.starts_with("(?") ? pattern.find_first_not_of("aimsux", 2) : pattern.size();
  std::string letters;
  if (end < pattern.size() && pattern[end] == ')') {
    letters = pattern.substr(2, end - 2);
    pattern.remove_prefix(end + 1);
  }
  const bool is_ascii = std::erase(letters, 'a') > 0;
  std::erase(letters, 'u');
  return fmt::format("{}(?{})", is_ascii ? "" : "(*UCP)", letters);
}

/// Returns Python's pattern in PCRE2's spelling. The two dialects are the same, but for a few spellings that would
/// silently mean something else.
std::string in_pcre2_syntax(std::string_view pattern) {
  std::string converted = fmt::format("(*LIMIT_MATCH={})(*LIMIT_HEAP={})(*LF){}", MAX_STEPS, MAX_KIB, flags(pattern));
  while (!pattern.empty()) {
    const char c = pattern.front();
    pattern.remove_prefix(1);
    if (c == '\\') {
      converted += escape(pattern);
    } else if (c == '[') {
      converted += set(pattern);
    } else if (c == '{' && lacks_minimum(pattern)) {
      converted += "{0";
    } else {
      converted += c;
    }
  }
  return converted;
}

[[noreturn]] void refuse(int code) {
  std::array<PCRE2_UCHAR, 256> reason{};
  pcre2_get_error_message(code, reason.data(), reason.size());
  throw PatternError(reinterpret_cast<const char*>(reason.data()));
}

bool matches(std::string_view pattern, std::string_view value, std::uint32_t anchoring) {
  const std::string converted = in_pcre2_syntax(pattern);
  int error_code = 0;
  PCRE2_SIZE error_offset = 0;
  const std::unique_ptr<pcre2_code, decltype(&pcre2_code_free)> code(
      pcre2_compile(reinterpret_cast<PCRE2_SPTR>(converted.data()), converted.size(),
                    PCRE2_UTF | PCRE2_NEVER_BACKSLASH_C | anchoring, &error_code, &error_offset, nullptr),
      pcre2_code_free);
  if (!code) {
    refuse(error_code);
  }
  if (!text::is_utf8(value)) {
    return false;
  }
  const std::unique_ptr<pcre2_match_data, decltype(&pcre2_match_data_free)> match(pcre2_match_data_create(1, nullptr),
                                                                                  pcre2_match_data_free);
  const int result =
      pcre2_match(code.get(), reinterpret_cast<PCRE2_SPTR>(value.data()), value.size(), 0, 0, match.get(), nullptr);
  if (result < 0 && result != PCRE2_ERROR_NOMATCH) {
    refuse(result);
  }
  return result >= 0;
}

}  // namespace

bool matches_whole(std::string_view pattern, std::string_view value) {
  return matches(pattern, value, PCRE2_ANCHORED | PCRE2_ENDANCHORED);
}

bool matches_part(std::string_view pattern, std::string_view value) { return matches(pattern, value, 0); }

}  // namespace qv_core
