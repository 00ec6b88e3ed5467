#include "qv_core/ipc/drain.hpp"

#include <fmt/core.h>

#include <algorithm>
#include <array>

#include "qv_sdk/loop/async_descriptor.hpp"
#include "qv_sdk/platform/pipe.hpp"
#include "qv_sdk/support/logger.hpp"
#include "qv_sdk/text/trim.hpp"
#include "qv_sdk/text/utf8.hpp"

namespace qv_core::ipc {
namespace {

namespace text = qv_sdk::text;

constexpr qv_sdk::Logger LOG("qv_core.ipc.drain");

/// Bytes read in one turn of the loop. Each of them may be a line.
constexpr std::size_t READ_SIZE = 16'384;

/// A line that is being read, kept up to `MAX_LINE_LENGTH`: a progress bar may go on for hours without ending its own.
class Line {
 public:
  void add(std::string_view bytes) {
    const std::string_view kept = bytes.substr(0, MAX_LINE_LENGTH - bytes_.size());
    bytes_ += kept;
    cut_off_ += bytes.size() - kept.size();
  }

  void clear() {
    bytes_.clear();
    cut_off_ = 0;
  }

  bool empty() const { return bytes_.empty(); }
  bool is_blank() const { return text::is_blank(bytes_); }
  bool starts_with(std::string_view beginning) const { return bytes_.starts_with(beginning); }

  std::string text() const {
    const std::string valid = text::replace_invalid(text::trim_end(bytes_, "\r"));
    return cut_off_ == 0 ? valid : fmt::format("{} [and {} more bytes]", valid, cut_off_);
  }

 private:
  std::string bytes_;
  std::size_t cut_off_ = 0;
};

/// Full at first, and refilled at `LINE_RATE` tokens a second.
class TokenBucket {
 public:
  explicit TokenBucket(RealSeconds now) : last_(now) {}

  /// Returns whether there was a token.
  bool take(RealSeconds now) {
    tokens_ = std::min(MAX_LINE_BURST, tokens_ + (now - std::exchange(last_, now)).count() * LINE_RATE);
    if (tokens_ < 1.0) {
      return false;
    }
    tokens_ -= 1.0;
    return true;
  }

 private:
  double tokens_ = MAX_LINE_BURST;
  RealSeconds last_;
};

}  // namespace

/// Takes the lines of all streams of one worker, and passes on to the sink what the limit allows.
class OutputDrain::Lines {
 public:
  Lines(std::size_t streams, Sink sink, TimeSource clock)
      : open_streams_(streams), sink_(std::move(sink)), clock_(std::move(clock)) {}

  /// Passes the line on or drops it, and leaves it empty.
  void log(std::string_view stream, Line& line) {
    const RealSeconds now = clock_();
    const bool passes = bucket_.take(now);
    dropped_ += passes ? 0 : 1;
    if (dropped_ > 0 && now - last_report_ >= DROP_REPORT_INTERVAL) {
      report_drops();
    }
    if (passes) {
      pass(stream, line.text());
    }
    if (stream == "stderr" && !line.is_blank()) {
      note_error(line);
    }
    line.clear();
  }

  std::string last_error() const { return last_error_.text(); }

  void stream_has_ended() {
    --open_streams_;
    ending_.notify();
  }

  awaitable<void> stop(loop::Deadline deadline) {
    co_await ending_.wait([this] { return open_streams_ == 0; }, deadline);
    if (dropped_ > 0) {
      report_drops();
    }
  }

 private:
  /// The message of an exception may have several lines, and more may be written when the script exits.
  void note_error(Line& line) {
    if (line.starts_with("Traceback ")) {
      traceback_ = Traceback::BEGUN;
    } else if (traceback_ == Traceback::ENDED) {
      return;
    } else if (traceback_ == Traceback::BEGUN && !line.starts_with(" ")) {
      traceback_ = Traceback::ENDED;
    }
    std::swap(last_error_, line);
  }

  void report_drops() {
    last_report_ = clock_();
    pass("drain", fmt::format("dropped {} line(s) over the output rate limit", std::exchange(dropped_, 0)));
  }

  void pass(std::string_view stream, std::string_view line) {
    try {
      sink_(stream, line);
    } catch (...) {
      LOG.because(std::current_exception()).error("a line of a worker's {} was lost", stream);
    }
  }

  std::size_t open_streams_;
  Sink sink_;
  TimeSource clock_;
  TokenBucket bucket_{clock_()};
  enum class Traceback { NONE, BEGUN, ENDED } traceback_ = Traceback::NONE;
  Line last_error_;
  std::size_t dropped_ = 0;
  RealSeconds last_report_ = clock_();
  loop::Condition ending_;
};

/// Reads one stream, and keeps itself alive until that ends.
class OutputDrain::StreamReader : public std::enable_shared_from_this<StreamReader> {
 public:
  StreamReader(const loop::Executor& executor, OutputStream stream, std::shared_ptr<Lines> lines)
      : name_(std::move(stream.name)), pipe_(executor, std::move(stream.pipe)), lines_(std::move(lines)) {}

  void watch() {
    pipe_.when_readable([self = shared_from_this()] { self->read() ? self->watch() : self->end(); });
  }

 private:
  /// Reads from the pipe once. Returns whether more may come.
  bool read() {
    std::array<char, READ_SIZE> buffer;  // NOLINT(cppcoreguidelines-pro-type-member-init)
    try {
      const auto bytes = qv_sdk::platform::read_some(pipe_.descriptor(), buffer);
      split(bytes.value_or(""));
      return bytes != "";
    } catch (const std::system_error&) {
      return false;
    }
  }

  void split(std::string_view bytes) {
    for (std::size_t end = 0; (end = bytes.find('\n')) != std::string_view::npos; bytes.remove_prefix(end + 1)) {
      line_.add(bytes.substr(0, end));
      lines_->log(name_, line_);
    }
    line_.add(bytes);
  }

  void end() {
    pipe_.close();
    if (!line_.empty()) {
      lines_->log(name_, line_);
    }
    lines_->stream_has_ended();
  }

  std::string name_;
  loop::AsyncDescriptor pipe_;
  std::shared_ptr<Lines> lines_;
  Line line_;
};

OutputDrain::OutputDrain(const loop::Executor& executor, std::vector<OutputStream> streams, Sink sink, TimeSource clock)
    : lines_(std::make_shared<Lines>(streams.size(), std::move(sink), std::move(clock))) {
  for (OutputStream& stream : streams) {
    std::make_shared<StreamReader>(executor, std::move(stream), lines_)->watch();
  }
}

awaitable<void> OutputDrain::stop(RealSeconds timeout) { return lines_->stop(loop::after(timeout)); }

std::string OutputDrain::last_error() const { return lines_->last_error(); }

}  // namespace qv_core::ipc
