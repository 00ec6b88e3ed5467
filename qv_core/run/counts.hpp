#pragma once

#include <cstdint>
#include <optional>

#include "qv_core/storage/project_db.hpp"
#include "qv_sdk/text/json.hpp"

namespace qv_core::run {

/// How many of a project's items are in which state. What is discarded counts in `total` alone.
struct Counts {
  std::int64_t total = 0;
  std::int64_t done = 0;
  std::int64_t failed = 0;
  std::int64_t filtered = 0;
  std::int64_t pending = 0;
  std::int64_t active = 0;
  std::int64_t cancelled = 0;
  std::int64_t failed_outside = 0;  ///< those of the failed that lie beyond what the project is about

  /// Those to which nothing more will happen.
  std::int64_t finished() const { return done + failed + filtered + cancelled; }

  /// How many are in a state, or nothing for one that isn't counted.
  std::optional<std::int64_t> in(storage::ItemState state) const;

  /// Counts so many more items in a state, which is nothing for one that this build doesn't know.
  void add(std::optional<storage::ItemState> state, bool outside, std::int64_t items = 1);

  /// The same for a project that no run works on: what a killed core has left in flight waits for the next run.
  Counts at_rest() const;

  qv_sdk::text::JsonObject to_dict() const;

  /// Reads what `to_dict` has written. A member that is missing counts as 0.
  static Counts from_dict(const qv_sdk::text::JsonObject& counts);

  bool operator==(const Counts&) const = default;
};

}  // namespace qv_core::run
