#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>

/// How every client of the system behaves towards a site. A site judges a mass downloader by exactly these numbers, so
/// no client keeps a copy of one. Times are seconds.
namespace qv_sdk {

/// What a client says it is, unless it imitates a browser's handshake.
inline constexpr std::string_view USER_AGENT =
    "Mozilla/5.0 (Windows NT 10.0; Win64; x64) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/137.0.0.0 Safari/537.36";

/// The maker's web site, which the build is told.
extern const std::string_view MAKER_SITE;

/// The program's own name, for a service that should know who asks.
extern const std::string PROGRAM_AGENT;

/// The browser whose handshake is imitated. That profile brings its own agent, which must agree with the handshake.
inline constexpr std::string_view IMPERSONATE = "chrome146";

inline constexpr int RATE_LIMITED = 429;
inline constexpr std::array WORTH_RETRYING = {408, 500, 502, 503, 504};  ///< for a page; a transfer's rule is wider

inline constexpr std::int64_t DEFAULT_HOST_CONNECTIONS = 6;  ///< at once, to a host of which nobody says more

inline constexpr double DEFAULT_RATE_LIMIT_PAUSE = 60.0;  ///< after a 429 that names no wait
inline constexpr double MAX_RATE_LIMIT_PAUSE = 900.0;     ///< for a page; a file is worth any wait
inline constexpr double CONNECT_TIMEOUT = 10.0;           ///< for a page
inline constexpr double READ_TIMEOUT = 30.0;              ///< for a page

inline constexpr std::array<std::string_view, 2> RATE_LIMIT_RESET_HEADERS = {"ratelimit-reset", "x-ratelimit-reset"};

/// Seconds since the Unix epoch, by the wall clock.
double wall_clock();

/// The pause that a Retry-After value names, in seconds or as a date: never negative, always finite, and without a
/// ceiling. Nothing when the value can't be read, which sends the caller to its own back-off.
std::optional<double> parse_retry_after(std::optional<std::string_view> value);

/// The value of a header, asked for by its name in small letters.
using HeaderLookup = std::function<std::optional<std::string>(std::string_view name)>;

/// How long a server that refused asked to be left alone: by Retry-After, or else by a rate-limit header. Not for an
/// answer that succeeded, on which those headers tell a budget. `now` is asked only when one of them holds an instant.
std::optional<double> server_pause(const HeaderLookup& headers, const std::function<double()>& now = wall_clock);

}  // namespace qv_sdk
