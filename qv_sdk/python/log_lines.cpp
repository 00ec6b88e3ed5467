#include "qv_sdk/python/log_lines.hpp"

#include <atomic>
#include <deque>
#include <mutex>
#include <system_error>

#include "qv_sdk/platform/process.hpp"
#include "qv_sdk/python/convert.hpp"
#include "qv_sdk/support/detached_thread.hpp"
#include "qv_sdk/support/logger.hpp"

namespace qv_sdk::python {
namespace {

/// How long to wait for "qv-log" at the end. A plug-in's handler may block it for ever.
constexpr RealSeconds THREAD_TIMEOUT{1.0};

struct Line {
  int level;  ///< as a number of `logging`
  std::string logger;
  std::string message;
};

class LogLineQueue {
 public:
  LogLineQueue();

  void add(const LogLine& line) {
    const std::lock_guard lock(mutex_);
    lines_.push_back({(static_cast<int>(line.level) + 1) * 10, std::string(line.logger), std::string(line.message)});
    has_lines_ = true;
    has_thread_ = has_thread_ || start_thread();
  }

  bool has_lines() const { return has_lines_; }

  std::optional<Line> pop() {
    const std::lock_guard lock(mutex_);
    if (lines_.empty()) {
      return std::nullopt;
    }
    Line first = std::move(lines_.front());
    lines_.pop_front();
    has_lines_ = !lines_.empty();
    return first;
  }

  /// Call it when no line can be added any more.
  void wait_for_thread() {
    if (std::unique_lock lock(mutex_); has_thread_) {
      lock.unlock();
      thread_->wait(THREAD_TIMEOUT);
    }
  }

 private:
  /// Returns false if no thread can be started. A sink must not throw, so the lines then wait for the next native call.
  bool start_thread() {
    try {
      thread_.emplace("qv-log", [this] { run_thread(); });
      return true;
    } catch (const std::system_error&) {
      return false;
    }
  }

  void run_thread() {
    do {
      const py::gil_scoped_acquire locked;
      forward_log_lines();
    } while (!end_if_empty());
  }

  bool end_if_empty() {
    const std::lock_guard lock(mutex_);
    has_thread_ = !lines_.empty();
    return !has_thread_;
  }

  std::mutex mutex_;  ///< never held while Python runs, so the interpreter's lock may be held when it is taken
  std::deque<Line> lines_;
  std::atomic<bool> has_lines_ = false;
  bool has_thread_ = false;
  std::optional<DetachedThread> thread_;
};

/// Never destroyed: a thread may still log while the process ends.
LogLineQueue& log_line_queue() {
  static LogLineQueue& queue = *new LogLineQueue;
  return queue;
}

/// Every native call passes on lines when it returns, also in a child that the plug-in has forked. So no other thread
/// may hold one of the two locks at a fork. They are locked in the order in which a line that is logged takes them.
LogLineQueue::LogLineQueue() {
  const auto before = [] {
    pause_log();
    log_line_queue().mutex_.lock();
  };
  const auto after = [] {
    log_line_queue().mutex_.unlock();
    resume_log();
  };
  const auto after_in_child = [] {
    log_line_queue().has_thread_ = false;  // it doesn't have that thread
    log_line_queue().mutex_.unlock();
    resume_log();
  };
  platform::watch_forks(before, after, after_in_child);
}

std::optional<LogSink> previous_sink;  ///< set while lines are passed to `logging`

}  // namespace

void route_log_lines() {
  if (!previous_sink) {
    previous_sink = exchange_log_sink({LogLevel::DEBUG, [](const LogLine& line) { log_line_queue().add(line); }});
  }
}

void forward_log_lines() {
  if (!log_line_queue().has_lines()) {
    return;
  }
  const py::error_scope current_error;
  while (const std::optional<Line> line = log_line_queue().pop()) {
    try {
      py::module_::import("logging").attr("getLogger")(line->logger).attr("log")(line->level, to_str(line->message));
    } catch (py::error_already_set& error) {
      error.discard_as_unraisable("a log line of qv_sdk");
    }
  }
}

void stop_routing_log_lines() {
  if (previous_sink) {
    exchange_log_sink(*std::exchange(previous_sink, std::nullopt));
    forward_log_lines();
    const WithoutGil released;
    log_line_queue().wait_for_thread();
  }
}

}  // namespace qv_sdk::python
