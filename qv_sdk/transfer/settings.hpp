#pragma once

#include <cstdint>
#include <vector>

#include "qv_sdk/manifest/schema.hpp"
#include "qv_sdk/transfer/retry.hpp"

namespace qv_sdk::transfer {

inline constexpr double DEFAULT_CONNECT_TIMEOUT = 15.0;
inline constexpr double DEFAULT_READ_TIMEOUT = 60.0;
inline constexpr std::int64_t DEFAULT_CHUNK_SIZE = 65536;
inline constexpr std::int64_t DEFAULT_MAX_REDIRECTS = 5;

/// The numbers that every transfer runs on. Times are seconds.
struct DownloadSettings {
  double connect_timeout = DEFAULT_CONNECT_TIMEOUT;    ///< the longest wait for a connection
  double read_timeout = DEFAULT_READ_TIMEOUT;          ///< the longest wait for the next piece of a response
  std::int64_t chunk_size = DEFAULT_CHUNK_SIZE;        ///< a fair size for one read of a body
  std::int64_t max_redirects = DEFAULT_MAX_REDIRECTS;  ///< that one file may follow
  RetryPolicy retry{};

  /// Throws std::invalid_argument if a number is out of range, also one of `retry`. The time-outs are checked where a
  /// person sets them.
  void check() const;

  /// Reads the numbers by their names, those of `retry` among them. One that is missing, or isn't a number, has its
  /// default, and so have all if `check` throws.
  static DownloadSettings from_json(const text::JsonObject& numbers);
};

/// The form in which a person sets the two time-outs, for the whole installation.
const std::vector<SettingSection>& http_settings();

}  // namespace qv_sdk::transfer
