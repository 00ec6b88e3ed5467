/*
 * Turns the core's stored values into the settings for runs, falling back field by field to the
 * defaults that `RunSettings` starts with.
 */
#include "qv_core/run/services.hpp"

#include "qv_sdk/support/logger.hpp"

namespace qv_core::run {
namespace {

constexpr qv_sdk::Logger LOG("qv_core.run.manager");

}  // namespace

RunSettings settings_from(const qv_sdk::text::JsonObject& values) {
  RunSettings adopted;
  adopted.max_runs = to_integer(values[settings::MAX_RUNS]).value_or(adopted.max_runs);
  if (const auto seconds = values[settings::SILENCE_TIMEOUT].number()) {
    adopted.silence_timeout = RealSeconds(*seconds);
  }
  adopted.journal_limit = to_integer(values[settings::JOURNAL_LIMIT]).value_or(adopted.journal_limit);
  adopted.overall = to_integer(values[settings::MAX_DOWNLOADS]).value_or(adopted.overall);
  // Only `std::invalid_argument` is caught: it costs the download settings alone, since `overall`
  // and the rest are already set. Other exceptions reach the caller.
  try {
    adopted.transfer = settings::download_settings_from(values);
  } catch (const std::invalid_argument& error) {
    LOG.warning("the stored numbers of downloads are not used: {}", error.what());
  }
  return adopted;
}

}  // namespace qv_core::run
