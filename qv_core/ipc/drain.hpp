#pragma once

#include <cstddef>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "qv_core/support/loop.hpp"
#include "qv_sdk/loop/task.hpp"
#include "qv_sdk/platform/descriptor.hpp"

/// What a worker prints: tracebacks and debugging. It is always read, or the worker would hang on a full pipe, but only
/// so much of it is passed on, or one talkative plug-in would push all else out of the log.
namespace qv_core::ipc {

inline constexpr double RATE = 100.0;  ///< lines a second, of all streams together
inline constexpr double BURST = 200.0;
inline constexpr RealSeconds DROP_REPORT_INTERVAL{1.0};
inline constexpr std::size_t LONGEST_LINE = 8192;  ///< bytes; the rest of a line is counted, and the line says so

/// Gets sound UTF-8 without the line's end. It owns what it uses, since it may be called for as long as the loop runs.
using Sink = std::function<void(std::string_view stream, std::string_view line)>;

/// The time since some moment.
using TimeSource = std::function<RealSeconds()>;

struct OutputStream {
  std::string name;
  qv_sdk::platform::Descriptor end;
};

/// Reads the streams from now until they end. Lines over the limit are dropped, and the sink is told how many, under
/// the name "drain", so that nobody takes half a traceback for the whole.
class OutputDrain {
 public:
  OutputDrain(const loop::Executor& executor, std::vector<OutputStream> streams, Sink sink,
              TimeSource clock = qv_sdk::real_monotonic);

  /// For when the worker is gone: waits for the streams to end, and reports what was dropped since the last report. A
  /// stream that some program of the worker's still holds after `timeout` goes on being read.
  awaitable<void> stop(RealSeconds timeout);

  /// The latest line on "stderr" that wasn't blank, as a sink gets it, whether or not it was over the limit. A Python
  /// script that fails says there why.
  std::string last_error() const;

 private:
  class Lines;
  class Pump;

  std::shared_ptr<Lines> lines_;
};

}  // namespace qv_core::ipc
