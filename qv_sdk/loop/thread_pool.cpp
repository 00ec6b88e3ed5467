/*
 * Runs blocking jobs on threads and reports their end to the loop. `run_task` queues a weak
 * reference to a job that its coroutine owns; a thread takes it, runs it unlocked and posts the
 * completion to the loop, which wakes the coroutine. One mutex guards the queue, the counts and
 * the loop pointer, whose null value means that the pool is closed.
 */
#include "qv_sdk/loop/thread_pool.hpp"

#include <boost/asio/post.hpp>
#include <condition_variable>
#include <deque>
#include <mutex>
#include <thread>
#include <vector>

#include "qv_sdk/platform/process.hpp"
#include "qv_sdk/support/logger.hpp"

namespace qv_sdk::loop {
namespace {

constexpr Logger LOG("qv_sdk.loop.thread_pool");

constexpr std::chrono::seconds CLOSE_TIMEOUT(1);

}  // namespace

struct ThreadPool::Job {
  std::packaged_task<void()> task;
  bool done = false;  ///< like `finished`, used on the loop's thread only
  Condition finished{};
};

/// The threads and their queue. Owned by the pool and by each thread, so it may outlive the loop.
class ThreadPool::Threads : public std::enable_shared_from_this<Threads> {
 public:
  Threads(boost::asio::io_context& loop, std::size_t max_threads) : loop_(&loop), max_threads_(max_threads) {}

  /// Queues a job. It never runs if its owner releases it before its turn.
  void add(std::weak_ptr<Job> job) {
    {
      const std::lock_guard lock(mutex_);
      if (loop_ == nullptr) {
        throw std::logic_error("the pool is closed");
      }
      // Starts a thread when those present are all spoken for. With 2 threads, 1 busy and 1 job
      // queued, 1 + 1 >= 2 adds a third; with none busy, 1 >= 2 is false and an idle thread takes
      // the new job.
      if (busy_ + queue_.size() >= threads_.size() && threads_.size() < max_threads_) {
        threads_.emplace_back(&Threads::work, shared_from_this());
      }
      queue_.push_back(std::move(job));
    }
    has_work_.notify_one();  // a thread that is woken with the lock held waits for it at once
  }

  void close() {
    std::unique_lock lock(mutex_);
    // Makes a second call return at once, as when the destructor follows an explicit `close`.
    if (std::exchange(loop_, nullptr) == nullptr) {
      return;
    }
    has_work_.notify_all();
    is_idle_.wait_for(lock, CLOSE_TIMEOUT, [this] { return busy_ == 0; });
    const std::size_t busy = busy_;
    lock.unlock();
    if (busy > 0) {
      LOG.warning("{} of the pool's threads did not finish; left behind", busy);
    }
    // If one thread is busy, all are detached, since joining that one could block without limit.
    // Each holds a shared pointer to this object, so the mutex and queue outlast the pool.
    for (std::thread& thread : threads_) {
      busy > 0 ? thread.detach() : thread.join();
    }
  }

 private:
  void work() {
    platform::name_this_thread("qv-pool");
    std::unique_lock lock(mutex_);
    while (true) {
      has_work_.wait(lock, [this] { return loop_ == nullptr || !queue_.empty(); });
      // Tested before the queue, so jobs still queued at closing don't run.
      if (loop_ == nullptr) {
        return;
      }
      // Null if the awaiting coroutine was destroyed, and the job with it. Otherwise this pointer
      // keeps the job alive while it runs.
      std::shared_ptr<Job> job = queue_.front().lock();
      queue_.pop_front();
      if (!job) {
        continue;
      }
      ++busy_;
      lock.unlock();
      // Moves the task into a temporary, so its callable is destroyed on this thread and before
      // the lock is taken again. What the work throws goes into its future, not out of this call.
      std::exchange(job->task, {})();
      lock.lock();
      --busy_;
      // The pool was closed during the work, so the loop may be gone and nothing may be posted to
      // it.
      if (loop_ == nullptr) {
        is_idle_.notify_all();
        return;
      }
      // Posted with the lock held, so `close` can't return, and the loop can't be torn down after
      // it, between the test above and this use. `done` is set on the loop's thread and needs no
      // lock.
      boost::asio::post(*loop_, [job = std::move(job)] {
        job->done = true;
        job->finished.notify();
      });
    }
  }

  std::mutex mutex_;
  boost::asio::io_context* loop_;  ///< null once closed
  const std::size_t max_threads_;
  std::deque<std::weak_ptr<Job>> queue_;
  std::vector<std::thread> threads_;
  std::size_t busy_ = 0;
  std::condition_variable has_work_;
  std::condition_variable is_idle_;
};

ThreadPool::ThreadPool(boost::asio::io_context& loop, std::size_t max_threads)
    : threads_(std::make_shared<Threads>(loop, max_threads)) {}

ThreadPool::~ThreadPool() {
  // A count above 1 means that some `run_task` coroutine still holds its copy.
  checker_.check_idle(users_.use_count() == 1, "the pool");
  close();
}

void ThreadPool::close() { threads_->close(); }

awaitable<void> ThreadPool::run_task(std::packaged_task<void()> task) {
  checker_.check_thread("the pool");
  const std::shared_ptr<const int> user = users_;
  // This coroutine holds the lasting reference. If it is cancelled while the job is queued, the
  // job dies with it and the thread skips the entry.
  const auto job = std::make_shared<Job>();
  job->task = std::move(task);
  threads_->add(job);
  co_await job->finished.wait([&] { return job->done; });
}

}  // namespace qv_sdk::loop
