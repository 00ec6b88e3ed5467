#include "qv_core/isotime.hpp"

#include <fmt/core.h>

#include <utility>

namespace qv_core {

namespace text = qv_sdk::text;

std::optional<text::Instant> parse_iso(const text::Json& value) {
  if (!value.is<std::string>()) {
    return std::nullopt;
  }
  std::string written = value.as<std::string>();
  if (written.ends_with('Z')) {  // also accepts "2026-03-05Z", as midnight
    written.replace(written.size() - 1, 1, "+00:00");
  }
  const auto date = text::read_iso_date(written);
  return date ? date->in_utc() : std::nullopt;
}

text::Instant utc_now() { return std::chrono::floor<text::Instant::duration>(std::chrono::system_clock::now()); }

std::string utc_stamp(text::Instant moment) {
  std::string written = text::write_iso_date(std::chrono::floor<std::chrono::seconds>(moment));
  return written.replace(written.rfind('+'), std::string::npos, "Z");
}

std::string iso_to_the_millisecond(std::chrono::sys_time<std::chrono::milliseconds> moment) {
  const auto second = std::chrono::floor<std::chrono::seconds>(moment);
  std::string stamp = text::write_iso_date(second);
  return stamp.insert(stamp.rfind('+'), fmt::format(".{:03}", (moment - second).count()));
}

std::string iso_now_to_the_millisecond() {
  using std::chrono::milliseconds;
  thread_local std::chrono::sys_time<milliseconds> moment;
  thread_local std::string stamp;  // kept, since a hundred records are written in one millisecond
  const auto now = std::chrono::floor<milliseconds>(std::chrono::system_clock::now());
  if (std::exchange(moment, now) != now || stamp.empty()) {
    stamp = iso_to_the_millisecond(now);
  }
  return stamp;
}

}  // namespace qv_core
