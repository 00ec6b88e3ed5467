#pragma once

#include <string_view>
#include <vector>

/// Each ASCII character in a parameter `separators` is a separator.
namespace qv_sdk::text {

constexpr bool contains(std::string_view text, std::string_view part) {
  return text.find(part) != std::string_view::npos;
}

/// Returns whether the text holds a NUL. The system's functions would take that for the end of the text.
constexpr bool has_nul(std::string_view text) { return text.find('\0') != std::string_view::npos; }

/// Returns the pieces between the separators, empty ones included: one more than there are separators.
constexpr std::vector<std::string_view> split(std::string_view text, std::string_view separators) {
  std::vector<std::string_view> pieces;
  for (std::size_t end = 0; (end = text.find_first_of(separators)) != std::string_view::npos;) {
    pieces.push_back(text.substr(0, end));
    text.remove_prefix(end + 1);
  }
  pieces.push_back(text);
  return pieces;
}

/// Return the first and the last of those pieces, which is the whole text if it holds no separator.
constexpr std::string_view before_first(std::string_view text, std::string_view separators) {
  return text.substr(0, text.find_first_of(separators));
}
constexpr std::string_view after_last(std::string_view text, std::string_view separators) {
  return text.substr(text.find_last_of(separators) + 1);
}

/// Removes the first piece and the separator after it from the text, and returns the piece.
constexpr std::string_view consume_until(std::string_view& text, std::string_view separators) {
  const std::string_view piece = before_first(text, separators);
  text.remove_prefix(piece.size() + (piece.size() < text.size() ? 1 : 0));
  return piece;
}

/// Removes `prefix` from the front of the text. Returns false if the text doesn't begin with it.
constexpr bool consume_prefix(std::string_view& text, std::string_view prefix) {
  const bool is_there = text.starts_with(prefix);
  if (is_there) {
    text.remove_prefix(prefix.size());
  }
  return is_there;
}

/// Removes all of these ASCII `characters` from the front of the text, and returns what it has removed.
constexpr std::string_view consume_any(std::string_view& text, std::string_view characters) {
  const std::string_view taken = text.substr(0, text.find_first_not_of(characters));
  text.remove_prefix(taken.size());
  return taken;
}

}  // namespace qv_sdk::text
