#include "qv_core/mcp/untrusted.hpp"

#include <fmt/core.h>

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <map>
#include <vector>

#include "qv_core/mcp/disguises.hpp"
#include "qv_sdk/text/digits.hpp"
#include "qv_sdk/text/json_pointer.hpp"
#include "qv_sdk/text/split.hpp"
#include "qv_sdk/text/utf8.hpp"

namespace qv_core::mcp {
namespace {

namespace text = qv_sdk::text;
using text::Json;
using text::JsonArray;
using text::JsonObject;

constexpr std::string_view ELEMENT = "untrusted_data";
constexpr std::size_t MAX_NAME_LENGTH = 64;

/// Returns the row of a sorted table that contains the character, or null.
template <class Row>
const Row* row_of(std::span<const Row> table, char32_t point) {
  const auto row = std::ranges::lower_bound(table, point, {}, &Row::last);
  return row != table.end() && row->first <= point ? &*row : nullptr;
}

bool is_invisible(char32_t point) { return row_of(INVISIBLE, point) != nullptr; }

/// Returns whether a character is or looks like "<". Has a short table of its own, since it is asked about most
/// characters.
bool may_open_tag(char32_t point) {
  static const std::vector<char32_t> openers = [] {
    std::vector<char32_t> found;
    for (const Disguise& disguise : DISGUISES) {
      for (char32_t each = disguise.first; disguise.looks_like == "<" && each <= disguise.last; ++each) {
        found.push_back(each);
      }
    }
    return found;
  }();
  return point == '<' || (point >= openers.front() && std::ranges::binary_search(openers, point));
}

/// Returns what a character beyond ASCII looks like as a part of a tag, and "?" for one that no tag has.
std::string_view looks_like(char32_t point) {
  const Disguise* const disguise = row_of(DISGUISES, point);
  return disguise == nullptr ? "?" : disguise->looks_like;
}

constexpr bool is_white_space(char c) { return (c >= '\t' && c <= '\r') || (c >= '\x1c' && c <= ' '); }

char to_lower_ascii(char c) { return is_white_space(c) ? ' ' : c >= 'A' && c <= 'Z' ? static_cast<char>(c | 0x20) : c; }

/// Searches for the beginning of one of our tags: "<", perhaps a slash, and the element's name, with any white space
/// between.
class TagSearch {
 public:
  /// Starts anew at a character that looks like "<". `opening` is the text from that character on, `rest` the text
  /// after it.
  void open(std::string_view opening, std::string_view rest) {
    is_active_ = true;
    opening_ = opening;
    after_opening_ = rest;
    has_slash_ = false;
    matched_ = 0;
  }
  bool is_active() const { return is_active_; }
  std::string_view opening() const { return opening_; }
  std::string_view after_opening() const { return after_opening_; }

  /// Adds the next character. Returns whether it completes a tag's beginning.
  bool add_and_test(char seen) {
    if (matched_ == 0 && seen == ' ') {
      return false;
    }
    if (matched_ == 0 && seen == '/' && !has_slash_) {
      has_slash_ = true;
      return false;
    }
    matched_ = seen == ELEMENT[matched_] ? matched_ + 1 : 0;
    is_active_ = matched_ > 0 && matched_ < ELEMENT.size();
    return matched_ == ELEMENT.size();
  }

