#include "qv_sdk/loop/task.hpp"

#include <boost/asio/bind_cancellation_slot.hpp>
#include <boost/asio/co_spawn.hpp>

namespace qv_sdk::loop {

namespace asio = boost::asio;

struct Task::State {
  asio::cancellation_signal signal;
  Condition ended;
  std::function<void()> on_end;
  std::exception_ptr failure;
  bool has_begun = false;
  bool is_cancelled = false;
  bool is_done = false;
  bool is_detached = false;

  /// Waits for the loop's next iteration before it begins. Asio would start the work inside Task's constructor, and the
  /// exception of a coroutine that is cancelled before its first wait would pass its completion handler and end the
  /// loop.
  awaitable<void> run(awaitable<void> work) {
    co_await yield();
    has_begun = true;
    if (!is_cancelled) {
      co_await std::move(work);
    }
  }

  void end(std::exception_ptr outcome) {
    is_done = true;
    failure = is_cancelled && is_cancellation(outcome) ? nullptr : std::move(outcome);
    ended.notify();
    if (const auto callback = std::exchange(on_end, nullptr)) {
      callback();
    }
  }
};

Task::Task(const Executor& executor, std::string name, awaitable<void> work, std::function<void()> on_end)
    : name_(std::move(name)), state_(std::make_shared<State>()) {
  state_->on_end = std::move(on_end);
  auto completion = [state = state_](std::exception_ptr outcome) { state->end(std::move(outcome)); };
  checker_.check_thread(name_);
  asio::co_spawn(executor, state_->run(std::move(work)),
                 asio::bind_cancellation_slot(state_->signal.slot(), std::move(completion)));
}

Task::~Task() {
  checker_.check_idle(state_->is_done || state_->is_detached, name_);
  state_->on_end = nullptr;
}

bool Task::done() const { return state_->is_done; }

std::exception_ptr Task::failure() const { return state_->failure; }

void Task::cancel() {
  checker_.check_thread(name_);
  state_->is_cancelled = true;
  if (state_->has_begun && !state_->is_done) {
    state_->signal.emit(asio::cancellation_type::terminal);
  }
}

void Task::detach() { state_->is_detached = true; }

awaitable<bool> Task::wait(Deadline deadline) const {
  return state_->ended.wait([state = state_] { return state->is_done; }, deadline);
}

}  // namespace qv_sdk::loop
