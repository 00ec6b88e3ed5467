#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

#include "qv_sdk/manifest/schema.hpp"
#include "qv_sdk/transfer/settings.hpp"

/// The core's own settings. There is one only where people need different values, and where the program obeys it.
namespace qv_core::settings {

// The keys that the core reads by name.
inline constexpr const char* LANGUAGE = "language";
inline constexpr const char* DOWNLOADS_DIR = "downloads_dir";
inline constexpr const char* PROJECT_SUBFOLDERS = "project_subfolders";
inline constexpr const char* PORT = "port";
inline constexpr const char* TRASH_LIMIT = "trash_limit";
inline constexpr const char* UPDATE_CHECK = "update_check";
inline constexpr const char* ENGINE_UPDATE = "engine_update";
inline constexpr const char* FFMPEG_PATH = "ffmpeg_path";
inline constexpr const char* MAX_RUNS = "max_runs";
inline constexpr const char* MAX_DOWNLOADS = "max_downloads";
inline constexpr const char* SILENCE_TIMEOUT = "worker_silence_timeout";
inline constexpr const char* JOURNAL_LIMIT = "journal_limit";

// The defaults, which also apply when a person's choice can't be read. Only the trash then has no limit.
inline constexpr std::int64_t DEFAULT_TRASH_LIMIT = 50;
inline constexpr std::int64_t DEFAULT_MAX_RUNS = 2;
inline constexpr std::int64_t DEFAULT_MAX_DOWNLOADS = 10;
inline constexpr double DEFAULT_SILENCE_TIMEOUT = 300.0;  ///< seconds for which a run's worker may say nothing
inline constexpr std::int64_t DEFAULT_JOURNAL_LIMIT = 20'000;

/// Returns the form of these settings, in the types of a plug-in's manifest, so that one component draws every form.
/// DOWNLOADS_DIR has no default here, since that depends on the installation.
const std::vector<qv_sdk::SettingSection>& core_sections();

/// Returns the numbers that new runs download with, from the core's values in force. The time-outs aren't among them: a
/// worker reads those from the HTTP handler's settings. Throws std::invalid_argument if a number is out of range.
qv_sdk::transfer::DownloadSettings download_settings_from(const qv_sdk::text::JsonObject& values);

}  // namespace qv_core::settings
