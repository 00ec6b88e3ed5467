/*
 * Takes apart the text of a request: its target, query parameters and cookies. `Target` keeps the
 * text as it was sent beside the decoded path, and the query functions work on views of that text,
 * decoding names and values only after they are split, so that an encoded "&" or "=" can't act as
 * a separator.
 */
#include "qv_core/http/request.hpp"

#include <fmt/core.h>

#include <algorithm>

#include "qv_core/http/response.hpp"
#include "qv_sdk/paths.hpp"
#include "qv_sdk/text/percent.hpp"
#include "qv_sdk/text/split.hpp"
#include "qv_sdk/text/trim.hpp"

namespace qv_core::http {
namespace {

namespace text = qv_sdk::text;

std::string query_decoded(std::string_view piece) {
  std::string spaced(piece);
  // Must come before the decoding, which can yield a real plus: "a%2Bb+c" becomes "a+b c".
  std::ranges::replace(spaced, '+', ' ');
  return text::percent_decode(spaced);
}

}  // namespace

// `path_` is made from `as_sent_`, so `as_sent_` must stay declared first in the class.
Target::Target(std::string_view as_sent) : as_sent_(as_sent), path_(text::percent_decode(path_as_sent())) {
  // Looks at the decoded path, so "/%2e%2e/x" is refused like "/../x".
  if (!as_sent.starts_with('/') || text::has_nul(path_) || qv_sdk::steps_upwards(path_)) {
    throw HttpError(400, "not a path that this server takes");
  }
}

std::string_view Target::path_as_sent() const { return text::before_first(as_sent_, "?"); }

std::string_view Target::query() const {
  std::string_view rest = as_sent_;
  text::consume_until(rest, "?");
  return rest;
}

std::optional<std::string> Target::parameter(std::string_view name) const {
  std::optional<std::string> value;
  // Runs to the end of the query, since a later pair replaces an earlier one: "a=1&a=3" gives "3"
  // for "a".
  for (std::string_view rest = query(); !rest.empty();) {
    if (std::string_view pair = text::consume_until(rest, "&"); query_decoded(text::consume_until(pair, "=")) == name) {
      value = query_decoded(pair);
    }
  }
  return value;
}

std::string Target::without_parameter(std::string_view name) const {
  std::string target(path_as_sent());
  // Only the first pair that is kept gets the "?". Without "t", "/a?x=1&t=2&y=3" becomes
  // "/a?x=1&y=3", and "/a?t=2" becomes "/a".
  char separator = '?';
  for (const std::string_view pair : text::split(query(), "&")) {
    if (!pair.empty() && query_decoded(text::before_first(pair, "=")) != name) {
      (target += std::exchange(separator, '&')) += pair;
    }
  }
  return target;
}

std::string authority(std::string_view host, std::uint16_t port) {
  // A colon marks an IPv6 address, which needs brackets to set it apart from the port.
  return text::contains(host, ":") ? fmt::format("[{}]:{}", host, port) : fmt::format("{}:{}", host, port);
}

std::optional<std::string_view> Request::cookie(std::string_view name) const {
  std::optional<std::string_view> value;
  // As with `parameter`, the last pair of that name wins. The result is a view into `headers`, so
  // it must not outlive them or a change to them.
  for (std::string_view rest = headers.find("cookie").value_or(""); !rest.empty();) {
    if (std::string_view pair = text::consume_until(rest, ";"); text::trim(text::consume_until(pair, "=")) == name) {
      value = text::trim(pair);
    }
  }
  return value;
}

}  // namespace qv_core::http
