/*
 * Gathers thumbnail outcomes into batches, with one open batch for each project folder and
 * plug-in, and lets one of the waiting tasks write a whole batch on the thread pool. `record` adds
 * to the open batch and waits, `write` stores it, and `publish_soon` decides whether the event
 * goes out now or on a timer. Nothing here takes a lock: the pool only reads a batch that is
 * already closed to new outcomes.
 */
#include "qv_core/run/thumb_outcomes.hpp"

#include <algorithm>

#include "qv_core/run/registry.hpp"
#include "qv_sdk/support/logger.hpp"

namespace qv_core::run {
namespace {

constexpr qv_sdk::Logger LOG("qv_core.api.services");

}  // namespace

awaitable<void> ThumbOutcomes::record(thumbs::ThumbRequest request, thumbs::MediaProperties found) {
  PendingOutcomes& pending = pending_[{request.project_dir, request.plugin_id}];
  const std::shared_ptr<Batch> batch = pending.next;
  batch->outcomes.push_back({request.key, found});
  // Several tasks may wait for the same batch. The first to go on while nobody writes becomes its
  // writer, and the others find `is_written` set and leave.
  co_await pending.changed.wait([&] { return batch->is_written || !pending.is_writing; });
  if (batch->is_written) {
    co_return;
  }
  // The swap has to come before the write, since `record` may append to `next` while the pool
  // reads `batch->outcomes`.
  pending.next = std::make_shared<Batch>();
  pending.is_writing = true;
  co_await write(request.project_dir, request.plugin_id, batch);
  // Also reached after `write` has logged a failure, so the waiting tasks return instead of trying
  // the batch again.
  batch->is_written = true;
  pending.is_writing = false;
  pending.changed.notify();
}

awaitable<void> ThumbOutcomes::write(const std::filesystem::path& project_dir, const std::string& plugin_id,
                                     std::shared_ptr<const Batch> batch) {
  const auto note = [=] {
    return with_existing_records(project_dir, plugin_id, [&](ProjectRegistry& records) {
      records.thumbs().note(batch->outcomes);
      return true;
    });
  };
  const std::string project_id = project_dir.filename().string();
  bool is_written = false;
  try {
    is_written = co_await pool_.run(note);
  } catch (const std::exception&) {
    loop::rethrow_cancellation();
    LOG.because(std::current_exception())
        .warning("could not record {} thumbnails of project {}", batch->outcomes.size(), project_id);
  }
  const auto adds_details = [](const ThumbRecords::Outcome& outcome) {
    return outcome.found.has_measures() || outcome.found.audio_only;
  };
  if (is_written && std::ranges::any_of(batch->outcomes, adds_details)) {
    publish_soon(project_id);
  }
}

/// Publishes the event at once, or once `MEASURED_EVERY` has passed since the last one. It can't be left to later
/// pictures: the last ones of a run have none after them.
void ThumbOutcomes::publish_soon(const std::string& project_id) {
  PublishState& publish_state = publish_states_[project_id];
  if (publish_state.is_scheduled) {
    return;
  }
  const ClockSeconds now = clock_.monotonic();
  if (!publish_state.last || now - *publish_state.last >= MEASURED_EVERY) {
    publish(project_id);
  } else {
    // With the last event at 10.0 s and the clock at 10.4 s, the timer sleeps for 0.6 s.
    publish_state.is_scheduled = tasks_.start(publish_after(*publish_state.last + MEASURED_EVERY - now, project_id));
  }
}

void ThumbOutcomes::publish(const std::string& project_id) {
  // Replaces the whole state, which also clears `is_scheduled`, so a later call can set a timer
  // again.
  publish_states_[project_id] = {.last = clock_.monotonic()};
  events_.publish(ITEMS_MEASURED, {{"project_id", project_id}});
}

awaitable<void> ThumbOutcomes::publish_after(ClockSeconds time, std::string project_id) {
  co_await clock_.sleep(time);
  publish(project_id);
}

}  // namespace qv_core::run
