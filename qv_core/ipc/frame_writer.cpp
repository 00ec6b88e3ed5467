#include "qv_core/ipc/frame_writer.hpp"

#include <system_error>

#include "qv_sdk/platform/pipe.hpp"
#include "qv_sdk/support/logger.hpp"

namespace qv_core::ipc {
namespace {

constexpr qv_sdk::Logger LOG("qv_core.ipc.frame_writer");

}  // namespace

void FrameWriter::send_frame(std::string frame) {
  if (is_finished_) {
    throw std::system_error(std::make_error_code(std::errc::broken_pipe), "the pipe to the worker is closed");
  }
  if (queued_bytes_ >= MAX_QUEUED_BYTES) {
    throw std::system_error(std::make_error_code(std::errc::no_buffer_space), "the worker doesn't read its pipe");
  }
  queued_bytes_ += frame.size();
  queue_.push_back(std::move(frame));
  if (queue_.size() == 1) {  // otherwise the loop is watching for room already
    flush();
  }
}

void FrameWriter::finish() {
  is_finished_ = true;
  if (queue_.empty()) {
    close();
  }
}

void FrameWriter::close() {
  is_finished_ = true;
  pipe_.close();
  queue_.clear();
}

/// Writes at most a pipe's capacity in one turn of the loop, however fast the worker reads.
void FrameWriter::flush() {
  for (std::size_t total = 0; !queue_.empty();) {
    const std::string_view rest = std::string_view(queue_.front()).substr(written_);
    std::size_t written = 0;
    try {
      written =
          qv_sdk::platform::write_some(pipe_.descriptor(), rest.substr(0, qv_sdk::platform::PIPE_CAPACITY - total));
    } catch (const std::system_error&) {
      close();
      throw;
    }
    total += written;
    if (written < rest.size()) {
      written_ += written;
      pipe_.when_writable([this] { flush_from_loop(); });
      return;
    }
    queued_bytes_ -= queue_.front().size();
    queue_.pop_front();
    written_ = 0;
  }
  if (is_finished_) {
    close();
  }
}

/// Called by the loop, to which it can't throw: the next sender finds the pipe closed, and the reader the worker gone.
void FrameWriter::flush_from_loop() {
  try {
    flush();
  } catch (const std::system_error& error) {
    LOG.debug("frames for a worker were dropped: {}", error.what());
  }
}

}  // namespace qv_core::ipc
