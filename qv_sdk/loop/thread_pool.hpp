#pragma once

#include <boost/asio/io_context.hpp>
#include <future>
#include <memory>
#include <type_traits>

#include "qv_sdk/loop/condition.hpp"
#include "qv_sdk/support/plain_function.hpp"

namespace qv_sdk::loop {

/// Threads for work that blocks, so that the loop never does. They are started as they are needed.
class ThreadPool {
 public:
  static constexpr std::size_t MAX_THREADS = 64;

  explicit ThreadPool(boost::asio::io_context& loop, std::size_t max_threads = MAX_THREADS);
  ThreadPool(const ThreadPool&) = delete;
  ThreadPool& operator=(const ThreadPool&) = delete;
  ~ThreadPool();

  /// Calls `work` on a thread of the pool. Returns or throws what it does.
  ///
  /// `work` must own all that it uses, so it captures by value: a disk that doesn't answer can't be interrupted, so a
  /// cancelled task doesn't wait for its work. If that has begun, it goes on alone; otherwise it never runs.
  template <PlainFunction Work>
  awaitable<std::invoke_result_t<Work>> run(Work work) {
    std::packaged_task<std::invoke_result_t<Work>()> task([work = std::move(work)]() mutable {
      Work own = std::move(work);  // what it holds may be large, and is freed here rather than on the loop
      return own();
    });
    auto result = task.get_future();
    co_await run_task(std::packaged_task<void()>(std::move(task)));
    co_return result.get();
  }

  /// Rejects new work: `run` throws from now on. Blocks until no thread is busy, for at most a second; threads that are
  /// still busy then are left to the end of the process.
  void close();

 private:
  struct Job;
  class Threads;

  awaitable<void> run_task(std::packaged_task<void()> task);

  std::shared_ptr<Threads> threads_;

  /// Every task that awaits work holds a copy. In the end, there must be none.
  std::shared_ptr<const int> users_ = std::make_shared<int>();
  [[no_unique_address]] LoopChecker checker_;
};

}  // namespace qv_sdk::loop
