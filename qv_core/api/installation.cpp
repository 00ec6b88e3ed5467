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

constexpr std::chrono::milliseconds TRY_EVERY{50};

/// The port on which a process listens for this installation, or `std::nullopt` if it doesn't.
std::optional<std::int64_t> port_of(std::optional<std::int64_t> process, const fs::path& install_dir) {
  try {
    const mcp::listen::Listening said = mcp::listen::read(install_dir);
    return said.pid == process ? std::optional(said.port) : std::nullopt;
  } catch (const mcp::listen::NotListening&) {
    return std::nullopt;
  }
}

void wait_for(platform::ProcessLock& lock, const fs::path& install_dir, const ClaimTimeouts& patience) {
  const RealSeconds start = qv_sdk::real_monotonic();
  RealSeconds last_silent = start;  // when the holder was last seen not to listen
  bool is_said = false;
  while (!lock.try_lock()) {
    const auto holder = lock.holder();
    const auto port = port_of(holder, install_dir);
    const RealSeconds now = qv_sdk::real_monotonic();
    if (!port) {
      last_silent = now;
      if (!std::exchange(is_said, true)) {
        LOG.info("waiting for the last core of this installation to end");
      }
    } else if (now - last_silent >= patience.with_one_that_listens) {
      throw InstallationInUse(
          fmt::format("the core of {} already runs, on http://localhost:{}", install_dir.string(), *port));
    }
    if (now - start >= patience.with_one_that_ends) {
      throw InstallationInUse(fmt::format("the last core of {} has not ended yet: it is process {}",
                                          install_dir.string(), holder ? std::to_string(*holder) : "unknown"));
    }
    std::this_thread::sleep_for(TRY_EVERY);
  }
}

}  // namespace

void claim_installation(const fs::path& install_dir, const ClaimTimeouts& patience) {
  // Destroyed as the process exits, after all that may still write. The system itself would release the lock only once
  // every thread has ended, and one may wait for a share whose server is away.
  static std::optional<platform::ProcessLock> lock;
  try {
    wait_for(lock.emplace(install_dir / LOCK_FILE), install_dir, patience);
  } catch (const fs::filesystem_error&) {
    LOG.because(std::current_exception()).warning("nothing keeps a second core out of this installation");
  }
}

}  // namespace qv_core::api
