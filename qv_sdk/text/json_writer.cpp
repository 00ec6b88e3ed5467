/*
 * Turns a JSON value into text by recursion. Each value goes through `std::visit` to the overload
 * of `write` for its type, and arrays and objects call `write` again for their entries, while
 * `depth_` counts the open levels for both the limit and the indentation. All pieces land in one
 * growing buffer, which `write_document` gives away at the end, so a `Writer` serves a single
 * document. A string is first copied and checked in one go, and is written anew in pieces only if
 * something in it might need an escape.
 */
#include "qv_sdk/text/json_writer.hpp"

#include <fmt/core.h>

#include <algorithm>
#include <charconv>
#include <cmath>

#include "qv_sdk/text/json_scan.hpp"
#include "qv_sdk/text/quote.hpp"
#include "qv_sdk/text/real.hpp"
#include "qv_sdk/text/utf8.hpp"

namespace qv_sdk::text {
namespace {

/// A buffer for a text that grows by many short pieces. `std::string::append` is a call into the library for each.
class Output {
 public:
  Output() = default;
  ~Output() = default;
  Output(const Output&) = delete;  // it points into itself
  Output& operator=(const Output&) = delete;

  void put(char byte) { *extend(1) = byte; }
  // `bytes` mustn't point into this buffer, since `extend` may move it.
  void put(std::string_view bytes) { std::memcpy(extend(bytes.size()), bytes.data(), bytes.size()); }

  /// Appends `count` bytes, which the caller fills, and returns where they begin.
  char* extend(std::size_t count) {
    if (count > static_cast<std::size_t>(end_ - next_)) {
      grow(count);
    }
    // The returned pointer holds only until the next call that adds bytes, which may move the
    // buffer.
    return std::exchange(next_, next_ + count);
  }

  void shrink(std::size_t count) { next_ -= count; }

  std::string finish() && {
    // Cuts off the unused tail. The pointers are stale after this, so the object is used up.
    buffer_.resize(size());
    return std::move(buffer_);
  }

 private:
  std::size_t size() const { return static_cast<std::size_t>(next_ - buffer_.data()); }

  [[gnu::noinline]] void grow(std::size_t count) {
    // Must come before `resize`, which may move the storage and leave `next_` pointing into the
    // old one.
    const std::size_t used = size();
    // Doubling keeps the copying in proportion to the text. With 250 of 256 bytes used and 10
    // wanted, the new size is 520.
    buffer_.resize(2 * (used + count));
    next_ = buffer_.data() + used;
    end_ = buffer_.data() + buffer_.size();
  }

  // Must be declared before the two pointers, whose initial values are taken from it.
  std::string buffer_ = std::string(256, '\0');
  char* next_ = buffer_.data();
  char* end_ = buffer_.data() + buffer_.size();
};

class Writer {
 public:
  explicit Writer(JsonFormat format) : format_(format) {}

  std::string write_document(const Json& value) && {
    write(value);
    return std::move(output_).finish();
  }

 private:
  void write(const Json& value) {
    std::visit([this](const auto& alternative) { write(alternative); }, value.variant());
  }

  void write(std::nullptr_t) { output_.put("null"); }
  void write(bool flag) { output_.put(flag ? "true" : "false"); }
  void write(const BigInteger& number) { output_.put(number.digits); }

  void write(std::int64_t number) {
    // The longest number, -9223372036854775808, has exactly 20 characters, so `to_chars` can't run
    // out of room.
    std::array<char, 20> digits{};
    output_.put({digits.begin(), std::to_chars(digits.begin(), digits.end(), number).ptr});
  }

  void write(double number) {
    if (std::isfinite(number)) {
      output_.put(write_real(number));
    } else if (format_.finite) {
      write(nullptr);
    } else {
      output_.put(std::isnan(number) ? "NaN" : number > 0 ? "Infinity" : "-Infinity");
    }
  }

  void write(const std::string& text) {
    char* const target = output_.extend(text.size() + 2);
    target[0] = target[text.size() + 1] = '"';
    if (!copy_and_check(text, target + 1)) {
      // Takes back the whole copy, quotation marks included. U+007F leads here too, though it is
      // escaped only in the `ascii` format.
      output_.shrink(text.size() + 2);
      write_with_specials(text);
    }
  }

