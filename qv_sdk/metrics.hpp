#pragma once

#include <array>
#include <optional>
#include <string_view>

#include "qv_sdk/text/enumeration.hpp"

/// What the number in a settings field may measure. A plug-in names the metric and never the unit, so that the numbers
/// of all plug-ins can be compared.
namespace qv_sdk {

/// Numbers are integers in every unit.
enum class Unit { BYTES, PIXELS, SECONDS, ITEMS };

constexpr auto texts_of(Unit) { return std::to_array<std::string_view>({"bytes", "pixels", "seconds", "items"}); }

struct Metric {
  std::string_view name;
  Unit unit;
};

inline constexpr auto METRICS = std::to_array<Metric>({
    {"file.size", Unit::BYTES},
    {"file.count", Unit::ITEMS},
    {"picture.width", Unit::PIXELS},
    {"picture.height", Unit::PIXELS},
    {"video.width", Unit::PIXELS},
    {"video.height", Unit::PIXELS},
    {"video.resolution", Unit::PIXELS},
    {"video.duration", Unit::SECONDS},
});

/// Returns `std::nullopt` for an unknown metric. There is no default unit: it would put a wrong number on a screen.
constexpr std::optional<Unit> unit_of(std::string_view metric) {
  for (const auto& [name, unit] : METRICS) {
    if (name == metric) {
      return unit;
    }
  }
  return std::nullopt;
}

}  // namespace qv_sdk
