#pragma once

#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

/// How the core has a newer version of an engine packed and tried out, in a process of its own. That process imports
/// the engine, which the core itself never does:
///
///   request.write(file);
///   ... run pack_engine_command(file), and go by its exit code ...
///
/// The process finds the plug-in's other engines as a worker does, in QV_ENGINE_PATHS.
namespace qv_core::engines {

/// The name of the packed archive. It only gets this name after the engine has passed every check. Beside it is a
/// folder with the same files, which workers import from: see `qv_sdk::mounted_entries`.
inline constexpr std::string_view ARCHIVE_NAME = "engine.zip";

/// The exit code for a version that can't be used. The last line on standard output is then a Refusal: an object with
/// the texts "kind" and "reason", and for some "other".
inline constexpr int REFUSED = 3;

struct Refusal {
  std::string kind;  ///< "wheel", "deps", "import" or "version"
  std::string reason;
  std::string other{};  ///< for "deps", the package that it doesn't get along with

  bool operator==(const Refusal&) const = default;
};

struct Request {
  std::filesystem::path wheel;
  std::filesystem::path out;         ///< folder to create, with the archive in it; after a failure, the core removes it
  std::filesystem::path plugin_dir;  ///< the folder of the plug-in whose engine this is
  std::string package;
  std::string version;
  std::string replaced;             ///< version that workers get so far
  std::vector<std::string> extras;  ///< those that the plug-in asks for, which decide what the engine requires

  void write(const std::filesystem::path& path) const;

  /// Throws std::invalid_argument, with the path in its text, for a file that holds no request.
  static Request read(const std::filesystem::path& path);
};

std::vector<std::string> pack_engine_command(const std::filesystem::path& request);

}  // namespace qv_core::engines
