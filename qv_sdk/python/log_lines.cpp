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
constexpr RealSeconds LAST_MOMENT{1.0};

struct Line {
  int level;  ///< as a number of `logging`
  std::string logger;
  std::string message;
};

class WaitingLines {
 public:
  WaitingLines();

  void add(const LogLine& line) {
    const std::lock_guard lock(mutex_);
    lines_.push_back({(static_cast<int>(line.level) + 1) * 10, std::string(line.logger), std::string(line.message)});
    has_any_ = true;
    is_carried_ = is_carried_ || start_carrier();
  }

  bool has_any() const { return has_any_; }

  std::optional<Line> pop() {
    const std::lock_guard lock(mutex_);
    if (lines_.empty()) {
      return std::nullopt;
    }
    Line first = std::move(lines_.front());
    lines_.pop_front();
    has_any_ = !lines_.empty();
    return first;
  }

  /// Call it when no line can be added any more.
  void wait_for_carrier() {
    if (std::unique_lock lock(mutex_); is_carried_) {
      lock.unlock();
      carrier_->wait(LAST_MOMENT);
    }
  }

 private:
  /// Returns false if no thread can be started. A sink must not throw, so the lines then wait for the next native call.
  bool start_carrier() {
    try {
      carrier_.emplace("qv-log", [this] { carry(); });
      return true;
    } catch (const std::system_error&) {
      return false;
    }
  }

  void carry() {
    do {
      const py::gil_scoped_acquire locked;
      pass_on_log_lines();
    } while (!retire());
  }

  bool retire() {
    const std::lock_guard lock(mutex_);
    is_carried_ = !lines_.empty();
    return !is_carried_;
  }

  std::mutex mutex_;  ///< never held while Python runs, so the interpreter's lock may be held when it is taken
  std::deque<Line> lines_;
  std::atomic<bool> has_any_ = false;
  bool is_carried_ = false;
  std::optional<DetachedThread> carrier_;
};

/// Never destroyed: a thread may still log while the process ends.
WaitingLines& waiting() {
  static WaitingLines& lines = *new WaitingLines;
  return lines;
}

/// Every native call passes on lines when it returns, also in a child that the plug-in has forked. So no other thread
/// may hold one of the two locks at a fork. They are locked in the order in which a line that is logged takes them.
WaitingLines::WaitingLines() {
  const auto before = [] {
    pause_log();
    waiting().mutex_.lock();
  };
  const auto after = [] {
    waiting().mutex_.unlock();
    resume_log();
  };
  const auto after_in_child = [] {
    waiting().is_carried_ = false;  // it doesn't have that thread
    waiting().mutex_.unlock();
    resume_log();
  };
  platform::watch_forks(before, after, after_in_child);
}

std::optional<LogSink> usual_sink;  ///< the previous one, while lines are passed to `logging`

}  // namespace

void route_log_lines() {
  if (!usual_sink) {
    usual_sink = exchange_log_sink({LogLevel::DEBUG, [](const LogLine& line) { waiting().add(line); }});
  }
}

void pass_on_log_lines() {
  if (!waiting().has_any()) {
    return;
  }
  const py::error_scope set_aside;
  while (const std::optional<Line> line = waiting().pop()) {
    try {
      py::module_::import("logging").attr("getLogger")(line->logger).attr("log")(line->level, to_str(line->message));
    } catch (py::error_already_set& error) {
      error.discard_as_unraisable("a log line of qv_sdk");
    }
  }
}

void stop_routing_log_lines() {
  if (usual_sink) {
    exchange_log_sink(*std::exchange(usual_sink, std::nullopt));
    pass_on_log_lines();
    const WithoutGil released;
    waiting().wait_for_carrier();
  }
}

}  // namespace qv_sdk::python
