#include "qv_sdk/manners.hpp"

#include <algorithm>
#include <chrono>
#include <cmath>

#include "qv_sdk/text/dates.hpp"
#include "qv_sdk/text/real.hpp"
#include "qv_sdk/version.hpp"

namespace qv_sdk {
namespace {

using Seconds = std::chrono::duration<double>;

/// A reset of this many seconds or more is an instant since the epoch: nobody asks for a wait of thirty years.
constexpr double RESET_AS_MOMENT = 1e9;

/// Returns the seconds since the epoch of an HTTP date.
std::optional<double> instant_in(std::string_view text) {
  const auto date = text::read_http_date(text);
  const auto instant = date ? date->in_utc() : std::nullopt;
  return instant ? std::optional(Seconds(instant->time_since_epoch()).count()) : std::nullopt;
}

}  // namespace

constinit const std::string_view MAKER_SITE = QV_MAKER_SITE;
const std::string PROGRAM_AGENT = "Quivane/" + std::string(VERSION) + " (+" QV_MAKER_SITE ")";

double wall_clock() { return Seconds(std::chrono::system_clock::now().time_since_epoch()).count(); }

std::optional<double> parse_retry_after(std::optional<std::string_view> value, const std::function<double()>& now) {
  const std::string_view text = value.value_or("");
  if (const auto seconds = text::read_real(text)) {
    return std::max(0.0, *seconds);  // in this order, "nan" gives 0
  }
  const auto instant = instant_in(text);
  return instant ? std::optional(std::max(0.0, *instant - now())) : std::nullopt;
}

std::optional<double> server_pause(const HeaderLookup& headers, const std::function<double()>& now) {
  const auto servers_now = [&] {
    const auto date = instant_in(headers("date").value_or(""));
    return date ? *date : now();
  };
  const auto usable = [&](std::string_view name) {
    const auto value = headers(name);
    const auto number = text::read_real(value.value_or(""));
    return number && !std::isfinite(*number) ? std::nullopt : value;  // "inf" would hold the host for ever
  };
  if (const auto pause = parse_retry_after(usable("retry-after"), servers_now)) {
    return pause;
  }
  for (const std::string_view name : RATE_LIMIT_RESET_HEADERS) {
    if (const auto reset = text::read_real(usable(name).value_or(""))) {
      return std::max(0.0, *reset >= RESET_AS_MOMENT ? *reset - servers_now() : *reset);
    }
  }
  return std::nullopt;
}

}  // namespace qv_sdk
