/*
 * Starts work apart from its caller, who can wait for its end but not stop it. The work's
 * completion and the wait share one object, which holds a failure until the wait rethrows it or
 * both are gone.
 */
#include "qv_core/loop/shield.hpp"

#include <boost/asio/as_tuple.hpp>
#include <boost/asio/bind_cancellation_slot.hpp>
#include <boost/asio/co_spawn.hpp>
#include <boost/asio/steady_timer.hpp>
#include <boost/asio/use_awaitable.hpp>

#include "qv_sdk/logger.hpp"

namespace qv_core::loop {
namespace {

namespace asio = boost::asio;

constexpr qv_sdk::Logger LOG("qv_core.loop.shield");

class Ending {
 public:
  explicit Ending(const Executor& executor) : unfinished_(executor, NEVER) {}
  Ending(const Ending&) = delete;
  Ending& operator=(const Ending&) = delete;
  ~Ending() {
    if (failure_) {
      LOG.because(failure_).error("an ending failed after its caller had gone");
    }
  }

  void finish(std::exception_ptr failure) {
    // The flag is for a wait that begins later: cancelling the timer wakes only one that is
    // already under way.
    is_finished_ = true;
    failure_ = std::move(failure);
    unfinished_.cancel();
  }

  static awaitable<void> wait(std::shared_ptr<Ending> ending) {
    if (!ending->is_finished_) {
      // No signal stands behind this slot, so the task's cancelling can't end the wait; only
      // `finish` does.
      const asio::cancellation_slot deaf;
      co_await ending->unfinished_.async_wait(asio::bind_cancellation_slot(deaf, asio::as_tuple(asio::use_awaitable)));
    }
    if (ending->failure_) {
      // Emptied, so that the destructor doesn't log it as well.
      std::rethrow_exception(std::exchange(ending->failure_, nullptr));
    }
  }

 private:
  asio::steady_timer unfinished_;
  bool is_finished_ = false;
  std::exception_ptr failure_;
};

}  // namespace

awaitable<void> shield(const Executor& executor, awaitable<void> work) {
  auto ending = std::make_shared<Ending>(executor);
  asio::co_spawn(executor, std::move(work), std::bind_front(&Ending::finish, ending));
  return Ending::wait(std::move(ending));
}

}  // namespace qv_core::loop
