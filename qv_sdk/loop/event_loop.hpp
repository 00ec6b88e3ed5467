#pragma once

#include <boost/asio/io_context.hpp>

#include "qv_sdk/loop/pool.hpp"
#include "qv_sdk/loop/task.hpp"

namespace qv_sdk::loop {

/// A loop for one thread, and the pool that does its blocking work.
class EventLoop {
 public:
  Executor executor() { return context_.get_executor(); }
  Pool& pool() { return pool_; }

  /// Runs the loop on this thread until `main` ends, and fails as `main` does. A loop can't be run a second time.
  ///
  /// Tasks that would not stop don't hold it up. They are destroyed where they wait before this returns, so all that
  /// they use is still there, if it belongs to somebody outside the loop.
  void run(awaitable<void> main);

 private:
  struct Context : boost::asio::io_context {
    Context() : io_context(1) {}
    using io_context::shutdown;
  };

  Context context_;
  Pool pool_{context_};
};

}  // namespace qv_sdk::loop
