#include "qv_core/run/thumb_outcomes.hpp"

#include <algorithm>

#include "qv_core/run/registry.hpp"
#include "qv_sdk/support/logger.hpp"

namespace qv_core::run {
namespace {

constexpr qv_sdk::Logger LOG("qv_core.api.services");

}  // namespace

awaitable<void> ThumbOutcomes::record(thumbs::ThumbRequest request, thumbs::Findings found) {
  Records& records = records_[{request.project_dir, request.plugin_id}];
  const std::shared_ptr<Batch> batch = records.next;
  batch->outcomes.push_back({request.key, found});
  co_await records.changed.wait([&] { return batch->is_written || !records.is_writing; });
  if (batch->is_written) {
    co_return;
  }
  records.next = std::make_shared<Batch>();
  records.is_writing = true;
  co_await write(request.project_dir, request.plugin_id, batch);
  batch->is_written = true;
  records.is_writing = false;
  records.changed.notify();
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
  bool is_noted = false;
  try {
    is_noted = co_await pool_.run(note);
  } catch (const std::exception&) {
    loop::rethrow_cancellation();
    LOG.because(std::current_exception())
        .warning("could not record {} thumbnails of project {}", batch->outcomes.size(), project_id);
  }
  const auto tells_something = [](const ThumbRecords::Outcome& outcome) {
    return outcome.found.has_measures() || outcome.found.audio_only;
  };
  if (is_noted && std::ranges::any_of(batch->outcomes, tells_something)) {
    publish_soon(project_id);
  }
}

/// Announces at once, or once `MEASURED_EVERY` has passed since the last announcement. The last pictures of a run have
/// no later ones that would announce them too.
void ThumbOutcomes::publish_soon(const std::string& project_id) {
  PublishState& announcements = publish_states_[project_id];
  if (announcements.is_next_due) {
    return;
  }
  const ClockSeconds now = clock_.monotonic();
  if (!announcements.last || now - *announcements.last >= MEASURED_EVERY) {
    publish(project_id);
  } else {
    announcements.is_next_due = tasks_.start(publish_after(*announcements.last + MEASURED_EVERY - now, project_id));
  }
}

void ThumbOutcomes::publish(const std::string& project_id) {
  publish_states_[project_id] = {.last = clock_.monotonic()};
  events_.publish(ITEMS_MEASURED, {{"project_id", project_id}});
}

awaitable<void> ThumbOutcomes::publish_after(ClockSeconds time, std::string project_id) {
  co_await clock_.sleep(time);
  publish(project_id);
}

}  // namespace qv_core::run
