/*
 * Carries whole messages over two pipe ends. Each end has its own mutex, so one thread can send
 * while another blocks in receive. close takes the two locks one after the other, never both at
 * once.
 */
#include "qv_sdk/worker.hpp"

#include <fmt/core.h>

#include <array>

#include "qv_sdk/platform/pipe.hpp"

namespace qv_sdk {
namespace {

void require_open(const platform::Descriptor& end) {
  if (!end) {
    throw std::invalid_argument("the connection is closed");
  }
}

}  // namespace

std::shared_ptr<WorkerConnection> WorkerConnection::from_env() {
  const auto [reader, writer] = read_ipc_fds_from_env();
  return std::make_shared<WorkerConnection>(platform::inherited(reader), platform::inherited(writer));
}

void WorkerConnection::send_frame(std::string_view frame) {
  const std::lock_guard lock(write_mutex_);
  require_open(writer_);
  // A write may take only a part, so the rest is offered again. The lock is held until the last
  // byte, or another thread's frame could land in the middle.
  for (std::string_view left = frame; !left.empty();) {
    const std::size_t written = platform::write_some(writer_, left);
    if (written == 0) {
      throw ProtocolError(fmt::format("stream accepted no bytes, {} left of {}", left.size(), frame.size()));
    }
    left.remove_prefix(written);
  }
}

Message WorkerConnection::receive() {
  const std::lock_guard lock(read_mutex_);
  require_open(reader_);
  while (!received_.is_ready()) {
    std::array<char, platform::PIPE_CAPACITY> buffer;  // NOLINT(cppcoreguidelines-pro-type-member-init)
    const auto bytes = platform::read_some(reader_, buffer);
    if (!bytes) {
      throw std::system_error(std::make_error_code(std::errc::operation_would_block), "the pipe doesn't wait");
    }
    // No bytes means that the stream has ended. read_message then finds no complete message and
    // reports that.
    if (bytes->empty()) {
      break;
    }
    received_.add(*bytes);
  }
  return received_.read_message();
}

void WorkerConnection::close() {
  {
    const std::lock_guard lock(write_mutex_);
    writer_ = {};  // first: the core answers this by closing its own end, which frees a thread that is receiving
  }
  // A receiving thread holds this lock while it blocks, so this waits for it.
  const std::lock_guard lock(read_mutex_);
  reader_ = {};
}

}  // namespace qv_sdk
