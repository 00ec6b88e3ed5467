#include "qv_core/run/thumb_outcomes.hpp"

#include "qv_core/run/registry.hpp"
#include "qv_sdk/support/logger.hpp"

namespace qv_core::run {
namespace {

constexpr qv_sdk::Logger LOG("qv_core.api.services");

}  // namespace

awaitable<void> ThumbOutcomes::record(const thumbs::ThumbRequest& request, const thumbs::Rendered* made) {
  Findings findings;
  if (made != nullptr) {
    findings = {.has_thumb = made->data.has_value(),
                .width = made->width,
                .height = made->height,
                .duration = made->duration,
                .is_sound = made->audio_only};
  }
  const auto note = [project_dir = request.project_dir, plugin_id = request.plugin_id, key = request.key, findings] {
    return with_any_records(project_dir, plugin_id, [&](ProjectRegistry& records) {
      records.thumbs().note(key, findings);
      return true;
    });
  };
  bool is_noted = false;
  try {
    is_noted = co_await pool_.run(note);
  } catch (const storage::DatabaseError&) {
    LOG.because(std::current_exception()).warning("could not record a thumbnail for {}", request.key);
  }
  if (is_noted && (findings.has_measures() || findings.is_sound)) {
    say_something_was_measured(request.project_dir.filename().string());
  }
}

void ThumbOutcomes::say_something_was_measured(const std::string& project_id) {
  const ClockSeconds now = clock_.monotonic();
  const auto [last, is_first] = measured_at_.try_emplace(project_id, now);
  if (is_first || now - last->second >= MEASURED_EVERY) {
    last->second = now;
    events_.publish(ITEMS_MEASURED, {{"project_id", project_id}});
  }
}

}  // namespace qv_core::run
