#pragma once

#include <array>
#include <filesystem>
#include <stdexcept>
#include <string>
#include <string_view>

#include "qv_sdk/platform/real_path.hpp"

/// The checks that a relative path from a plug-in, a record or a manifest passes before it touches the disk. The text
/// is read as both Windows and POSIX would read it, on every system. The root is trusted; nothing is made or opened.
namespace qv_sdk {

/// Every refusal of these checks, under either name.
class RelativePathError : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
};
using PathEscapeError = RelativePathError;

inline constexpr auto WINDOWS_DEVICE_NAMES = std::to_array<std::string_view>(
    {"CON",  "PRN",  "AUX",  "NUL",  "CLOCK$", "COM1", "COM2", "COM3", "COM4", "COM5", "COM6", "COM7",
     "COM8", "COM9", "LPT1", "LPT2", "LPT3",   "LPT4", "LPT5", "LPT6", "LPT7", "LPT8", "LPT9"});

/// Whether one of the path's steps is "..".
bool steps_upwards(std::string_view path);

/// Refuses a path that is blank, holds a NUL, is absolute, or has a step upwards; else answers with `value` as it is.
/// `field`, the caller's name for the value, begins the message.
std::string_view ensure_relative(std::string_view value, std::string_view field);

/// For reading and serving: the real place of `candidate`, which is `root` or lies in it once links are followed.
std::filesystem::path resolve_within(const std::filesystem::path& root, std::string_view candidate);

/// For writing, right before a byte reaches the disk: beyond that, it refuses the root itself and the name of a device,
/// to which Windows would send the bytes and report success.
std::filesystem::path resolve_for_write(const std::filesystem::path& root, std::string_view candidate);

/// Whether Windows takes one file's or folder's name for a device, whatever follows its first dot.
bool names_device(std::string_view name);

/// Whether one real path is another or lies in it, part by part: /data/project2 is not in /data/project.
bool is_within(const std::filesystem::path& root, const std::filesystem::path& target,
               bool ignore_case = platform::PATHS_IGNORE_CASE);

/// What follows the last dot of one file's name, in small letters. Empty when that dot begins the name, or is missing.
std::string extension_of(std::string_view name);

}  // namespace qv_sdk
