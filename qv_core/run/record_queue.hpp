#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <vector>

#include "qv_core/run/run_records.hpp"
#include "qv_sdk/loop/condition.hpp"

namespace qv_core::run {

/// The queue between a worker's frames of records and the project's database. While the pool writes some batches, the
/// loop reads the next. Belongs to the loop's thread.
class RecordQueue {
 public:
  /// While so many records wait, `add` waits too. A single batch may be larger.
  static constexpr std::size_t MAX_WAITING = 1000;

  /// `on_applied` is awaited for each batch that was written, in order.
  RecordQueue(RunRecords& project, std::function<awaitable<void>(Applied)> on_applied)
      : project_(project), on_applied_(std::move(on_applied)) {}

  /// Queues a batch, as soon as there is room for it.
  awaitable<void> add(qv_sdk::text::JsonArray records);

  /// Waits until all batches that were added before this call are written. It never returns if `write` fails, so race
  /// it against `write`.
  awaitable<void> until_written();

  /// Writes batches as they come, and never returns. Throws if one can't be written, after `on_applied` was called for
  /// those before it.
  awaitable<void> write();

 private:
  RunRecords& project_;
  std::function<awaitable<void>(Applied)> on_applied_;
  std::vector<qv_sdk::text::JsonArray> waiting_;
  std::size_t waiting_records_ = 0;
  std::uint64_t added_ = 0;  ///< these two count batches
  std::uint64_t written_ = 0;
  loop::Condition changed_;
};

}  // namespace qv_core::run
