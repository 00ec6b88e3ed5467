#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>

/// How all HTTP clients of the system behave towards a site. A site judges a mass downloader by exactly these numbers,
/// so no client has its own copy of one. Times are in seconds.
namespace qv_sdk {

/// The User-Agent header for sites, unless a client imitates a browser's handshake.
inline constexpr std::string_view USER_AGENT =
    "Mozilla/5.0 (Windows NT 10.0; Win64; x64) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/137.0.0.0 Safari/537.36";

/// The maker's web site, as the build option QV_MAKER_SITE names it.
extern const std::string_view MAKER_SITE;

/// The User-Agent header for services that should know which program asks.
extern const std::string PROGRAM_AGENT;

/// The browser whose handshake is imitated. That profile has its own User-Agent, which must agree with the handshake.
inline constexpr std::string_view IMPERSONATE = "chrome146";

inline constexpr int RATE_LIMITED = 429;
inline constexpr std::array WORTH_RETRYING = {408, 500, 502, 503, 504};  ///< for a page; there are more for a file

inline constexpr std::int64_t DEFAULT_HOST_CONNECTIONS = 6;  ///< at once, to a host for which no rule has a number

inline constexpr double DEFAULT_RATE_LIMIT_PAUSE = 60.0;  ///< after a 429 that names no wait
inline constexpr double MAX_RATE_LIMIT_PAUSE = 900.0;     ///< for a page; a file has no such limit
inline constexpr double CONNECT_TIMEOUT = 10.0;           ///< for a page
inline constexpr double READ_TIMEOUT = 30.0;              ///< for a page

inline constexpr std::array<std::string_view, 2> RATE_LIMIT_RESET_HEADERS = {"ratelimit-reset", "x-ratelimit-reset"};

/// Seconds since the Unix epoch, by the wall clock.
double wall_clock();

/// Returns the pause that a Retry-After value asks for, as seconds or as a date: never negative, and infinite for
/// "inf". Returns `std::nullopt` if the value can't be parsed; the caller then uses its own back-off. A date is
/// compared with `now`.
std::optional<double> parse_retry_after(std::optional<std::string_view> value,
                                        const std::function<double()>& now = wall_clock);

/// Returns the value of a header, given its name in lower case.
using HeaderLookup = std::function<std::optional<std::string>(std::string_view name)>;

/// Returns the pause that a server asked for when it refused a request: by Retry-After, or otherwise by a rate-limit
/// header. Ignores a number that isn't finite. Don't call it for a successful response, in which those headers describe
/// a budget. If the server names an instant, its own Date says how long that is from now, since this machine's clock
/// may be wrong. `now` is only called if it has none.
std::optional<double> server_pause(const HeaderLookup& headers, const std::function<double()>& now = wall_clock);

}  // namespace qv_sdk
