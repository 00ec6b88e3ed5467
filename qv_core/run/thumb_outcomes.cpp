#include "qv_core/run/thumb_outcomes.hpp"

#include "qv_core/run/registry.hpp"
#include "qv_sdk/support/logger.hpp"

namespace qv_core::run {
namespace {

constexpr qv_sdk::Logger LOG("qv_core.api.services");

}  // namespace

awaitable<void> ThumbOutcomes::record(const thumbs::ThumbRequest& request, const thumbs::Rendered& made) {
  const auto note = [request, made] {
    return with_any_records(request.project_dir, request.plugin_id, [&](ProjectRegistry& records) {
      records.thumbs().note(request.key, made);
      return true;
    });
  };
  bool is_noted = false;
  try {
    is_noted = co_await pool_.run(note);
  } catch (const storage::DatabaseError&) {
    LOG.because(std::current_exception()).warning("could not record a thumbnail for {}", request.key);
  }
  if (is_noted && (made.has_measures() || made.audio_only)) {
    say_something_was_measured(request.project_dir.filename().string());
  }
}

/// What is measured right after an announcement is announced once its second is over: the last pictures of a run have
/// no later ones that would do that for them.
void ThumbOutcomes::say_something_was_measured(const std::string& project_id) {
  Announcements& announcements = announcements_[project_id];
  if (announcements.is_next_due) {
    return;
  }
  const ClockSeconds now = clock_.monotonic();
  if (!announcements.last || now - *announcements.last >= MEASURED_EVERY) {
    announce(project_id);
  } else {
    announcements.is_next_due = tasks_.start(announce_after(*announcements.last + MEASURED_EVERY - now, project_id));
  }
}

void ThumbOutcomes::announce(const std::string& project_id) {
  announcements_[project_id] = {.last = clock_.monotonic()};
  events_.publish(ITEMS_MEASURED, {{"project_id", project_id}});
}

awaitable<void> ThumbOutcomes::announce_after(ClockSeconds time, std::string project_id) {
  co_await clock_.sleep(time);
  announce(project_id);
}

}  // namespace qv_core::run
