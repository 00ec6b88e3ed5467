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
  bool begun = false;
  bool cancelled = false;
  bool done = false;
  bool left_behind = false;

  /// Waits a turn before it begins. Asio would start the work inside Task's constructor, and the exception of a
  /// coroutine that is cancelled before its first wait would pass its completion handler and end the loop.
  awaitable<void> run(awaitable<void> work) {
    co_await yield();
    begun = true;
    if (!cancelled) {
      co_await std::move(work);
    }
  }

  void end(std::exception_ptr outcome) {
    done = true;
    failure = cancelled && is_cancellation(outcome) ? nullptr : std::move(outcome);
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
  checker_.check_idle(state_->done || state_->left_behind, name_);
  state_->on_end = nullptr;
}

bool Task::done() const { return state_->done; }

std::exception_ptr Task::failure() const { return state_->failure; }

void Task::cancel() {
  checker_.check_thread(name_);
  state_->cancelled = true;
  if (state_->begun && !state_->done) {
    state_->signal.emit(asio::cancellation_type::terminal);
  }
}

void Task::detach() { state_->left_behind = true; }

awaitable<bool> Task::wait(Deadline deadline) const {
  return state_->ended.wait([state = state_] { return state->done; }, deadline);
}

}  // namespace qv_sdk::loop
