/*
 * Waits for a descriptor through Asio while keeping its ownership apart from Asio. The public
 * methods pass each wait to a shared state, which holds the descriptor and the object that watches
 * its number. Dropping the only strong reference ends that state and its waits, and a callback
 * that arrives later finds its weak reference expired.
 */
#include "qv_sdk/loop/async_descriptor.hpp"

#include <boost/asio/posix/stream_descriptor.hpp>

#include "qv_sdk/loop/loop_checker.hpp"

namespace qv_sdk::loop {

using boost::asio::posix::stream_descriptor;
using platform::Descriptor;

struct AsyncDescriptor::State : std::enable_shared_from_this<State> {
  State(const Executor& executor, Descriptor owned)
      : descriptor(std::move(owned)), watcher(executor, descriptor.number()) {}
  State(const State&) = delete;
  State& operator=(const State&) = delete;
  ~State() { watcher.release(); }  // ends the waits, and leaves the closing to the owner

  awaitable<void> until(stream_descriptor::wait_type readiness) {
    checker.check_thread("an AsyncDescriptor");
    // This is no coroutine, so the thread is checked when the method is called, not when the
    // result is awaited.
    return watcher.async_wait(readiness, USE_AWAITABLE);
  }

  /// Calls `then` also if the wait fails: the next read or write tells why.
  void wait(stream_descriptor::wait_type readiness, std::function<void()> then) {
    checker.check_thread("an AsyncDescriptor");
    // A strong reference here would keep the descriptor open after `close` until the wait had
    // ended.
    watcher.async_wait(readiness, [state = weak_from_this(), then = std::move(then)](boost::system::error_code) {
      if (!state.expired()) {
        then();
      }
    });
  }

  // Must stay before `watcher`, whose initialiser reads the number from this member.
  Descriptor descriptor;
  stream_descriptor watcher;
  [[no_unique_address]] LoopChecker checker;
};

AsyncDescriptor::AsyncDescriptor(const Executor& executor, Descriptor descriptor)
    : state_(std::make_shared<State>(executor, std::move(descriptor))) {
  // This sets the mode on the descriptor itself, so direct reads and writes through its number
  // don't block the loop either.
  state_->watcher.native_non_blocking(true);
}

const Descriptor& AsyncDescriptor::descriptor() const { return state_->descriptor; }

void AsyncDescriptor::when_readable(std::function<void()> then) {
  state_->wait(stream_descriptor::wait_read, std::move(then));
}

void AsyncDescriptor::when_writable(std::function<void()> then) {
  state_->wait(stream_descriptor::wait_write, std::move(then));
}

awaitable<void> AsyncDescriptor::until_readable() { return state_->until(stream_descriptor::wait_read); }

awaitable<void> AsyncDescriptor::until_writable() { return state_->until(stream_descriptor::wait_write); }

}  // namespace qv_sdk::loop