 private:
  bool is_active_ = false;
  std::string_view opening_;
  std::string_view after_opening_;
  bool has_slash_ = false;
  std::size_t matched_ = 0;
};

/// Returns what was removed from the front of `before` to leave `rest`.
std::string_view removed_prefix(std::string_view before, std::string_view rest) {
  return before.substr(0, before.size() - rest.size());
}

/// Removes printable ASCII and white space from the front of a text.
void skip_visible_ascii(std::string_view& text) {
  const auto is_visible = [](char c) { return (c >= ' ' && c <= '~') || is_white_space(c); };
  text.remove_prefix(static_cast<std::size_t>(std::ranges::find_if_not(text, is_visible) - text.begin()));
}

std::string without_invisible(std::string_view written) {
  std::string visible;
  visible.reserve(written.size());
  for (std::string_view rest = written; !rest.empty();) {
    const std::string_view before = rest;
    skip_visible_ascii(rest);
    visible += removed_prefix(before, rest);
    const std::string_view before_character = rest;
    if (!rest.empty() && !is_invisible(text::take_first(rest))) {
      visible += removed_prefix(before_character, rest);
    }
  }
  return visible;
}

/// Removes ASCII up to the first "<" from the front of a text, eight bytes at a time.
void skip_plain(std::string_view& text) {
  constexpr std::uint64_t EACH = 0x0101010101010101;
  for (std::uint64_t word = 0; text.size() >= sizeof word; text.remove_prefix(sizeof word)) {
    std::memcpy(&word, text.data(), sizeof word);
    if (((word | ((word ^ EACH * '<') - EACH)) & EACH * 0x80) != 0) {
      break;
    }
  }
  while (!text.empty() && text::is_ascii(text.front()) && text.front() != '<') {
    text.remove_prefix(1);
  }
}

/// Appends the text, with "&lt;" for each character that begins one of our tags, or seems to. Everything else stays as
/// it was written.
void append_escaped(std::string& element, std::string_view written) {
  std::string_view uncopied = written;
  TagSearch search;
  for (std::string_view rest = written; !rest.empty();) {
    if (!search.is_active()) {
      skip_plain(rest);
      if (rest.empty()) {
        break;
      }
    }
    const std::string_view before = rest;
    const char32_t point = text::take_first(rest);
    if (may_open_tag(point)) {
      search.open(before, rest);
      continue;
    }
    const char ascii = to_lower_ascii(static_cast<char>(point));
    for (const char seen : point < 0x80 ? std::string_view(&ascii, 1) : looks_like(point)) {
      if (search.is_active() && search.add_and_test(seen)) {
        element += removed_prefix(uncopied, search.opening());
        element += "&lt;";
        uncopied = search.after_opening();
      }
    }
  }
  element += uncopied;
}

bool is_identifier(std::string_view key) {
  const auto is_allowed = [](char c) {
    return text::is_letter(c) || text::is_digit(c) || text::contains("_$@.:-", {&c, 1});
  };
  return !key.empty() && key.size() <= MAX_NAME_LENGTH && std::ranges::all_of(key, is_allowed);
}

Json render_texts(Json value, std::string_view source) {
  if (const auto* const written = value.get_if<std::string>()) {
    return render_untrusted(*written, source);
  }
  if (auto* const elements = value.get_if<JsonArray>()) {
    for (Json& element : *elements) {
      element = render_texts(std::move(element), source);
    }
  } else if (auto* const object = value.get_if<JsonObject>()) {
    std::vector<text::JsonMember> members = std::move(*object).release();
    for (auto& [name, member] : members) {
      name = is_identifier(name) ? std::move(name) : render_untrusted(name, source);
      member = render_texts(std::move(member), source);
    }
    return JsonObject(std::move(members));
  }
  return value;
}

bool can_resolve(const Json& document, const Json& pointer) {
  try {
    text::resolve_pointer(document, pointer);
    return true;
  } catch (const text::PointerError&) {
    return false;
  }
}

}  // namespace

std::string render_untrusted(std::string_view text, std::string_view source) {
  std::string element = fmt::format("<{} source=\"", ELEMENT);
  element.reserve(element.size() + text.size() + 100);
  while (!source.empty()) {
    const char32_t point = text::take_first(source);
    const char c = point < 0x80 ? static_cast<char>(point) : '"';
    element += text::is_letter(c) || text::is_digit(c) || text::contains("_.:-", {&c, 1}) ? c : '_';
  }
  element += "\">";
  // Invisible characters go first, since one of them would hide a tag from the search.
  std::string_view first_other = text;
  skip_visible_ascii(first_other);
  append_escaped(element, first_other.empty() ? text : std::string_view(without_invisible(text)));
  return element.append("</").append(ELEMENT).append(">");
}

Json wrap(Json document, const JsonArray& pointers, std::string_view source) {
  using Path = std::vector<std::string>;
  std::map<Path, const Json*> marked;
  for (const Json& pointer : pointers) {
    if (can_resolve(document, pointer)) {
      marked.emplace(text::tokens_of(pointer), &pointer);
    }
  }
  const auto has_marked_ancestor = [&](const Path& path) {
    for (std::size_t length = 0; length < path.size(); ++length) {
      if (marked.contains(Path(path.begin(), path.begin() + static_cast<std::ptrdiff_t>(length)))) {
        return true;
      }
    }
    return false;
  };
  for (const auto& [path, pointer] : marked) {
    if (!has_marked_ancestor(path)) {
      Json& target = text::resolve_pointer(document, *pointer);
      target = render_texts(std::move(target), source);
    }
  }
  return document;
}

}  // namespace qv_core::mcp
