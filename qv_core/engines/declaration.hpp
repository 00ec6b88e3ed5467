#pragma once

#include <filesystem>
#include <map>
#include <string>
#include <vector>

#include "qv_sdk/manifest.hpp"

/// Which engines the core keeps up to date: those that a plug-in's manifest declares, and that the plug-in ships
/// pinned. Without a pin, nobody knows which version the plug-in was made for.
namespace qv_core::engines {

inline constexpr std::string_view LIBS_FILE = "libs.txt";

struct Pin {
  std::string version;  ///< as it is written
  std::vector<std::string> extras;

  bool operator==(const Pin&) const = default;
};

struct Engine {
  std::string plugin_id;
  std::string package;  ///< its canonical name
  qv_sdk::EngineChannel channel{};
  std::string floor;  ///< the version that the plug-in ships, below which the core never goes
  std::vector<std::string> extras{};
};

/// What a plug-in's `libs.txt` says of packages, by their canonical names. A package may be in both maps.
struct Pins {
  std::map<std::string, Pin, std::less<>> pins;
  std::map<std::string, std::string, std::less<>> unpinned;  ///< why it isn't pinned, to follow "its libs.txt"
};

/// Parses a plug-in's `libs.txt`. Throws a std::filesystem::filesystem_error if the file can't be read or isn't UTF-8,
/// but never for what a line says.
Pins read_pins(const std::filesystem::path& plugin_dir);

/// Returns the engines to keep up to date, in the manifest's order. If one isn't pinned, leaves it out and logs a
/// warning: the plug-in then runs on the version that it ships.
std::vector<Engine> engines_of(const qv_sdk::Manifest& manifest);

}  // namespace qv_core::engines
