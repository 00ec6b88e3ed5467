/*
 * Counts changes and lets a single task write until the count on the disk has caught up.
 * `note_change` starts that task if none runs, and `until_written` waits for the count of its own
 * moment. The first failure is kept for all later waiters.
 */
#include "qv_core/support/write_behind.hpp"

#include <stdexcept>
#include <utility>

#include "qv_sdk/loop/background.hpp"

namespace qv_core {

void WriteBehind::note_change() {
  ++changes_;
  if (!std::exchange(is_writing_, true)) {
    if (!tasks_.start(write_all())) {
      failure_ = std::make_exception_ptr(std::logic_error("a change came too late to be written"));
    }
  }
}

awaitable<void> WriteBehind::write_all() {
  try {
    while (written_ < changes_) {
      // Taken before the write: if a fourth change comes while three are being written, `written_`
      // becomes 3 and the loop goes round again.
      const std::uint64_t included = changes_;
      co_await write_();
      written_ = included;
      progress_.notify();
    }
    // Nothing suspends between the last test and this line, so no change on the loop can slip in.
    is_writing_ = false;
  } catch (...) {  // `is_writing_` stays true, so that no other write begins
    failure_ = std::current_exception();
    progress_.notify();
    throw;
  }
}

awaitable<void> WriteBehind::until_written() {
  const std::uint64_t target = changes_;
  co_await progress_.wait([&] { return written_ >= target || failure_; });
  if (failure_) {
    std::rethrow_exception(failure_);
  }
}

awaitable<void> WriteBehind::close() {
  co_await tasks_.wait(loop::after(loop::CEILING));  // a disk may be gone, and the process must end
  co_await loop::stop_background(tasks_);
  if (failure_) {
    std::rethrow_exception(failure_);
  }
}

}  // namespace qv_core
