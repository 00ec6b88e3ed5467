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

void ThumbOutcomes::say_something_was_measured(const std::string& project_id) {
  const ClockSeconds now = clock_.monotonic();
  const auto [last, is_first] = measured_at_.try_emplace(project_id, now);
  if (is_first || now - last->second >= MEASURED_EVERY) {
    last->second = now;
    events_.publish(ITEMS_MEASURED, {{"project_id", project_id}});
  }
}

}  // namespace qv_core::run
