#pragma once

#include <cstddef>
#include <cstdint>
#include <deque>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "qv_core/run/status.hpp"
#include "qv_sdk/clock.hpp"
#include "qv_sdk/protocol.hpp"
#include "qv_sdk/support/ordered_map.hpp"

namespace qv_core::run {

inline constexpr qv_sdk::ClockSeconds SPEED_WINDOW{5.0};
inline constexpr qv_sdk::ClockSeconds MIN_SPEED_SPAN{0.5};  ///< two samples a moment apart say nothing
inline constexpr qv_sdk::ClockSeconds STALE_SAMPLE{1.0};

/// Follows how far a run has come, by its worker's frames of progress and by the files that have landed.
class Progress {
 public:
  explicit Progress(qv_sdk::Clock& clock) : clock_(clock) {}

  /// Reads a frame of progress. Each frame has everything, so it replaces all that the last one had. A file that has
  /// ended since then may still be in it, since records overtake it.
  void update(qv_sdk::Message frame);

  /// To be called for each file that has landed, or will not arrive.
  void note_ended(std::string_view key);

  /// To be called for each file that has landed, too.
  void note_landed(std::int64_t size);

  /// Takes a sample of the speed if the last one is old: a download that has stalled brings no frames.
  void refresh_speed();

  /// Fills in the progress in a status, whose counts must be there.
  void describe(RunStatus& status) const;

 private:
  struct Transfer {
    std::int64_t done;
    std::optional<std::int64_t> total;
  };

  std::int64_t total_bytes() const;
  void take_sample();
  std::optional<double> speed() const;
  std::optional<double> fraction(const Counts& counts) const;

  qv_sdk::Clock& clock_;
  qv_sdk::text::JsonArray rows_;
  qv_sdk::text::JsonArray waiting_;
  qv_sdk::OrderedMap<Transfer> in_flight_;
  std::vector<std::size_t> ended_;  ///< since the last frame: the hashes of the files' keys
  bool is_finding_ = false;
  std::int64_t landed_bytes_ = 0;
  std::int64_t landed_files_ = 0;
  std::deque<std::pair<qv_sdk::ClockSeconds, std::int64_t>> samples_;  ///< of `total_bytes`, the oldest first
};

}  // namespace qv_core::run
