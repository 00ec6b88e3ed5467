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

/// Reads what a worker prints: tracebacks and debugging. All of it is read, or the worker would hang on a full pipe.
/// But only so many lines are passed on, or one talkative plug-in would push everything else out of the log.
namespace qv_core::ipc {

inline constexpr double LINE_RATE = 100.0;  ///< lines a second, of all streams together
inline constexpr double MAX_LINE_BURST = 200.0;
inline constexpr RealSeconds DROP_REPORT_INTERVAL{1.0};
inline constexpr std::size_t MAX_LINE_LENGTH = 8192;  ///< bytes; the line then says how many more were cut off

/// Called with each line, as valid UTF-8 without its line ending. Must own what it uses, since it may be called for as
/// long as the loop runs.
using Sink = std::function<void(std::string_view stream, std::string_view line)>;

/// Returns the time since some fixed moment.
using TimeSource = std::function<RealSeconds()>;

struct OutputStream {
  std::string name;
  qv_sdk::platform::Descriptor pipe;
};

/// Reads streams from its construction until they end, even after this object is destroyed. Lines over the limit are
/// dropped, and the sink is told how many, under the name "drain", so that nobody takes half a traceback for the whole.
class OutputDrain {
 public:
  OutputDrain(const loop::Executor& executor, std::vector<OutputStream> streams, Sink sink,
              TimeSource clock = qv_sdk::real_monotonic);

  /// Waits for the streams to end, and tells the sink what was dropped since the last report. Call it once the worker
  /// has ended. A stream that another program still holds open after `timeout` goes on being read.
  awaitable<void> stop(RealSeconds timeout);

  /// Returns why a Python script has failed, by what it has written to "stderr": the line after its last traceback. If
  /// there is none, returns the last line that wasn't blank. Lines over the limit count, too.
  std::string last_error() const;

 private:
  class Lines;
  class StreamReader;

  std::shared_ptr<Lines> lines_;
};

}  // namespace qv_core::ipc
