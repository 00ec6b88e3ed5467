#pragma once

#include <cstdint>
#include <optional>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

#include "qv_sdk/manners.hpp"

/// How many files may come from a host at once, and how quickly after one another.
///
/// A site is often served by many hosts, so what is counted is a bucket: all hosts that one mask matches. No rule of a
/// plug-in allows a bucket more connections than the overall limit.
namespace qv_sdk::transfer {

inline constexpr std::int64_t DEFAULT_OVERALL_CONNECTIONS = 10;

/// Thrown for an invalid limit or rule, and for an address without a host.
class InvalidHostPolicy : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
};

/// One of the rules for hosts that a plug-in declares.
struct HostRule {
  std::string mask;                           ///< a glob, matched against the name of a host
  std::optional<std::int64_t> connections{};  ///< by default, as for any other host
  double min_interval = 0;                    ///< seconds between two starts
  std::string bucket{};                       ///< the name under which its hosts are counted; by default, the mask

  void check() const;
  bool operator==(const HostRule&) const = default;
};

/// The limits of one bucket.
struct HostLimits {
  std::string bucket;
  std::int64_t connections = 1;
  double min_interval = 0;

  bool operator==(const HostLimits&) const = default;
};

struct HostPolicy {
  std::vector<HostRule> rules{};  ///< the first that matches wins
  std::int64_t overall = DEFAULT_OVERALL_CONNECTIONS;
  std::int64_t default_connections = DEFAULT_HOST_CONNECTIONS;

  void check() const;
  HostLimits limits_for(std::string_view host) const;

  bool operator==(const HostPolicy&) const = default;
};

/// Returns the host in small letters, without blanks around it and without its port.
std::string normalise_host(std::string_view host);

/// Returns the normalised host that a request for the address goes to. Throws InvalidHostPolicy if it has none.
std::string host_of(std::string_view url);

}  // namespace qv_sdk::transfer
