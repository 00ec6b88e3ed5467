#pragma once

#include <boost/asio/io_context.hpp>

#include "qv_sdk/loop/task.hpp"
#include "qv_sdk/loop/thread_pool.hpp"

namespace qv_sdk::loop {

/// An event loop for one thread, with the pool for its blocking work.
class EventLoop {
 public:
  Executor executor() { return context_.get_executor(); }
  ThreadPool& pool() { return pool_; }

  /// Runs the loop on this thread until `main` ends. Throws what `main` throws, or what a plain callback has thrown:
  /// that also ends the loop. To be called once.
  ///
  /// Other tasks don't hold it up: those that still wait are destroyed before this returns. What they use must outlive
  /// this call, so it is owned by code outside the loop.
  void run(awaitable<void> main);

 private:
  struct Context : boost::asio::io_context {
    Context() : io_context(1) {}
    using io_context::shutdown;
  };

  Context context_;
  ThreadPool pool_{context_};
};

}  // namespace qv_sdk::loop
