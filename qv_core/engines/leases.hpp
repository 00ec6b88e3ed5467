#pragma once

#include <filesystem>
#include <functional>
#include <memory>
#include <string_view>
#include <utility>
#include <vector>

#include "qv_core/platform/environment.hpp"

namespace qv_sdk {
struct Manifest;
}

/// How a worker gets the newer copies of its plug-in's engines, and how they stay on the disk while it runs:
///
///   const Lease lease = engines.lease(manifest, {});
///   co_await open_session(command, address, {.env_extra = lease.env(), .on_close = [lease] { lease.release(); }});
namespace qv_core::engines {

/// Returns the environment variable that names these archives to a process that imports a plug-in's engines. Returns an
/// empty environment if there are none.
platform::Environment engine_paths_environment(const std::vector<std::filesystem::path>& archives);

/// The copies of engines that one worker uses. They stay on the disk until `release` is called: the destructor doesn't
/// do that. Copies of a lease are the same lease.
class Lease {
 public:
  explicit Lease(platform::Environment env = {}, std::function<void()> release = {}, std::filesystem::path newest = {})
      : env_(std::move(env)),
        release_(std::make_shared<std::function<void()>>(std::move(release))),
        newest_(std::move(newest)) {}

  /// Returns the environment variable that names the copies to the worker.
  const platform::Environment& env() const { return env_; }

  /// Returns the archive of the copy that was installed last, or an empty path if there are no copies.
  const std::filesystem::path& newest() const { return newest_; }

  /// Allows the copies to be removed. Only the first call has an effect, even if it throws.
  void release() const;

 private:
  platform::Environment env_;
  std::shared_ptr<std::function<void()>> release_;
  std::filesystem::path newest_;
};

/// Gives workers leases of engines.
class Leases {
 public:
  virtual ~Leases() = default;

  /// Returns the lease for one start of this plug-in's worker. It leaves out the copies whose archives are in
  /// `excluded`, and those that were tried out beside them.
  virtual Lease lease(const qv_sdk::Manifest& manifest, const std::vector<std::filesystem::path>& excluded) = 0;

  /// Takes the copy with this archive out of use, since the plug-in starts only without it. Does nothing if it isn't in
  /// use any more.
  virtual void refuse(const qv_sdk::Manifest& manifest, const std::filesystem::path& archive,
                      std::string_view reason) = 0;
};

/// Gives empty leases: every worker runs on what its plug-in ships.
extern Leases& NO_ENGINES;  // NOLINT(readability-identifier-naming): it has no state to change

}  // namespace qv_core::engines
