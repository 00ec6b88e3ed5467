#include "qv_sdk/headers.hpp"

#include <fmt/core.h>

#include <algorithm>
#include <map>

#include "qv_sdk/paths.hpp"
#include "qv_sdk/text/percent.hpp"
#include "qv_sdk/text/split.hpp"
#include "qv_sdk/text/trim.hpp"
#include "qv_sdk/text/unicode.hpp"
#include "qv_sdk/text/utf8.hpp"

namespace qv_sdk {
namespace {

using namespace text;

using Parameters = std::map<std::string, std::string>;

std::string_view take_until(std::string_view& rest, std::string_view separators) {
  const std::string_view taken = before_first(rest, separators);
  rest.remove_prefix(taken.size());
  return taken;
}

/// Removes and returns what follows a parameter's "=", up to the semicolon that ends it.
std::string take_value(std::string_view& rest) {
  rest.remove_prefix(std::min(rest.find_first_not_of(" \t"), rest.size()));
  if (!consume_prefix(rest, "\"")) {
    return std::string(trim(take_until(rest, ";")));
  }
  std::string value;
  for (; !rest.empty() && rest.front() != '"'; rest.remove_prefix(1)) {
    // Servers send Windows paths as they are, so a backslash escapes only what needs it.
    if (rest.starts_with("\\\"") || rest.starts_with("\\\\")) {
      rest.remove_prefix(1);
    }
    value += rest.front();
  }
  take_until(rest, ";");
  return value;
}

/// Returns the parameters by their names in lower case. Of two with one name, the first counts. The disposition's type
/// has no "=", and is skipped.
Parameters read_parameters(std::string_view rest) {
  Parameters parameters;
  do {
    std::string name = lower(trim(take_until(rest, "=;")));
    if (consume_prefix(rest, "=")) {
      parameters.try_emplace(std::move(name), take_value(rest));
    }
  } while (consume_prefix(rest, ";"));
  return parameters;
}

struct ExtendedName {
  std::string bytes;
  std::string charset = "utf-8";
};

/// Appends an encoded piece. The first one begins with "charset'language'".
void append_encoded(ExtendedName& name, std::string_view piece) {
  const auto marks = split(piece, "'");
  if (name.bytes.empty() && marks.size() >= 3) {
    name.charset = lower(marks[0]);
    piece.remove_prefix(marks[0].size() + marks[1].size() + 2);
  }
  name.bytes += percent_decode(piece);
}

/// Returns the name from `filename*`, or from the numbered pieces `filename*0`, `filename*1` and so on, of which those
/// with another star at the end are encoded.
std::optional<ExtendedName> extended_name(const Parameters& parameters) {
  ExtendedName name;
  if (const auto whole = parameters.find("filename*"); whole != parameters.end()) {
    append_encoded(name, whole->second);
    return name;
  }
  for (std::size_t number = 0;; ++number) {
    const std::string key = fmt::format("filename*{}", number);
    if (const auto encoded = parameters.find(key + '*'); encoded != parameters.end()) {
      append_encoded(name, encoded->second);
    } else if (const auto plain = parameters.find(key); plain != parameters.end()) {
      name.bytes += plain->second;
    } else {
      return number == 0 ? std::nullopt : std::optional(name);
    }
  }
}

/// Many servers escape a plain name, too. In one of ASCII alone, a "%" may be just that.
std::string unescaped(const std::string& name) {
  std::string decoded = percent_decode(name);
  const bool is_escaped = std::ranges::all_of(name, is_ascii) && !std::ranges::all_of(decoded, is_ascii);
  return is_escaped && is_utf8(decoded) ? decoded : name;
}

/// Reads stray bytes as Latin-1, which old servers send.
std::string decode_latin_1(std::string_view bytes) {
  constexpr char32_t STRAY = 0xdc00;
  std::string text;
  while (!bytes.empty()) {
    const char32_t point = take_first(bytes);
    append(text, point >= STRAY + 0x80 && point <= STRAY + 0xff ? point - STRAY : point);
  }
  return text;
}

/// Returns the extension of the path's last segment, or `std::nullopt` if it isn't a known one.
std::optional<std::string> known_extension(std::string_view path, std::string_view separators) {
  auto segments = split(path, separators);
  std::erase_if(segments, [](std::string_view segment) { return segment.empty() || segment == "."; });
  std::string extension = segments.empty() ? "" : extension_of(segments.back());
  const bool is_known = std::ranges::find(KNOWN_EXTENSIONS, extension) != KNOWN_EXTENSIONS.end();
  return is_known ? std::optional(std::move(extension)) : std::nullopt;
}

}  // namespace

std::string offered_name(std::string_view disposition, Decode decode) {
  Parameters parameters = read_parameters(disposition);
  const auto extended = extended_name(parameters);
  auto decoded = extended ? decode(extended->bytes, extended->charset) : std::nullopt;
  if (!decoded) {
    const std::string& plain = parameters["filename"];
    decoded = decode_latin_1(extended && plain.empty() ? extended->bytes : unescaped(plain));
  }
  const std::string name(trim(*decoded));
  const bool is_for_mail = name.starts_with("=?") && name.ends_with("?=");  // "=?UTF-8?Q?M=C3=A4rz.pdf?="
  return is_for_mail ? "" : name;
}

std::optional<std::string> named_by_type(std::string_view current, std::optional<std::string_view> kind,
                                         std::string_view disposition, Decode decode) {
  if (current.empty() || known_extension(current, "/")) {
    return std::nullopt;
  }
  if (const auto* const by_type = std::ranges::find(EXTENSIONS, kind.value_or(""), &TypeExtension::type);
      by_type != EXTENSIONS.end()) {
    return std::string(current).append(by_type->suffix);
  }
  if (const auto offered = known_extension(offered_name(disposition, decode), "/\\")) {
    return std::string(current) + '.' + *offered;
  }
  return std::nullopt;
}

}  // namespace qv_sdk
