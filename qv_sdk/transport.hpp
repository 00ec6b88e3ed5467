#pragma once

#include <array>
#include <string>
#include <string_view>

#include "qv_sdk/text/json.hpp"

/// The request headers that a plug-in wants sent for an item. They travel and are stored as {"headers": {name: value}}.
///
/// A referer or a cookie often comes from a page. With a line break in it, that page would write headers of its own.
namespace qv_sdk {

/// What the handler sets itself, in ascending order.
inline constexpr auto RESERVED_HEADERS =
    std::to_array<std::string_view>({"accept-encoding", "connection", "content-length", "host", "if-range",
                                     "keep-alive", "range", "te", "transfer-encoding", "upgrade"});

/// Whether a request can carry it: a name is an HTTP token, and a value stays on its line.
bool is_header_name(std::string_view name);
bool is_header_value(std::string_view value);

/// The name to send: trimmed, in small letters. Throws RecordError for one that is blank, reserved or no HTTP token.
std::string checked_header_name(std::string_view name);

/// Throws RecordError for a value with CR, LF or NUL. `shown` is its name in the message; the value may be a secret.
void check_header_value(std::string_view shown, std::string_view value);

/// The headers of a stored payload, each value a text. Whatever is malformed or can't be sent safely is left out: no
/// payload fails a download. Names stay as they are, the reserved ones too.
text::JsonObject headers_of(const text::Json& transport);

}  // namespace qv_sdk
