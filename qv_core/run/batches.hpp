#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <vector>

#include "qv_core/run/open_records.hpp"
#include "qv_sdk/loop/condition.hpp"

namespace qv_core::run {

/// The batches of records that a worker has sent, on their way into the project. While the pool writes some, the loop
/// reads the next.
class Batches {
 public:
  /// Records that may wait. One batch is taken however large it is.
  static constexpr std::size_t MOST_WAITING = 1000;

  /// `on_applied` hears of each batch, in order.
  Batches(OpenRecords& project, std::function<void(Applied)> on_applied)
      : project_(project), on_applied_(std::move(on_applied)) {}

  /// Waits while there are too many.
  awaitable<void> add(qv_sdk::text::JsonArray records);

  /// Those that were added before.
  awaitable<void> until_written();

  /// Writes them, and ends only if that fails.
  awaitable<void> write();

 private:
  OpenRecords& project_;
  std::function<void(Applied)> on_applied_;
  std::vector<qv_sdk::text::JsonArray> waiting_;
  std::size_t waiting_records_ = 0;
  std::uint64_t added_ = 0;  ///< these two count batches
  std::uint64_t written_ = 0;
  loop::Condition changed_;
};

}  // namespace qv_core::run
