/*
 * Hands batches from `add` to the endless loop in `write`, with one condition that wakes both of
 * them and whoever waits in `until_written`.
 */
#include "qv_core/run/record_queue.hpp"

#include <exception>

namespace qv_core::run {

awaitable<void> RecordQueue::add(qv_sdk::text::JsonArray records) {
  // Looks only at what waits already: with 999 records there, a batch of 500 still goes in and
  // makes 1499.
  co_await changed_.wait([this] { return waiting_records_ < MAX_WAITING; });
  waiting_records_ += records.size();
  waiting_.push_back(std::move(records));
  ++added_;
  changed_.notify();
}

awaitable<void> RecordQueue::until_written() {
  // The count is copied once, so batches added during the wait don't prolong it.
  co_await changed_.wait([this, added = added_] { return written_ >= added; });
}

awaitable<void> RecordQueue::write() {
  while (true) {
    co_await changed_.wait([this] { return !waiting_.empty(); });
    waiting_records_ = 0;
    changed_.notify();
    const std::size_t batches = waiting_.size();
    ApplyResult written = co_await project_.apply(std::exchange(waiting_, {}));
    for (Applied& applied : written.frames) {
      co_await on_applied_(std::move(applied));
    }
    if (written.failure) {
      std::rethrow_exception(written.failure);
    }
    // Comes after the callbacks, so `until_written` returns only once `on_applied_` has had these
    // batches.
    written_ += batches;
    changed_.notify();
  }
}

}  // namespace qv_core::run
