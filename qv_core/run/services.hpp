#pragma once

#include <cstdint>

#include "qv_core/engines/leases.hpp"
#include "qv_core/events.hpp"
#include "qv_core/lifetime.hpp"
#include "qv_core/messaging/methods.hpp"
#include "qv_core/plugins/registry.hpp"
#include "qv_core/projects.hpp"
#include "qv_core/run/file_reservations.hpp"
#include "qv_core/settings/core_sections.hpp"
#include "qv_core/support/loop.hpp"
#include "qv_core/thumbs/covers.hpp"
#include "qv_core/thumbs/queue.hpp"

namespace qv_core {
class DiskThreads;
}

namespace qv_core::run {

/// The settings of runs that a person may change. A run keeps those that were in force at its start.
struct RunSettings {
  std::int64_t max_runs = settings::DEFAULT_MAX_RUNS;  ///< at once
  RealSeconds silence_timeout{settings::DEFAULT_SILENCE_TIMEOUT};
  std::int64_t journal_limit = settings::DEFAULT_JOURNAL_LIMIT;  ///< lines of the journal that the next run keeps
  qv_sdk::transfer::DownloadSettings transfer{};
  std::int64_t overall = settings::DEFAULT_MAX_DOWNLOADS;  ///< downloads at once, whatever their hosts
};

/// Reads the settings from the core's values in force. The defaults replace values that make no sense: if the core
/// refused to start, the person couldn't correct them.
RunSettings settings_from(const qv_sdk::text::JsonObject& values);

/// What runs and their manager use of the core.
struct RunServices {
  loop::Executor executor;
  CorePaths paths;
  loop::ThreadPool& pool;
  DiskThreads& disks;
  qv_sdk::Clock& clock;
  ProjectRepository& projects;
  FileReservations& reservations;
  messaging::CommonMethods& common_methods;
  engines::Leases& engines;
  thumbs::ThumbQueue& thumbs;
  thumbs::Covers& covers;
  plugins::PluginRegistry& plugins;
  Lifetime& lifetime;
  Broadcaster& events;
};

}  // namespace qv_core::run
