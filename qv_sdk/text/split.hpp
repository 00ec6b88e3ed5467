#pragma once

#include <string_view>
#include <vector>

/// Wherever these functions take `separators`, each of its ASCII characters is one.
namespace qv_sdk::text {

constexpr bool contains(std::string_view text, std::string_view part) {
  return text.find(part) != std::string_view::npos;
}

/// The system's own functions would take a NUL for the end of the text, and never see the rest.
constexpr bool has_nul(std::string_view text) { return text.find('\0') != std::string_view::npos; }

/// The pieces between the separators, empty ones included: one more than there are separators.
constexpr std::vector<std::string_view> split(std::string_view text, std::string_view separators) {
  std::vector<std::string_view> pieces;
  for (std::size_t end = 0; (end = text.find_first_of(separators)) != std::string_view::npos;) {
    pieces.push_back(text.substr(0, end));
    text.remove_prefix(end + 1);
  }
  pieces.push_back(text);
  return pieces;
}

/// The first and the last of those pieces: the whole text when it holds no separator.
constexpr std::string_view before_first(std::string_view text, std::string_view separators) {
  return text.substr(0, text.find_first_of(separators));
}
constexpr std::string_view after_last(std::string_view text, std::string_view separators) {
  return text.substr(text.find_last_of(separators) + 1);
}

/// Takes the first piece off the text, with the separator after it, and answers with that piece.
constexpr std::string_view cut_off(std::string_view& text, std::string_view separators) {
  const std::string_view piece = before_first(text, separators);
  text.remove_prefix(piece.size() + (piece.size() < text.size() ? 1 : 0));
  return piece;
}

/// Takes `prefix` off the text, if the text begins with it.
constexpr bool consume_prefix(std::string_view& text, std::string_view prefix) {
  const bool is_there = text.starts_with(prefix);
  if (is_there) {
    text.remove_prefix(prefix.size());
  }
  return is_there;
}

/// Takes off the text what it begins with of these ASCII `characters`, and answers with that.
constexpr std::string_view consume_any(std::string_view& text, std::string_view characters) {
  const std::string_view taken = text.substr(0, text.find_first_not_of(characters));
  text.remove_prefix(taken.size());
  return taken;
}

}  // namespace qv_sdk::text
