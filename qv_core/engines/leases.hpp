#pragma once

#include <filesystem>
#include <functional>
#include <memory>
#include <utility>
#include <vector>

#include "qv_core/platform/environment.hpp"

namespace qv_sdk {
struct Manifest;
}

/// How a worker gets the fresher copies of its plug-in's engines, and how they stay on the disk while it runs:
///
///   const Lease lease = engines.lease(manifest);
///   co_await open_session(command, address, {.env_extra = lease.env(), .on_close = [lease] { lease.release(); }});
namespace qv_core::engines {

/// What names these archives to a process that imports a plug-in's engines: nothing where there are none.
platform::Environment naming(const std::vector<std::filesystem::path>& archives);

/// Copies of a lease are the same lease.
class Lease {
 public:
  explicit Lease(platform::Environment env = {}, std::function<void()> release = {})
      : env_(std::move(env)), release_(std::make_shared<std::function<void()>>(std::move(release))) {}

  /// Names the copies to the worker.
  const platform::Environment& env() const { return env_; }

  /// Only the first call gives anything back, even if it fails.
  void release() const;

 private:
  platform::Environment env_;
  std::shared_ptr<std::function<void()>> release_;
};

class Leases {
 public:
  virtual ~Leases() = default;

  /// For one start of this plug-in's worker.
  virtual Lease lease(const qv_sdk::Manifest& manifest) = 0;
};

/// Hands out none: every worker runs on what its plug-in ships.
extern Leases& NO_ENGINES;  // NOLINT(readability-identifier-naming): it has no state to change

}  // namespace qv_core::engines
