#pragma once

#include <fmt/core.h>

#include <exception>
#include <functional>
#include <string_view>
#include <utility>

/// The diagnostic log, as the code that writes to it sees it: lines in English, for those who look into a problem.
namespace qv_sdk {

enum class LogLevel { DEBUG, INFO, WARNING, ERROR, CRITICAL };

struct LogLine {
  LogLevel level;
  std::string_view logger;
  std::string_view run_id;  ///< empty if the line belongs to no run
  std::string_view message;
};

/// Where the lines of a process go. `write` gets one line at a time, on the thread that logs. It must neither throw nor
/// log.
struct LogSink {
  LogLevel min_level;
  std::function<void(const LogLine&)> write;
};

/// Replaces the process's sink, and returns the old one. The first sink writes the bare message of a warning or worse
/// to standard error, as Python's `logging` does; from a worker, that reaches the core's log. A plug-in that uses
/// `logging` itself gets the lines there: see `python/log_lines.hpp`.
LogSink exchange_log_sink(LogSink sink);

/// Keeps all threads from writing to the log, until the same thread calls `resume_log`. A process that forks in between
/// leaves its child a log that works.
void pause_log();
void resume_log();

/// Writes to the log for a module, which is named by its dotted path: `constexpr Logger LOG("qv_sdk.clock");`
class Logger {
 public:
  constexpr explicit Logger(std::string_view name) : name_(name) {}

  /// Both return this logger with a failure or a run, for use in one statement:
  /// `LOG.because(std::current_exception()).error("a check failed");` The failure and its type follow on a line of
  /// their own.
  Logger because(const std::exception_ptr& failure [[clang::lifetimebound]]) const {
    Logger same = *this;
    same.failure_ = &failure;
    return same;
  }
  Logger of_run(std::string_view run_id [[clang::lifetimebound]]) const {
    Logger same = *this;
    same.run_id_ = run_id;
    return same;
  }

  template <class... Values>
  void debug(fmt::format_string<Values...> format, const Values&... values) const {
    write(LogLevel::DEBUG, format, fmt::make_format_args(values...));
  }
  template <class... Values>
  void info(fmt::format_string<Values...> format, const Values&... values) const {
    write(LogLevel::INFO, format, fmt::make_format_args(values...));
  }
  template <class... Values>
  void warning(fmt::format_string<Values...> format, const Values&... values) const {
    write(LogLevel::WARNING, format, fmt::make_format_args(values...));
  }
  template <class... Values>
  void error(fmt::format_string<Values...> format, const Values&... values) const {
    write(LogLevel::ERROR, format, fmt::make_format_args(values...));
  }

 private:
  void write(LogLevel level, fmt::string_view format, fmt::format_args values) const;

  std::string_view name_;
  std::string_view run_id_;
  const std::exception_ptr* failure_ = nullptr;
};

}  // namespace qv_sdk
