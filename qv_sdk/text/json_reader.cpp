#include "qv_sdk/text/json_reader.hpp"

#include <fmt/core.h>

#include <algorithm>
#include <array>
#include <charconv>
#include <cmath>

#include "qv_sdk/text/digits.hpp"
#include "qv_sdk/text/json_scan.hpp"
#include "qv_sdk/text/quote.hpp"
#include "qv_sdk/text/real.hpp"
#include "qv_sdk/text/split.hpp"
#include "qv_sdk/text/utf8.hpp"

namespace qv_sdk::text {

using Fault = JsonError::Fault;

/// Builds every value in the place where it stays: moving them there would take as long as parsing them. The benchmark
/// of frames decided what is inlined, and that texts are appended rather than assigned.
class JsonReader {
 public:
  JsonReader(std::string_view text, JsonRules rules) : text_(text), rules_(rules), at_(text.data()) {}

  Json read_document() {
    if (const std::size_t position = find_invalid(text_); position != std::string_view::npos) {
      const auto byte = static_cast<unsigned char>(text_[position]);
      throw JsonError(Fault::ENCODING, fmt::format("byte {:#04x} in position {} is not UTF-8", byte, position));
    }
    if (text_.starts_with("\ufeff")) {
      fail("Unexpected byte-order mark", at_);
    }
    Json document;
    read_value(document.value_, 0);
    skip_space();
    if (at_ != end()) {
      fail("Extra data", at_);
    }
    return document;
  }

 private:
  const char* end() const { return text_.data() + text_.size(); }
  std::string_view rest() const { return {at_, end()}; }

  /// Returns the next byte, or at the end NUL, which is valid nowhere.
  char peek() const { return at_ == end() ? '\0' : *at_; }

  bool consume(char expected) {
    const bool is_there = peek() == expected;
    at_ += is_there ? 1 : 0;
    return is_there;
  }

  bool consume(std::string_view word) {
    const bool is_there = rest().starts_with(word);
    at_ += is_there ? word.size() : 0;
    return is_there;
  }

  bool consume_digits() {
    const char* const start = at_;
    at_ = std::find_if_not(at_, end(), [](char c) { return is_digit(c); });
    return at_ != start;
  }

  void skip_space() {
    at_ = std::find_if_not(at_, end(), [](char c) { return c == ' ' || c == '\n' || c == '\r' || c == '\t'; });
  }

  [[noreturn]] void fail(std::string_view message, const char* position, Fault fault = Fault::GRAMMAR) const {
    const std::string_view before(text_.begin(), position);
    throw JsonError(fault, fmt::format("{}: line {} column {} (char {})", message, std::ranges::count(before, '\n') + 1,
                                       length(after_last(before, "\n")) + 1, length(before)));
  }

  [[gnu::flatten]] void read_value(Json::Variant& value, std::size_t depth) {
    skip_space();
    if (peek() == '"') {
      value.emplace<std::string>().append(read_text());
    } else if (peek() == '{') {
      read_object(value.emplace<JsonObject>(), depth);
    } else if (peek() == '[') {
      read_array(value.emplace<JsonArray>(), depth);
    } else if (consume("true")) {
      value = true;
    } else if (consume("false")) {
      value = false;
    } else if (!consume("null")) {
      read_number(value);
    }
  }

  /// Reads the entries between the brackets that begin here. `read_entry` appends each to `entries`.
  template <class Entry, class ReadEntry>
  void read_entries(std::vector<Entry>& entries, std::size_t depth, char closing, ReadEntry read_entry) {
    if (depth == MAX_JSON_DEPTH) {
      fail("Nested too deeply", at_, Fault::DEPTH);
    }
    ++at_;
    skip_space();
    if (consume(closing)) {
      return;
    }
    entries.reserve(last_size_[depth]);
    while (true) {
      read_entry();
      skip_space();
      if (consume(closing)) {
        break;
      }
      const char* const comma = at_;
      if (!consume(',')) {
        fail("Expecting ',' delimiter", at_);
      }
      skip_space();
      if (peek() == closing) {
        fail(closing == '}' ? "Illegal trailing comma before end of object"
                            : "Illegal trailing comma before end of array",
             comma);
      }
    }
    last_size_[depth] = static_cast<std::uint8_t>(std::min<std::size_t>(entries.size(), UINT8_MAX));
  }

  void read_array(JsonArray& array, std::size_t depth) {
    read_entries(array, depth, ']', [&] { read_value(array.emplace_back().value_, depth + 1); });
  }

