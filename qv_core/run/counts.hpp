#pragma once

#include <cstdint>
#include <optional>

#include "qv_core/storage/project_db.hpp"
#include "qv_sdk/text/json.hpp"

namespace qv_core::run {

/// How many of a project's items are in which state. Those that were discarded count in `total` alone.
struct Counts {
  std::int64_t total = 0;
  std::int64_t done = 0;
  std::int64_t failed = 0;
  std::int64_t filtered = 0;
  std::int64_t pending = 0;
  std::int64_t active = 0;
  std::int64_t cancelled = 0;
  std::int64_t failed_outside = 0;  ///< failed items that lie beyond what the project is about

  /// Returns how many items need no more work in this run.
  std::int64_t finished() const { return done + failed + filtered + cancelled; }

  /// Returns how many items there are, without those that a person has discarded.
  std::int64_t without_discarded() const { return finished() + pending + active; }

  /// Returns how many items are in a state, or `std::nullopt` for a state that isn't counted.
  std::optional<std::int64_t> in(storage::ItemState state) const;

  /// Adds to the items in a state, or takes some away if `items` is negative. `std::nullopt` is a state that this build
  /// doesn't know.
  void add(std::optional<storage::ItemState> state, bool outside, std::int64_t items = 1);

  /// Returns the counts of a project that no run works on. What a killed core has left in flight is pending then, since
  /// it waits for the next run.
  Counts active_as_pending() const;

  qv_sdk::text::JsonObject to_dict() const;

  /// Reads what `to_dict` has written. A member that is missing counts as 0.
  static Counts from_dict(const qv_sdk::text::JsonObject& counts);

  bool operator==(const Counts&) const = default;
};

}  // namespace qv_core::run
