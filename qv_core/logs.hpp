#pragma once

#include <cstdint>
#include <filesystem>
#include <string_view>

/// The core's diagnostic log on disk: plain text, which can be searched when a database is locked or broken.
///
///   2026-11-02 14:03:07,123 INFO qv_core.parent [-] the parent's pipe moved off stdin to descriptor 3
///
/// It is bounded by size alone, so a machine that was off for two months still has its evidence.
namespace qv_core::logs {

inline constexpr std::string_view LOG_DIR_NAME = "logs";
inline constexpr std::string_view LOG_FILE_NAME = "core.log";
inline constexpr std::uint64_t MAX_BYTES = 5'242'880;  ///< the file is rotated before a line would make it that long
inline constexpr int BACKUP_COUNT = 5;                 ///< core.log.1 is the newest copy
inline constexpr std::string_view NO_RUN = "-";        ///< stands in the brackets if a line belongs to no run

std::filesystem::path log_path(const std::filesystem::path& install_dir);

/// Sends every line of the process at `level` or above to the installation's log from now on, and with `console` to
/// standard error too. Returns the log's path. Throws std::invalid_argument for an unknown level: a typing error must
/// not leave the core without its diagnostics.
std::filesystem::path configure(const std::filesystem::path& install_dir, std::string_view level = "INFO",
                                bool console = true);

}  // namespace qv_core::logs
