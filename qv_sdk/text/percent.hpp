#pragma once

#include <string>
#include <string_view>

/// Bytes written as "%" and two hexadecimal digits, as addresses and some headers carry them (RFC 3986).
namespace qv_sdk::text {

/// Escapes every byte but the letters and digits of ASCII, and "-", ".", "_" and "~".
std::string percent_encode(std::string_view bytes);

/// Replaces each escape by its byte. A "%" that doesn't begin one stays as it is.
std::string percent_decode(std::string_view text);

}  // namespace qv_sdk::text
