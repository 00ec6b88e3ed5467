#include "qv_sdk/loop/async_descriptor.hpp"

#include <boost/asio/posix/stream_descriptor.hpp>

#include "qv_sdk/loop/loop_checker.hpp"

namespace qv_sdk::loop {

using boost::asio::posix::stream_descriptor;
using platform::Descriptor;

struct AsyncDescriptor::Open : std::enable_shared_from_this<Open> {
  Open(const Executor& executor, Descriptor owned)
      : descriptor(std::move(owned)), on_loop(executor, descriptor.number()) {}
  Open(const Open&) = delete;
  Open& operator=(const Open&) = delete;
  ~Open() { on_loop.release(); }  // ends the waits, and leaves the closing to the owner

  awaitable<void> until(stream_descriptor::wait_type readiness) {
    ownership.check_thread("a Watched");
    return on_loop.async_wait(readiness, USE_AWAITABLE);
  }

  /// Calls `then` also if the wait fails: the next read or write tells why.
  void wait(stream_descriptor::wait_type readiness, std::function<void()> then) {
    ownership.check_thread("a Watched");
    on_loop.async_wait(readiness, [open = weak_from_this(), then = std::move(then)](boost::system::error_code) {
      if (!open.expired()) {
        then();
      }
    });
  }

  Descriptor descriptor;
  stream_descriptor on_loop;
  [[no_unique_address]] LoopChecker ownership;
};

AsyncDescriptor::AsyncDescriptor(const Executor& executor, Descriptor descriptor)
    : open_(std::make_shared<Open>(executor, std::move(descriptor))) {
  open_->on_loop.native_non_blocking(true);
}

const Descriptor& AsyncDescriptor::descriptor() const { return open_->descriptor; }

void AsyncDescriptor::when_readable(std::function<void()> then) {
  open_->wait(stream_descriptor::wait_read, std::move(then));
}

void AsyncDescriptor::when_writable(std::function<void()> then) {
  open_->wait(stream_descriptor::wait_write, std::move(then));
}

awaitable<void> AsyncDescriptor::until_readable() { return open_->until(stream_descriptor::wait_read); }

awaitable<void> AsyncDescriptor::until_writable() { return open_->until(stream_descriptor::wait_write); }

}  // namespace qv_sdk::loop
