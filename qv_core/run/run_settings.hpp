#pragma once

#include <cstdint>

#include "qv_core/settings/core_sections.hpp"
#include "qv_core/support/loop.hpp"

namespace qv_core::run {

/// The settings of runs that a person may change. A run keeps those that were in force at its start.
struct RunSettings {
  std::int64_t max_runs = settings::DEFAULT_MAX_RUNS;  ///< at once
  RealSeconds silence_timeout{settings::DEFAULT_SILENCE_TIMEOUT};
  std::int64_t journal_limit = settings::DEFAULT_JOURNAL_LIMIT;  ///< lines of the journal that the next run keeps
  qv_sdk::transfer::DownloadSettings transfer{};
  std::int64_t max_downloads = settings::DEFAULT_MAX_DOWNLOADS;  ///< downloads at once, whatever their hosts
};

/// Reads the settings from the core's values in force. The defaults replace values that make no sense: if the core
/// refused to start, the person couldn't correct them.
RunSettings settings_from(const qv_sdk::text::JsonObject& values);

}  // namespace qv_core::run
