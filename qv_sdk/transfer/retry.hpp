#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <optional>

/// When a failed attempt at a file is made again, and after how long. Nothing here waits or counts: the caller does.
/// Times are seconds, and attempts are numbered from 1.
namespace qv_sdk::transfer {

inline constexpr std::int64_t DEFAULT_ATTEMPTS = 5;
inline constexpr double DEFAULT_BASE_DELAY = 1.0;
inline constexpr double DEFAULT_FACTOR = 2.0;
inline constexpr double DEFAULT_MAX_DELAY = 60.0;
inline constexpr double DEFAULT_JITTER = 0.25;

/// Returns a number between the two.
using Jitter = std::function<double(double low, double high)>;

/// A host that is down stays down for longer than a fixed step admits, so each wait is longer than the one before. And
/// the files that one outage has failed must not all come back at the same instant, so each wait is spread.
struct RetryPolicy {
  std::int64_t attempts = DEFAULT_ATTEMPTS;  ///< in all, with the first
  double base_delay = DEFAULT_BASE_DELAY;    ///< before the second attempt
  double factor = DEFAULT_FACTOR;            ///< by which each further delay grows
  double max_delay = DEFAULT_MAX_DELAY;      ///< where it stops growing; the jitter may still lengthen it
  double jitter = DEFAULT_JITTER;            ///< the share of a delay by which it is spread, down and up
  std::optional<double> max_retry_after{};   ///< the longest that a server may ask for; set it when a person is waiting

  /// Throws std::invalid_argument if a number is out of range.
  void check() const;

  /// Returns the seconds to wait before that attempt. A `retry_after` that the server has asked for is returned as it
  /// is, be it shorter or longer than the schedule's. Without a `source`, the jitter is random. Throws
  /// std::invalid_argument for the first attempt.
  double delay_before(std::int64_t attempt, std::optional<double> retry_after = {}, const Jitter& source = {}) const;

  /// Returns whether the attempt that has just failed was the last.
  bool exhausted(std::int64_t attempt) const { return attempt >= attempts; }

  /// Returns whether to wait for as long as the server has asked, rather than give up at once.
  bool worth_waiting(std::optional<double> retry_after) const;
};

/// The statuses that stand for a passing trouble.
inline constexpr std::array TRANSIENT_STATUSES = {408, 429, 500, 502, 503, 504, 507, 509};

/// Returns whether a failing status is worth another attempt. All of 5xx is, since sites make up their own.
bool is_transient_status(int status);

}  // namespace qv_sdk::transfer
