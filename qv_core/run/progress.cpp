#include "qv_core/run/progress.hpp"

#include <algorithm>

#include "qv_core/sources.hpp"

namespace qv_core::run {

using namespace qv_sdk::text;

namespace {

std::size_t hash_of(std::string_view key) { return std::hash<std::string_view>()(key); }

}  // namespace

void Progress::update(qv_sdk::Message frame) {
  rows_.clear();
  for (JsonObject& row : objects_in(frame.move_out("rows"))) {
    row.set("source", "plugin");  // whatever the row says: it mustn't pass for one of the core's
    rows_.emplace_back(hide_logins(row));
  }
  waiting_ = array_of(objects_in(frame.move_out("waiting")));

  in_flight_.clear();
  std::ranges::sort(ended_);
  for (const JsonObject& transfer : objects_in(frame.move_out("transfers"))) {
    if (is_true(transfer["key"]) && !std::ranges::binary_search(ended_, hash_of(to_text(transfer["key"])))) {
      in_flight_.set(
          to_text(transfer["key"]),
          {std::max<std::int64_t>(to_integer(transfer["downloaded"]).value_or(0), 0), to_integer(transfer["total"])});
    }
  }
  ended_.clear();
  is_finding_ = is_true(frame["finding"]);
  take_sample();
}

void Progress::note_ended(std::string_view key) {
  in_flight_.erase(key);
  ended_.push_back(hash_of(key));
}

void Progress::note_landed(std::int64_t size) {
  landed_bytes_ += size;
  ++landed_files_;
}

void Progress::refresh_speed() {
  if (!samples_.empty() && clock_.monotonic() - samples_.back().first > STALE_SAMPLE) {
    take_sample();
  }
}

void Progress::describe(RunStatus& status) const {
  status.plugin_rows = rows_;
  status.waiting = waiting_;
  status.progress = fraction(status.counts.value_or(Counts()));
  status.bytes_done = total_bytes();
  status.landed = landed_files_;
  status.finding = is_finding_;
  status.speed = speed();
  status.in_flight = array_of(in_flight_, [](const auto& transfer) {
    return JsonObject{{"key", transfer.first}, {"done", transfer.second.done}, {"total", transfer.second.total}};
  });
}

std::int64_t Progress::total_bytes() const {
  std::int64_t bytes = landed_bytes_;
  for (const auto& [key, transfer] : in_flight_) {
    bytes += transfer.done;
  }
  return bytes;
}

void Progress::take_sample() {
  const qv_sdk::ClockSeconds now = clock_.monotonic();
  samples_.emplace_back(now, total_bytes());
  while (now - samples_.front().first > SPEED_WINDOW) {
    samples_.pop_front();
  }
}

/// Measured over a window, and not since the start, or a stall would go on looking like movement.
std::optional<double> Progress::speed() const {
  if (samples_.empty()) {
    return std::nullopt;
  }
  const auto& [first, before] = samples_.front();
  const auto& [last, now] = samples_.back();
  if (last - first < MIN_SPEED_SPAN) {
    return std::nullopt;
  }
  return std::max(0.0, static_cast<double>(now - before) / (last - first).count());
}

/// Counted in files, since nobody knows all the bytes before the last header has come. Those in flight count for what
/// they have, or for half if their size isn't known: otherwise a run of two such files would show nothing until one has
/// landed.
std::optional<double> Progress::fraction(const Counts& counts) const {
  const std::int64_t files = counts.without_discarded();
  if (files == 0) {
    return std::nullopt;
  }
  auto finished = static_cast<double>(counts.finished());
  for (const auto& [key, transfer] : in_flight_) {
    const double total = static_cast<double>(transfer.total.value_or(0));
    finished += total == 0 ? 0.5 : std::min(1.0, static_cast<double>(transfer.done) / total);
  }
  return std::min(1.0, finished / static_cast<double>(files));
}

}  // namespace qv_core::run
