#pragma once

#include <cstdint>

#include "qv_core/settings/core_sections.hpp"
#include "qv_core/support/loop.hpp"

namespace qv_core::run {

/// What a person may change of how projects run. A run keeps what held at its start.
struct RunSettings {
  std::int64_t max_runs = settings::USUAL_MAX_RUNS;  ///< at once
  RealSeconds silence_timeout{settings::USUAL_SILENCE_TIMEOUT};
  std::int64_t journal_limit = settings::USUAL_JOURNAL_LIMIT;  ///< lines of the project's journal that outlast a start
  qv_sdk::transfer::DownloadSettings transfer{};
  std::int64_t overall = settings::USUAL_MAX_DOWNLOADS;  ///< downloads at once, whatever their hosts
};

/// From the core's values in force. What makes no sense there is a warning, and then the usual holds: a person couldn't
/// mend it if the core didn't start.
RunSettings settings_from(const qv_sdk::text::JsonObject& values);

}  // namespace qv_core::run