  void read_object(JsonObject& object, std::size_t depth) {
    read_entries(object.members_, depth, '}', [&] {
      if (peek() != '"') {
        fail("Expecting property name enclosed in double quotes", at_);
      }
      JsonMember& member = object.members_.emplace_back();
      member.name.append(read_text());
      skip_space();
      if (!consume(':')) {
        fail("Expecting ':' delimiter", at_);
      }
      read_value(member.value.value_, depth + 1);
    });
    if (const auto repeated = object.merge_repeated(); repeated && rules_.unique_names) {
      throw JsonError(Fault::REPEATED_NAME, fmt::format("the key {} twice", quote(*repeated)));
    }
  }

  /// Returns the text that begins here. The next call invalidates it.
  [[gnu::always_inline]] std::string_view read_text() {
    const char* const opening = at_;
    at_ = skip_plain<Plain::UTF8>(opening + 1, end());
    if (consume('"')) {
      return {opening + 1, at_ - 1};
    }
    return read_escaped_text(opening);
  }

  [[gnu::noinline]] std::string_view read_escaped_text(const char* opening) {
    unescaped_.assign(opening + 1, at_);
    while (!consume('"')) {
      if (at_ == end() || rest() == "\\") {
        fail("Unterminated string starting at", opening);
      }
      if (!consume('\\')) {
        fail("Invalid control character at", at_);
      }
      append(unescaped_, read_escape());
      const char* const plain = std::exchange(at_, skip_plain<Plain::UTF8>(at_, end()));
      unescaped_.append(plain, at_);
    }
    return unescaped_;
  }

  /// Returns the character that the escape after a backslash stands for.
  char32_t read_escape() {
    constexpr std::string_view LETTERS = "\"\\/bfnrt";
    constexpr std::u32string_view MEANINGS = U"\"\\/\b\f\n\r\t";
    if (const std::size_t which = LETTERS.find(peek()); which != std::string_view::npos) {
      ++at_;
      return MEANINGS[which];
    }
    if (!consume('u')) {
      fail("Invalid \\escape", at_ - 1);
    }
    const char32_t unit = read_unit();
    const char* const after = at_;
    if (unit >= 0xd800 && unit <= 0xdbff && consume("\\u")) {
      if (const char32_t low = read_unit(); low >= 0xdc00 && low <= 0xdfff) {
        return 0x10000 + ((unit - 0xd800) << 10) + (low - 0xdc00);
      }
      at_ = after;  // the surrogate is a lone one, and the second escape a character of its own
    }
    return unit;
  }

  char32_t read_unit() {
    const auto unit = hex_prefix(rest(), 4);
    if (!unit || rest().size() == 4) {  // to Python, an escape with nothing after it is cut short too
      fail("Invalid \\uXXXX escape", at_ - 1);
    }
    at_ += 4;
    return *unit;
  }

  void read_number(Json::Variant& value) {
    const char* const start = at_;
    consume('-');
    if (consume('0') || consume_digits()) {
      if (!take_fraction_or_exponent()) {
        if (std::from_chars(start, at_, value.emplace<std::int64_t>()).ec != std::errc()) {
          value = BigInteger{{start, at_}};
        }
        return;
      }
    } else if (!consume("Infinity") && (at_ != start || !consume("NaN"))) {
      fail("Expecting value", start);
    }
    const std::string_view literal(start, at_);
    if (rules_.reals_as_written && is_digit(literal.back())) {
      value = BigInteger{std::string(literal)};
      return;
    }
    if (!std::isfinite(value.emplace<double>(read_real(literal).value())) && rules_.finite_numbers) {
      throw JsonError(Fault::NOT_FINITE, fmt::format("{} is not JSON", literal));
    }
  }

  /// Returns whether there was either. A point or an "e" without digits is no part of the number, and isn't consumed.
  bool take_fraction_or_exponent() {
    const char* const start = at_;
    const char* whole = at_;
    if (consume('.') && consume_digits()) {
      whole = at_;
    }
    at_ = whole;
    if (consume('e') || consume('E')) {
      at_ += peek() == '+' || peek() == '-' ? 1 : 0;
      whole = consume_digits() ? at_ : whole;
    }
    at_ = whole;
    return at_ != start;
  }

  std::string_view text_;
  JsonRules rules_;
  const char* at_;
  std::string unescaped_;

  /// By depth, the size of the array or object that closed there last. Neighbours are mostly alike, so the next one
  /// reserves as much at once.
  std::array<std::uint8_t, MAX_JSON_DEPTH> last_size_{};
};

Json read_json(std::string_view bytes, JsonRules rules) { return JsonReader(bytes, rules).read_document(); }

}  // namespace qv_sdk::text
