/*
 * Checks the limits of a policy and finds those that hold for a host. Addresses and host names are
 * first brought into one form, without capitals or port, against which the masks are matched. A
 * host that no rule matches is a bucket of its own, under its normalised name. Finding limits
 * doesn't check them, so `check` has to be called separately.
 */
#include "qv_sdk/transfer/hosts.hpp"

#include <fmt/core.h>

#include <algorithm>

#include "qv_sdk/domains.hpp"
#include "qv_sdk/text/glob.hpp"
#include "qv_sdk/text/quote.hpp"
#include "qv_sdk/text/split.hpp"
#include "qv_sdk/text/trim.hpp"
#include "qv_sdk/text/unicode.hpp"

namespace qv_sdk::transfer {
namespace {

template <class... Values>
void require(bool holds, fmt::format_string<const Values&...> complaint, const Values&... values) {
  if (!holds) {
    throw InvalidHostPolicy(fmt::format(complaint, values...));
  }
}

}  // namespace

void HostRule::check() const {
  require(!text::is_blank(mask), "host mask is empty");
  // A rule without a number of connections passes, since the 1 stands in for it.
  require(connections.value_or(1) >= 1, "{}: connections must be at least 1, got {}", mask, connections.value_or(1));
  // NaN fails this comparison too, and so is refused.
  require(min_interval >= 0, "{}: min_interval must not be negative", mask);
}

void HostPolicy::check() const {
  require(overall >= 1, "overall limit must be at least 1, got {}", overall);
  require(default_connections >= 1, "default host limit must be at least 1, got {}", default_connections);
  std::ranges::for_each(rules, &HostRule::check);
}

HostLimits HostPolicy::limits_for(std::string_view host) const {
  const std::string name = normalise_host(host);
  const auto matches = [&](const HostRule& rule) { return text::glob_matches(text::lower(rule.mask), name); };
  const auto rule = std::ranges::find_if(rules, matches);
  if (rule == rules.end()) {
    return {name, std::min(default_connections, overall), 0};
  }
  // The overall limit caps the rule's: with 16 connections in the rule and 10 overall, the bucket
  // gets 10.
  return {text::lower(rule->bucket.empty() ? rule->mask : rule->bucket),
          std::min(rule->connections.value_or(default_connections), overall), rule->min_interval};
}

// "Files.Example:8080" becomes "files.example", and "[::1]:80" becomes "[::1]". A bare "::1" has
// two colons and stays whole.
std::string normalise_host(std::string_view host) {
  std::string name = text::lower(text::trim(host));
  if (name.starts_with('[') && text::contains(name, "]")) {
    return name.substr(0, name.find(']') + 1);
  }
  // An IPv6 address has more colons than the one before a port.
  return std::ranges::count(name, ':') == 1 ? name.substr(0, name.find(':')) : name;
}

std::string host_of(std::string_view url) {
  const std::string host = host_as_written(text::trim(url));
  if (host.empty()) {
    throw InvalidHostPolicy("url has no host: " + text::quote(url));
  }
  return normalise_host(host);
}

}  // namespace qv_sdk::transfer
