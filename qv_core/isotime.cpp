#include "qv_core/isotime.hpp"

namespace qv_core {

namespace text = qv_sdk::text;

std::optional<text::Instant> parse_iso(const text::Json& value) {
  if (!value.is<std::string>()) {
    return std::nullopt;
  }
  std::string written = value.as<std::string>();
  if (written.ends_with('Z')) {  // so a date with nothing but a "Z" after it reads too, as midnight
    written.replace(written.size() - 1, 1, "+00:00");
  }
  const auto date = text::read_iso_date(written);
  return date ? date->in_utc() : std::nullopt;
}

}  // namespace qv_core
