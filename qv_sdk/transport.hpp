#pragma once

#include <array>
#include <string>
#include <string_view>

#include "qv_sdk/text/json.hpp"

/// The request headers that a plug-in wants sent for an item. They are sent to the core and stored as {"headers":
/// {name: value}}.
///
/// A referer or a cookie often comes from a page. If line breaks were allowed, that page could add headers of its own.
namespace qv_sdk {

/// The headers that a plug-in can't set, since the transfer sets them itself. In ascending order.
inline constexpr auto RESERVED_HEADERS =
    std::to_array<std::string_view>({"accept-encoding", "connection", "content-length", "host", "if-range",
                                     "keep-alive", "range", "te", "transfer-encoding", "upgrade"});

/// Whether a header of this name holds a login, which only its own site may see. In any letter case.
bool is_login(std::string_view header_name);

/// Whether a request can carry this. A name must be an HTTP token, and a value must not contain CR, LF or NUL.
bool is_header_name(std::string_view name);
bool is_header_value(std::string_view value);

/// Returns the name trimmed and in lower case. Throws RecordError if it is blank, reserved or no HTTP token.
std::string checked_header_name(std::string_view name);

/// Throws RecordError if the value contains CR, LF or NUL. The message has only `shown`, the header's name, since the
/// value may be a secret.
void check_header_value(std::string_view shown, std::string_view value);

/// Returns the headers of a stored payload, each value as a text. Leaves out what is malformed or can't be sent safely,
/// so that no payload makes a download fail. Names stay as they are, and reserved ones are kept.
text::JsonObject headers_of(const text::Json& transport);

}  // namespace qv_sdk
