/*
 * Bundles the parts of the core that runs work with, so that they can be handed on as one
 * argument. The parts held by reference aren't owned here and must outlive the bundle, as the
 * bundle must outlive each `Run`, which keeps only a reference to it.
 */
#pragma once

#include "qv_core/engines/leases.hpp"
#include "qv_core/events.hpp"
#include "qv_core/lifetime.hpp"
#include "qv_core/messaging/methods.hpp"
#include "qv_core/plugins/registry.hpp"
#include "qv_core/projects.hpp"
#include "qv_core/run/file_reservations.hpp"
#include "qv_core/support/loop.hpp"
#include "qv_core/thumbs/covers.hpp"
#include "qv_core/thumbs/queue.hpp"

namespace qv_core {
// A declaration is enough here, because the struct holds only a reference.
class DiskThreads;
}

namespace qv_core::run {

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
