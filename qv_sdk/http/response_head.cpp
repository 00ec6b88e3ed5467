/*
 * Turns the lines of an HTTP response into a status and a map of headers. A status line starts the
 * head afresh, other lines add to it, and the first empty line after a final status closes it.
 */
#include "qv_sdk/http/response_head.hpp"

#include <algorithm>

#include "qv_sdk/text/digits.hpp"
#include "qv_sdk/text/split.hpp"
#include "qv_sdk/text/trim.hpp"
#include "qv_sdk/text/unicode.hpp"

namespace qv_sdk::http {
namespace {

constexpr int FIRST_FINAL = 200;
constexpr int NO_CONTENT = 204;
constexpr int NOT_MODIFIED = 304;

}  // namespace

void ResponseHead::parse_line(std::string_view line) {
  line = text::trim_end(line, "\r\n");
  if (is_whole_) {
    return;
  }
  if (line.starts_with("HTTP/")) {
    begin(line);
  } else if (line.empty()) {
    // The empty line after a 100 leaves this false, so the next status line replaces that head.
    // After a 200 it becomes true.
    is_whole_ = status_ >= FIRST_FINAL;
  } else {
    add(line);
  }
}

bool ResponseHead::ends_with_connection() const {
  return is_http_1_ && status_ != NO_CONTENT && status_ != NOT_MODIFIED && !headers_.contains("content-length") &&
         !headers_.contains("transfer-encoding");
}

void ResponseHead::begin(std::string_view status_line) {
  headers_.clear();
  is_http_1_ = text::consume_until(status_line, " ").starts_with("HTTP/1");
  status_ = text::small_number(text::consume_until(status_line, " ")).value_or(0);
}

void ResponseHead::add(std::string_view header) {
  std::string name = text::lower(text::consume_until(header, ":"));
  // A blank value makes the search return npos; `min` turns that into the full length, so the
  // prefix stays in range.
  header.remove_prefix(std::min(header.find_first_not_of(" \t"), header.size()));
  const std::string_view value = text::trim_end(header, " \t");
  const auto [place, is_new] = headers_.try_emplace(std::move(name), value);
  // A repeated name extends the first entry: "a" and then "b" become "a, b".
  if (!is_new) {
    (place->second += ", ") += value;
  }
}

}  // namespace qv_sdk::http
