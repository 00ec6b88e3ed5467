#pragma once

#include <filesystem>
#include <map>
#include <string>
#include <vector>

#include "qv_sdk/manifest.hpp"

/// Which engines the core keeps fresh: those that a plug-in's manifest declares, and that it ships pinned. Without a
/// pin nobody knows which version the plug-in was made for.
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

/// What a plug-in's `libs.txt` says of packages, by their canonical names. One may stand on both sides.
struct Pins {
  std::map<std::string, Pin, std::less<>> pins;
  std::map<std::string, std::string, std::less<>> others;  ///< why it isn't pinned, after the words "its libs.txt"
};

/// Throws a std::filesystem::filesystem_error for a file that doesn't read. No line of it is an error.
Pins read_pins(const std::filesystem::path& plugin_dir);

/// In the manifest's order. A declaration that can't act is a warning, and the plug-in runs on what it ships.
std::vector<Engine> engines_of(const qv_sdk::Manifest& manifest);

}  // namespace qv_core::engines
