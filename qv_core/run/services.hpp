#pragma once

#include "qv_core/engines/leases.hpp"
#include "qv_core/messaging/methods.hpp"
#include "qv_core/projects.hpp"
#include "qv_core/thumbs/covers.hpp"
#include "qv_core/thumbs/queue.hpp"

namespace qv_core::run {

/// What every run uses of the core.
struct RunServices {
  loop::Executor executor;
  CorePaths paths;
  loop::Pool& pool;
  qv_sdk::Clock& clock;
  ProjectRepository& projects;
  messaging::CommonMethods& common_methods;
  engines::Leases& engines;
  thumbs::ThumbQueue& thumbs;
  thumbs::Covers& covers;
};

}  // namespace qv_core::run
