#pragma once

#include <string>
#include <utility>

#include "qv_sdk/support/logger.hpp"

/// Captures what the process logs while this object exists: the messages, one on each line.
class Logged {
 public:
  explicit Logged(qv_sdk::LogLevel least = qv_sdk::LogLevel::DEBUG)
      : previous_(qv_sdk::exchange_log_sink(
            {least, [this](const qv_sdk::LogLine& line) { (lines_ += line.message) += '\n'; }})) {}
  ~Logged() { qv_sdk::exchange_log_sink(std::move(previous_)); }
  Logged(const Logged&) = delete;
  Logged& operator=(const Logged&) = delete;

  /// Returns what was logged since the last call. No other thread may log meanwhile.
  std::string take() { return std::exchange(lines_, {}); }

 private:
  std::string lines_;
  qv_sdk::LogSink previous_;
};
