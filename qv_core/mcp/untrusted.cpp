#include "qv_core/mcp/untrusted.hpp"

#include <fmt/core.h>

#include <algorithm>
#include <map>
#include <optional>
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
constexpr std::size_t LONGEST_NAME = 64;

/// The row of a table that the character is in, or null.
template <class Row>
const Row* row_of(std::span<const Row> table, char32_t point) {
  const auto row = std::ranges::lower_bound(table, point, {}, &Row::last);
  return row != table.end() && row->first <= point ? &*row : nullptr;
}

bool is_invisible(char32_t point) { return point >= 0x80 && row_of(INVISIBLE, point) != nullptr; }

/// Most characters are asked about only this.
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

/// What it looks like as a part of a tag.
std::string look_of(char32_t point) {
  if (point >= 0x80) {
    const Disguise* const disguise = row_of(DISGUISES, point);
    return disguise == nullptr ? "?" : std::string(disguise->looks_like);
  }
  const char c = static_cast<char>(point);
  const bool is_white = (c >= '\t' && c <= '\r') || (c >= '\x1c' && c <= ' ');
  return {is_white ? ' ' : c >= 'A' && c <= 'Z' ? static_cast<char>(c | 0x20) : c};
}

/// Looks for the beginning of a tag of ours: "<", perhaps a slash, and the element's name, with any white space
/// between.
class TagSearch {
 public:
  /// Begins anew at a character that looks like "<".
  void open(std::size_t place) {
    place_ = place;
    has_slash_ = false;
    matched_ = 0;
  }
  bool is_on() const { return place_.has_value(); }

  /// Takes the next character, and gives the place of the first one if it completes a tag's beginning.
  std::optional<std::size_t> take(char seen) {
    if (matched_ == 0 && seen == ' ') {
      return std::nullopt;
    }
    if (matched_ == 0 && seen == '/' && !has_slash_) {
      has_slash_ = true;
    } else if (seen != ELEMENT[matched_]) {
      place_.reset();
    } else if (++matched_ == ELEMENT.size()) {
      return std::exchange(place_, std::nullopt);
    }
    return std::nullopt;
  }

 private:
  std::optional<std::size_t> place_;
  bool has_slash_ = false;
  std::size_t matched_ = 0;
};

std::string without_invisible(std::string_view written) {
  std::string shown;
  shown.reserve(written.size());
  for (std::string_view rest = written; !rest.empty();) {
    const std::string_view before = rest;
    if (!is_invisible(text::take_first(rest))) {
      shown += before.substr(0, before.size() - rest.size());
    }
  }
  return shown;
}

/// Only what opens a tag is replaced, and all else stays as it was written.
std::string escape_tags(std::string_view written) {
  std::string escaped;
  std::size_t copied = 0;
  TagSearch search;
  for (std::string_view rest = written; !rest.empty();) {
    const std::size_t place = written.size() - rest.size();
    const char32_t point = text::take_first(rest);
    if (may_open_tag(point)) {
      search.open(place);
      continue;
    }
    for (const char seen : search.is_on() ? look_of(point) : "") {
      const auto opening = search.take(seen);
      if (opening) {
        escaped.append(written, copied, *opening - copied);
        escaped += "&lt;";
        copied = *opening;
        std::string_view opener = written.substr(copied);
        text::take_first(opener);
        copied = written.size() - opener.size();
      }
      if (!search.is_on()) {
        break;
      }
    }
  }
  return escaped.append(written, copied);
}

bool reads_as_name(std::string_view key) {
  const auto belongs = [](char c) {
    return text::is_letter(c) || text::is_digit(c) || text::contains("_$@.:-", {&c, 1});
  };
  return !key.empty() && key.size() <= LONGEST_NAME && std::ranges::all_of(key, belongs);
}

Json rendered(Json value, std::string_view source) {
  if (const auto* const written = value.get_if<std::string>()) {
    return render_untrusted(*written, source);
  }
  if (auto* const elements = value.get_if<JsonArray>()) {
    for (Json& element : *elements) {
      element = rendered(std::move(element), source);
    }
  } else if (auto* const object = value.get_if<JsonObject>()) {
    std::vector<text::JsonMember> members = std::move(*object).release();
    for (auto& [name, member] : members) {
      name = reads_as_name(name) ? std::move(name) : render_untrusted(name, source);
      member = rendered(std::move(member), source);
    }
    return JsonObject(std::move(members));
  }
  return value;
}

bool names_something(const Json& document, const Json& pointer) {
  try {
    text::resolve_pointer(document, pointer);
    return true;
  } catch (const text::PointerError&) {
    return false;
  }
}

}  // namespace

std::string render_untrusted(std::string_view text, std::string_view source) {
  std::string safe;
  while (!source.empty()) {
    const char32_t point = text::take_first(source);
    const char c = point < 0x80 ? static_cast<char>(point) : '"';
    safe += text::is_letter(c) || text::is_digit(c) || text::contains("_.:-", {&c, 1}) ? c : '_';
  }
  // In this order: a character that shows nothing would hide a tag.
  return fmt::format("<{0} source=\"{1}\">{2}</{0}>", ELEMENT, safe, escape_tags(without_invisible(text)));
}

Json wrap(Json document, const JsonArray& pointers, std::string_view source) {
  using Way = std::vector<std::string>;
  std::map<Way, const Json*> marked;
  for (const Json& pointer : pointers) {
    if (names_something(document, pointer)) {
      marked.emplace(text::tokens_of(pointer), &pointer);
    }
  }
  const auto lies_under_another = [&](const Way& way) {
    for (std::size_t length = 0; length < way.size(); ++length) {
      if (marked.contains(Way(way.begin(), way.begin() + static_cast<std::ptrdiff_t>(length)))) {
        return true;
      }
    }
    return false;
  };
  for (const auto& [way, pointer] : marked) {
    if (!lies_under_another(way)) {
      Json& place = text::resolve_pointer(document, *pointer);
      place = rendered(std::move(place), source);
    }
  }
  return document;
}

}  // namespace qv_core::mcp
