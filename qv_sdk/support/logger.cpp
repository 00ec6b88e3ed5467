#include "qv_sdk/support/logger.hpp"

#include <boost/core/demangle.hpp>
#include <iostream>
#include <mutex>
#include <string>
#include <typeinfo>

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

std::string describe(const std::exception_ptr& failure) {
  try {
    std::rethrow_exception(failure);
  } catch (const std::exception& error) {
    return fmt::format("{}: {}", boost::core::demangle(typeid(error).name()), error.what());
  } catch (...) {
    return "an error of no known type";
  }
}

}  // namespace

LogSink exchange_log_sink(LogSink sink) {
  Log& log = process_log();
  const std::lock_guard lock(log.mutex);
  return std::exchange(log.sink, std::move(sink));
}

void pause_log() { process_log().mutex.lock(); }

void resume_log() { process_log().mutex.unlock(); }

/// Makes the message while the log is open to others: an error of Python's takes the interpreter's lock to describe
/// itself, and the thread that has that one may be waiting for the log.
void Logger::write(LogLevel level, fmt::string_view format, fmt::format_args values) const {
  Log& log = process_log();
  std::unique_lock lock(log.mutex);
  if (level < log.sink.min_level) {
    return;
  }
  lock.unlock();
  std::string message = fmt::vformat(format, values);
  if (failure_ != nullptr && *failure_) {
    message += '\n' + describe(*failure_);
  }
  lock.lock();
  if (level >= log.sink.min_level) {  // there may be another sink by now
    log.sink.write({level, name_, run_id_, message});
  }
}

}  // namespace qv_sdk
