/*
 * Tallies items by state and converts the tally to and from JSON. `add` changes `total` together
 * with the field of the state, and `in` reads that field back. Moving an item with `add(ACTIVE,
 * outside, -1)` and `add(DONE, outside, 1)` therefore leaves `total` as it was.
 */
#include "qv_core/run/counts.hpp"

#include <utility>

namespace qv_core::run {

std::optional<std::int64_t> Counts::in(storage::ItemState state) const {
  switch (state) {
    using enum storage::ItemState;
    case PENDING:
      return pending;
    case ACTIVE:
      return active;
    case DONE:
      return done;
    case FAILED:
      return failed;
    case FILTERED:
      return filtered;
    case CANCELLED:
      return cancelled;
    case DISCARDED:
      break;
  }
  return std::nullopt;
}

void Counts::add(std::optional<storage::ItemState> state, bool outside, std::int64_t items) {
  total += items;
  // An unknown state counts in `total` alone, so `without_discarded()` leaves it out as well.
  if (!state) {
    return;
  }
  switch (*state) {
    using enum storage::ItemState;
    case PENDING:
      pending += items;
      break;
    case ACTIVE:
      active += items;
      break;
    case DONE:
      done += items;
      break;
    case FAILED:
      failed += items;
      // These items are also in `failed`, so sums must not add both. Taking an item away needs the
      // same `outside` as adding it.
      failed_outside += outside ? items : 0;
      break;
    case FILTERED:
      filtered += items;
      break;
    case CANCELLED:
      cancelled += items;
      break;
    case DISCARDED:
      break;
  }
}

Counts Counts::active_as_pending() const {
  Counts counts = *this;
  // With 5 pending and 3 active, the copy has 8 and 0, and the same `total`.
  counts.pending += std::exchange(counts.active, 0);
  return counts;
}

qv_sdk::text::JsonObject Counts::to_dict() const {
  return {{"total", total},     {"done", done},     {"failed", failed},       {"filtered", filtered},
          {"pending", pending}, {"active", active}, {"cancelled", cancelled}, {"failed_outside", failed_outside}};
}

Counts Counts::from_dict(const qv_sdk::text::JsonObject& counts) {
  const auto number = [&](std::string_view name) { return to_integer(counts[name]).value_or(0); };
  return {.total = number("total"),
          .done = number("done"),
          .failed = number("failed"),
          .filtered = number("filtered"),
          .pending = number("pending"),
          .active = number("active"),
          .cancelled = number("cancelled"),
          .failed_outside = number("failed_outside")};
}

}  // namespace qv_core::run
