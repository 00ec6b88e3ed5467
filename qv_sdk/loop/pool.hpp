#pragma once

#include <boost/asio/io_context.hpp>
#include <future>
#include <memory>
#include <type_traits>

#include "qv_sdk/loop/condition.hpp"
#include "qv_sdk/support/plain_function.hpp"

namespace qv_sdk::loop {

/// Threads for work that blocks, so that the loop never does. They are started as they are needed, and there are
/// enough of them that a few questions to a sleeping network share hold up nothing else.
class Pool {
 public:
  static constexpr std::size_t MOST_THREADS = 64;

  explicit Pool(boost::asio::io_context& loop);
  Pool(const Pool&) = delete;
  Pool& operator=(const Pool&) = delete;
  ~Pool();

  /// Gives what `work` returns or throws.
  ///
  /// `work` must own all that it touches, so it captures by value. A task that is cancelled leaves at once, since a
  /// disk that doesn't answer can't be interrupted: work that has begun then ends by itself, and other work never runs.
  template <PlainFunction Work>
  awaitable<std::invoke_result_t<Work>> run(Work work) {
    std::packaged_task<std::invoke_result_t<Work>()> task([work = std::move(work)]() mutable {
      Work own = std::move(work);  // what it holds may be large, and is freed here rather than on the loop
      return own();
    });
    auto result = task.get_future();
    co_await finish(std::packaged_task<void()>(std::move(task)));
    co_return result.get();
  }

  /// Takes no more work. Threads that are still busy after a moment are left to the end of the process.
  void close();

 private:
  struct Job;
  class Crew;

  awaitable<void> finish(std::packaged_task<void()> task);

  std::shared_ptr<Crew> crew_;
};

}  // namespace qv_sdk::loop