  void write_with_specials(std::string_view text) {
    output_.put('"');
    for (std::string_view rest = text; !rest.empty();) {
      const char* const special = skip_plain<Plain::ASCII>(rest.begin(), rest.end());
      output_.put({rest.begin(), special});
      rest = {special, rest.end()};
      if (!rest.empty()) {
        write_special(rest);
      }
    }
    output_.put('"');
  }

  /// Removes the first character from `rest`, or all up to the next that needs an escape, and writes what it has
  /// removed.
  void write_special(std::string_view& rest) {
    // With `ascii`, this is empty, so that each special character is escaped. Otherwise, it runs
    // on to the next quotation mark, backslash or control character, and takes plain ASCII in
    // between along. Such a stop is a single byte, so no longer character is cut in two.
    const std::string_view unescaped(rest.begin(),
                                     format_.ascii ? rest.begin() : skip_plain<Plain::UTF8>(rest.begin(), rest.end()));
    if (unescaped.empty()) {
      write_escape(take_first(rest));
      return;
    }
    if (const std::size_t position = find_invalid(unescaped); position != std::string_view::npos) {
      throw JsonError(JsonError::Fault::ENCODING, fmt::format("a text holds the lone surrogate {}, which UTF-8 lacks",
                                                              quote(truncated(unescaped.substr(position), 1))));
    }
    output_.put(unescaped);
    rest.remove_prefix(unescaped.size());
  }

  void write_escape(char32_t point) {
    // The two texts run in parallel: a line feed is at index 4 of the first, and index 4 of the
    // second is "n".
    constexpr std::u32string_view MEANINGS = U"\"\\\b\f\n\r\t";
    constexpr std::string_view LETTERS = "\"\\bfnrt";
    if (const std::size_t which = MEANINGS.find(point); which != std::u32string_view::npos) {
      output_.put('\\');
      output_.put(LETTERS[which]);
    } else if (point > 0xffff) {
      write_escape(0xd800 + ((point - 0x10000) >> 10));
      write_escape(0xdc00 + (point & 0x3ff));
    } else {
      output_.put("\\u");
      for (const int shift : {12, 8, 4, 0}) {
        output_.put("0123456789abcdef"[point >> shift & 0xf]);
      }
    }
  }

  void write(const JsonArray& array) { write_entries('[', array, ']'); }
  void write(const JsonObject& object) { write_entries('{', object, '}'); }

  void write(const JsonMember& member) {
    write(member.name);
    output_.put(':');
    if (format_.blanks) {
      output_.put(' ');
    }
    write(member.value);
  }

  template <class Entries>
  void write_entries(char opening, const Entries& entries, char closing) {
    // `depth_` counts the levels already open. If `deepest` is 1, [1] passes, but [[]] throws at
    // the inner array, although that is empty.
    if (depth_ == format_.deepest) {
      throw JsonError(JsonError::Fault::DEPTH, "Nested too deeply");
    }
    output_.put(opening);
    if (!entries.empty()) {
      // Raised before the line break so that entries stand one level deeper, and lowered before
      // the last one so that the closing bracket lines up with the line that opened it. An empty
      // array or object skips all this and stays [] or {}.
      ++depth_;
      break_line();
      write(*entries.begin());
      for (auto entry = entries.begin() + 1; entry != entries.end(); ++entry) {
        output_.put(',');
        if (format_.blanks && format_.indent == 0) {
          output_.put(' ');
        }
        break_line();
        write(*entry);
      }
      --depth_;
      break_line();
    }
    output_.put(closing);
  }

  void break_line() {
    if (format_.indent != 0) {
      output_.put('\n');
      std::fill_n(output_.extend(depth_ * format_.indent), depth_ * format_.indent, ' ');
    }
  }

  JsonFormat format_;
  Output output_;
  std::size_t depth_ = 0;
};

}  // namespace

std::string write_json(const Json& value, JsonFormat format) { return Writer(format).write_document(value); }

std::string write_any_json(const Json& value, JsonFormat format) {
  format.finite = true;
  try {
    return write_json(value, format);
  } catch (const JsonError&) {
    // The second attempt starts with a new buffer, so nothing of the first remains. Nesting beyond
    // `deepest` fails again here, and that error reaches the caller.
    format.ascii = true;
    return write_json(value, format);
  }
}

}  // namespace qv_sdk::text
