#pragma once

#include <string>
#include <utility>

#include "qv_sdk/support/logger.hpp"

/// Captures what the process logs while this object exists: the messages, one on each line.
class LogCapture {
 public:
  explicit LogCapture(qv_sdk::LogLevel least = qv_sdk::LogLevel::DEBUG)
      : previous_(qv_sdk::exchange_log_sink(
            {least, [this](const qv_sdk::LogLine& line) { (lines_ += line.message) += '\n'; }})) {}
  ~LogCapture() { qv_sdk::exchange_log_sink(std::move(previous_)); }
  LogCapture(const LogCapture&) = delete;
  LogCapture& operator=(const LogCapture&) = delete;

  /// Returns what was logged since the last call. No other thread may log meanwhile.
  std::string take() { return std::exchange(lines_, {}); }

 private:
  std::string lines_;
  qv_sdk::LogSink previous_;
};
