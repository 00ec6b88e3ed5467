#pragma once

#include <array>
#include <filesystem>
#include <stdexcept>
#include <string>
#include <string_view>

#include "qv_sdk/platform/real_path.hpp"

/// Checks that a relative path from a plug-in, a record or a manifest must pass before it is used on the disk. On every
/// system, the path must be safe by the rules of both Windows and POSIX. The root is trusted. Nothing is created or
/// opened.
namespace qv_sdk {

/// Thrown by all of these checks. Plug-ins know it by both names.
class RelativePathError : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
};
using PathEscapeError = RelativePathError;

inline constexpr auto WINDOWS_DEVICE_NAMES = std::to_array<std::string_view>(
    {"CON",  "PRN",  "AUX",  "NUL",  "CLOCK$", "COM1", "COM2", "COM3", "COM4", "COM5", "COM6", "COM7",
     "COM8", "COM9", "LPT1", "LPT2", "LPT3",   "LPT4", "LPT5", "LPT6", "LPT7", "LPT8", "LPT9"});

/// Whether one of the path's parts is "..".
bool steps_upwards(std::string_view path);

/// Returns `value` as it is. Throws RelativePathError if it is blank or absolute, or contains a NUL or a part "..". The
/// message begins with `field`, the caller's name for the value.
std::string_view ensure_relative(std::string_view value, std::string_view field);

/// For reading and serving: returns the real path of `candidate` from `root`, with all links followed. Throws
/// RelativePathError unless that is `root` or lies in it.
std::filesystem::path resolve_within(const std::filesystem::path& root, std::string_view candidate);

/// For writing: like `resolve_within`, but also throws for the root itself and for the name of a device, to which
/// Windows would send the bytes and report success. Call it right before the file is opened.
std::filesystem::path resolve_for_write(const std::filesystem::path& root, std::string_view candidate);

/// Whether Windows takes `name`, that of one file or folder, for a device. What follows its first dot doesn't matter.
bool names_device(std::string_view name);

/// Whether `target` is `root` or lies in it. Both are real paths, and are compared part by part: /data/project2 is not
/// in /data/project.
bool is_within(const std::filesystem::path& root, const std::filesystem::path& target,
               bool ignore_case = platform::PATHS_IGNORE_CASE);

/// Which names a disk takes for one. By default, each is a name of its own.
struct NameRules {
  bool ignore_case = false;
  std::string dropped_endings{};  ///< the characters that the disk drops at the end of a name: "." or " ", or both

  /// Returns the path as the disk keeps it.
  std::string stored_path(std::string_view path) const;

  /// Returns the same text for all paths that lead to one file.
  std::string fold(std::string_view path) const;
};

/// Returns what follows the last dot of a file's name, in lower case. Returns an empty text if there is no dot, or if
/// the last one begins the name.
std::string extension_of(std::string_view name);

}  // namespace qv_sdk
