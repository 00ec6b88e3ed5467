#include "qv_core/api/installation.hpp"

#include <fmt/core.h>

#include <optional>
#include <string>
#include <thread>
#include <utility>

#include "qv_core/mcp/listen.hpp"
#include "qv_core/platform/process_lock.hpp"
#include "qv_sdk/support/logger.hpp"

namespace qv_core::api {
namespace {

namespace fs = std::filesystem;
using qv_sdk::RealSeconds;

constexpr qv_sdk::Logger LOG("qv_core.api.installation");

constexpr std::chrono::milliseconds RETRY_INTERVAL{50};

/// The port on which a process listens for this installation, or `std::nullopt` if it doesn't.
std::optional<std::int64_t> port_of(std::optional<std::int64_t> process, const fs::path& install_dir) {
  try {
    const mcp::listen::Listening listening = mcp::listen::read(install_dir);
    return listening.pid == process ? std::optional(listening.port) : std::nullopt;
  } catch (const mcp::listen::NotListening&) {
    return std::nullopt;
  }
}

void wait_for(platform::ProcessLock& lock, const fs::path& install_dir, const ClaimTimeouts& timeouts) {
  const RealSeconds start = qv_sdk::real_monotonic();
  RealSeconds last_silent = start;  // when the holder was last seen not to listen
  bool is_logged = false;
  while (!lock.try_lock()) {
    const auto holder = lock.holder();
    const auto port = port_of(holder, install_dir);
    const RealSeconds now = qv_sdk::real_monotonic();
    if (!port) {
      last_silent = now;
      if (!std::exchange(is_logged, true)) {
        LOG.info("waiting for the last core of this installation to end");
      }
    } else if (now - last_silent >= timeouts.for_listening_core) {
      throw InstallationInUse(
          fmt::format("the core of {} already runs, on http://localhost:{}", install_dir.string(), *port));
    }
    if (now - start >= timeouts.for_ending_core) {
      throw InstallationInUse(fmt::format("the last core of {} has not ended yet: it is process {}",
                                          install_dir.string(), holder ? std::to_string(*holder) : "unknown"));
    }
    std::this_thread::sleep_for(RETRY_INTERVAL);
  }
}

}  // namespace

void claim_installation(const fs::path& install_dir, const ClaimTimeouts& timeouts) {
  // Destroyed as the process exits, after all that may still write. The system itself would release the lock only once
  // every thread has ended, and one may wait for a share whose server is away.
  static std::optional<platform::ProcessLock> lock;
  try {
    wait_for(lock.emplace(install_dir / LOCK_FILE), install_dir, timeouts);
  } catch (const fs::filesystem_error&) {
    LOG.because(std::current_exception()).warning("nothing keeps a second core out of this installation");
  }
}

}  // namespace qv_core::api
