/*
 * Holds the one log sink of the process, and uses one mutex both for replacing it and for writing
 * to it.
 */
#include "qv_sdk/logger.hpp"

#include <iostream>
#include <mutex>
#include <string>

namespace qv_sdk {
namespace {

struct Log {
  std::mutex mutex;
  LogSink sink{LogLevel::WARNING, [](const LogLine& line) { std::cerr << std::string(line.message) + '\n'; }};
};

/// Never destroyed: a thread may still log while the process ends.
Log& process_log() {
  static Log& log = *new Log;
  return log;
}

}  // namespace

LogSink exchange_log_sink(LogSink sink) {
  Log& log = process_log();
  const std::lock_guard lock(log.mutex);
  return std::exchange(log.sink, std::move(sink));
}

void Logger::write(LogLevel level, fmt::string_view format, fmt::format_args values) const {
  Log& log = process_log();
  const std::lock_guard lock(log.mutex);
  // A line below the level is never formatted. The sink runs with the mutex held, so it must not
  // log or exchange the sink itself.
  if (level >= log.sink.least) {
    log.sink.write({level, name_, fmt::vformat(format, values)});
  }
}

}  // namespace qv_sdk
