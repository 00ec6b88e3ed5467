#pragma once

#include <filesystem>
#include <stdexcept>
#include <string_view>

#include "qv_sdk/support/real_time.hpp"

/// Keeps a second core out of an installation. Two would write the same databases, queue and partial files.
namespace qv_core::api {

/// The lock file. It contains the process id of the core that has locked it. It must never be deleted or replaced,
/// otherwise two cores could each lock a file of that name.
inline constexpr std::string_view LOCK_FILE = "core-lock";

/// Another core has the installation. `what()` is a sentence for the person who started this one.
class InstallationInUse : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
};

/// How long `claim_installation` keeps trying while another core has the installation.
struct ClaimTimeouts {
  qv_sdk::RealSeconds for_ending_core{60.0};    ///< its workers may take a while to leave
  qv_sdk::RealSeconds for_listening_core{2.0};  ///< it may have been told to stop at this moment
};

/// Locks the installation until this process exits. Blocks while another core has it, and throws InstallationInUse when
/// that takes too long. If the file system can't lock, this logs a warning and returns.
void claim_installation(const std::filesystem::path& install_dir, const ClaimTimeouts& timeouts = {});

}  // namespace qv_core::api
