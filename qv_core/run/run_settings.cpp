/*
 * Builds a run's settings by starting from the defaults and replacing each one for which the
 * stored values give something usable.
 */
#include "qv_core/run/run_settings.hpp"

#include "qv_sdk/support/logger.hpp"

namespace qv_core::run {
namespace {

constexpr qv_sdk::Logger LOG("qv_core.run.manager");

}  // namespace

RunSettings settings_from(const qv_sdk::text::JsonObject& values) {
  RunSettings run_settings;
  run_settings.max_runs = to_integer(values[settings::MAX_RUNS]).value_or(run_settings.max_runs);
  // A value that isn't a number leaves the default timeout in place.
  if (const auto seconds = values[settings::SILENCE_TIMEOUT].number()) {
    run_settings.silence_timeout = RealSeconds(*seconds);
  }
  run_settings.journal_limit = to_integer(values[settings::JOURNAL_LIMIT]).value_or(run_settings.journal_limit);
  run_settings.max_downloads = to_integer(values[settings::MAX_DOWNLOADS]).value_or(run_settings.max_downloads);
  // The assignment happens only if the whole call succeeds, so rejected numbers leave `transfer`
  // at its defaults, while the fields set above keep what was read.
  try {
    run_settings.transfer = settings::download_settings_from(values);
  } catch (const std::invalid_argument& error) {
    LOG.warning("the stored numbers of downloads are not used: {}", error.what());
  }
  return run_settings;
}

}  // namespace qv_core::run
