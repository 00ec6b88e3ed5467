#include "qv_core/ipc/frame_reader.hpp"

#include <algorithm>
#include <array>
#include <span>
#include <system_error>

#include "qv_sdk/platform/pipe.hpp"

namespace qv_core::ipc {
namespace {

using qv_sdk::platform::read_some;

/// Shared by all readers of a loop, since each uses what it has read before the loop goes on.
thread_local std::array<char, qv_sdk::platform::PIPE_CAPACITY> buffer;

}  // namespace

awaitable<bool> FrameReader::wait(loop::Deadline deadline) {
  co_await loop::yield();
  while (!frames_.is_ready() && stage_ != Stage::ENDED) {
    // The pipe is read before the clock: a frame that has come in time counts, however late the core looks.
    if (fill()) {
      co_await loop::yield();
      continue;
    }
    if (loop::now() >= deadline) {
      co_return false;
    }
    if (!std::exchange(is_watching_, true)) {
      pipe_.when_readable([this] {
        is_watching_ = false;
        wakeup_.notify();
      });
    }
    co_await wakeup_.wait([this] { return !is_watching_ || stage_ != Stage::OPEN; }, deadline);
  }
  co_return true;
}

/// Reads from the pipe once. Returns whether that brought bytes or the end of the stream.
bool FrameReader::fill() {
  const auto bytes = read_some(pipe_.descriptor(), std::span(buffer).first(std::min(buffer.size(), last_bytes_)));
  if (!bytes && stage_ == Stage::OPEN) {
    return false;
  }
  if (bytes && !bytes->empty()) {
    frames_.add(*bytes);
    last_bytes_ -= stage_ == Stage::LAST_BYTES ? bytes->size() : 0;
  } else {
    stage_ = Stage::ENDED;
  }
  return true;
}

void FrameReader::end_when_empty() {
  if (stage_ == Stage::OPEN) {
    last_bytes_ = qv_sdk::platform::bytes_available(pipe_.descriptor());
    set_stage(Stage::LAST_BYTES);
  }
}

void FrameReader::discard_rest() {
  frames_ = {};
  if (stage_ != Stage::ENDED) {
    set_stage(Stage::ENDED);
    discard_input();
  }
}

void FrameReader::discard_input() {
  pipe_.when_readable([this] {
    try {
      if (read_some(pipe_.descriptor(), buffer) != "") {
        discard_input();
      }
    } catch (const std::system_error&) {
      close();  // nobody wants these bytes, and an error that left this callback would end the loop
    }
  });
}

void FrameReader::close() {
  frames_ = {};
  set_stage(Stage::ENDED);
  pipe_.close();
}

void FrameReader::set_stage(Stage stage) {
  stage_ = stage;
  wakeup_.notify();
}

}  // namespace qv_core::ipc
