#include "qv_sdk/loop/task_group.hpp"

#include "qv_sdk/support/logger.hpp"

namespace qv_sdk::loop {
namespace {

constexpr Logger LOG("qv_sdk.loop.task_group");

/// How some work has ended. Whoever waits for that owns it.
struct End {
  bool has_come = false;
  std::exception_ptr failure{};
  Condition coming{};
};

/// Fails only when nobody waits any more.
awaitable<void> tell_end(std::weak_ptr<End> waited_for, awaitable<void> work) {
  std::exception_ptr failure;
  try {
    co_await std::move(work);
  } catch (...) {
    failure = std::current_exception();
  }
  if (const auto end = waited_for.lock()) {
    end->has_come = true;
    end->failure = failure;
    end->coming.notify();
  } else if (failure) {
    std::rethrow_exception(failure);
  }
}

}  // namespace

bool TaskGroup::start(awaitable<void> work) {
  if (is_closed_) {
    LOG.debug("{} is closed, and has refused a task", name_);
    return false;
  }
  const auto place = tasks_.emplace(tasks_.end());
  place->emplace(executor_, name_, std::move(work), [this, place] {
    if (const std::exception_ptr failure = (*place)->failure()) {
      LOG.because(failure).error("a task of {} failed", name_);
    }
    tasks_.erase(place);
    if (done()) {
      emptied_.notify();
    }
  });
  return true;
}

awaitable<void> TaskGroup::see_through(awaitable<void> work) {
  const auto end = std::make_shared<End>();
  if (!start(tell_end(end, std::move(work)))) {
    throw boost::system::system_error(boost::asio::error::operation_aborted);
  }
  co_await end->coming.wait([&] { return end->has_come; });
  if (end->failure) {
    std::rethrow_exception(end->failure);
  }
}

void TaskGroup::cancel() {
  for (std::optional<Task>& task : tasks_) {
    task->cancel();
  }
}

awaitable<bool> TaskGroup::wait(Deadline deadline) {
  return emptied_.wait([this] { return done(); }, deadline);
}

}  // namespace qv_sdk::loop
